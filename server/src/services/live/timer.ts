import { attempt } from '#db/attempt.ts';
import type { Store } from '#db/store/index.ts';

/** The time until the next attempt while nothing can be stored. */
export const STORE_RETRY_MS = 60_000;

/**
 * Runs `work` after `ms`. The timer does not keep the process alive, and does nothing after the database was closed.
 * Errors are logged under the German name `step`, because nothing else catches them.
 */
export function startTimer(store: Store, step: string, ms: number, work: () => void): NodeJS.Timeout {
  const timer = setTimeout(() => {
    if (store.db.open) attempt(step, work);
  }, ms);
  timer.unref();
  return timer;
}
