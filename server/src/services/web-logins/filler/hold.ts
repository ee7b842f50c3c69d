/** The lock that keeps an agent's browser tools away from a login tab, and its hold during a second factor. */

import type { FillerTimings } from './types.ts';

interface Hold {
  unlock: () => void;
  timer?: NodeJS.Timeout;
}

export class BrowserLocks {
  /** The lock shares by computer key, one per open login tab. A key without shares has no entry. */
  readonly #locks = new Map<string, Set<object>>();
  readonly #held = new Map<string, Hold>();
  readonly #timings: FillerTimings;

  constructor(timings: FillerTimings) {
    this.#timings = timings;
  }

  isLocked(key: string): boolean {
    return this.#locks.has(key);
  }

  /** Takes one share and returns the function that gives it back. Further calls of that function do nothing. */
  lock(key: string): () => void {
    const shares = this.#locks.get(key) ?? new Set();
    const share = {};
    this.#locks.set(key, shares.add(share));
    return () => {
      if (shares.delete(share) && shares.size === 0) this.#locks.delete(key);
    };
  }

  /**
   * Takes over a share until `release` is called, the tab is closed or the time is up. An earlier hold of the key
   * ends. `isTabOpen` must not reject.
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
      // The hold may have ended during the request, and a newer one must not be released in its place.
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
