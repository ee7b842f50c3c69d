import { attempt } from '#db/attempt.ts';
import type { Store } from '#db/store/index.ts';

/** While nothing can be stored, what is due is tried again after this time. */
export const STORE_RETRY_MS = 60_000;

/**
 * Runs `work` after `ms`. The timer doesn't keep the process alive, and does nothing once the database is closed. An
 * error is logged under the German name `step`, because nothing else catches what a timer throws.
 */
export function startTimer(store: Store, step: string, ms: number, work: () => void): NodeJS.Timeout {
  const timer = setTimeout(() => {
    if (store.db.open) attempt(step, work);
  }, ms);
  timer.unref();
  return timer;
}
