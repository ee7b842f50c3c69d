import { setTimeout as pause } from 'node:timers/promises';

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
const SIGNAL_MS = 100;

export interface Interruption {
  signal: AbortSignal;
  /**
   * Does work that has to be completed, such as starting the service again. Ctrl-C also reaches the programs that it
   * runs, so it is repeated if it fails while another signal arrives.
   */
  complete<T>(work: () => Promise<T>): Promise<T>;
  /** Restores the normal handling of signals. */
  release(): void;
}

/**
 * Catches Ctrl-C, a lost connection and a shutdown until `release` is called. They only abort `signal`, so that the
 * command can clean up or revert its changes before it ends.
 */
export function catchInterruption(): Interruption {
  const controller = new AbortController();
  let signals = 0;
  const abort = () => {
    signals++;
    controller.abort(new Error('abgebrochen'));
  };
  for (const name of SIGNALS) process.on(name, abort);
  return {
    signal: controller.signal,
    async complete(work) {
      for (;;) {
        const before = signals;
        try {
          return await work();
        } catch (error) {
          // The signal can reach a program, and end it, a moment before this process.
          await pause(SIGNAL_MS);
          if (signals === before) throw error;
        }
      }
    },
    release() {
      for (const name of SIGNALS) process.off(name, abort);
    },
  };
}
