const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

interface Interruption {
  signal: AbortSignal;
  /** Lets signals end the process again. */
  release(): void;
}

/**
 * Until `release`, Ctrl-C, a lost connection and a shutdown only abort `signal`, so that a command can clear up or go back
 * before it ends.
 */
export function catchInterruption(): Interruption {
  const controller = new AbortController();
  const abort = () => controller.abort(new Error('abgebrochen'));
  for (const name of SIGNALS) process.on(name, abort);
  return {
    signal: controller.signal,
    release() {
      for (const name of SIGNALS) process.off(name, abort);
    },
  };
}
