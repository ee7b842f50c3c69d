const MINUTE_MS = 60_000;

/** The pauses after failures that no known obstacle explains. The last one repeats. */
const PAUSES_MS = [1, 5, 15, 60].map((minutes) => minutes * MINUTE_MS);

/** How long to wait after this many failures in a row. */
export function retryPauseMs(failures: number): number {
  return PAUSES_MS[Math.min(failures, PAUSES_MS.length) - 1] ?? MINUTE_MS;
}
