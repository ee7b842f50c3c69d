/**
 * Locks the browser against the agent's tools while a login tab is open, also while a person enters a second factor.
 */

import type { FillerTimings } from './types.ts';

interface Hold {
  unlock: () => void;
  timer?: NodeJS.Timeout;
}

export class BrowserLocks {
  /** The locks by computer key, with one object for each open login tab. A key without locks has no entry. */
  readonly #locks = new Map<string, Set<object>>();
  readonly #held = new Map<string, Hold>();
  readonly #timings: FillerTimings;

  constructor(timings: FillerTimings) {
    this.#timings = timings;
  }

  isLocked(key: string): boolean {
    return this.#locks.has(key);
  }

  /** Adds a lock and returns the function that removes it. Further calls of that function do nothing. */
  lock(key: string): () => void {
    const shares = this.#locks.get(key) ?? new Set();
    const share = {};
    this.#locks.set(key, shares.add(share));
    return () => {
      if (shares.delete(share) && shares.size === 0) this.#locks.delete(key);
    };
  }

  /**
   * Keeps a lock until `release` is called, the tab is closed or the time limit is reached. Ends an earlier hold for
   * the same key. `isTabOpen` must not reject.
   */
  hold(key: string, unlock: () => void, isTabOpen: () => Promise<boolean>): void {
    this.release(key);
    const hold: Hold = { unlock };
    const deadline = performance.now() + this.#timings.holdMs;
    const schedule = () => {
      hold.timer = setTimeout(() => void poll(), this.#timings.holdPollMs).unref();
    };
    const poll = async () => {
      const isOpen = await isTabOpen();
      // The hold may have ended during the request. Do not release a newer one in its place.
      if (this.#held.get(key) !== hold) return;
      if (isOpen && performance.now() < deadline) schedule();
      else this.release(key);
    };
    this.#held.set(key, hold);
    schedule();
  }

  release(key: string): void {
    const hold = this.#held.get(key);
    if (!hold) return;
    clearTimeout(hold.timer);
    this.#held.delete(key);
    hold.unlock();
  }
}
