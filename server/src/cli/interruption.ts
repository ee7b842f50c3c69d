const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;

interface Interruption {
  signal: AbortSignal;
  /** Restores the normal handling of signals. */
  release(): void;
}

/**
 * Catches Ctrl-C, a lost connection and a shutdown until `release` is called. They only abort `signal`, so that the
 * command can clean up or revert its changes before it ends.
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
