import type { NostrEvent } from 'nostr-tools/pure';

/** Old ids are only removed above this number of ids. */
const IDS_MIN = 5_000;
/** The largest difference between the clocks of sender and receiver. */
const CLOCK_TOLERANCE_S = 15 * 60;

/**
 * Recognises events that a relay delivers again. An id is remembered for as long as its event could be accepted, so a
 * hostile relay can't replay old requests. After a restart nothing is remembered.
 */
export class ReceivedEvents {
  /** The creation times of events, by event id. */
  readonly #created = new Map<string, number>();
  /** The latest creation time of a forgotten event. If the clock is set back, that event would otherwise be new again. */
  #forgottenUntil = Number.NEGATIVE_INFINITY;
  #cleanUpAbove = IDS_MIN;

  /** Records an event. Returns whether it has arrived for the first time. */
  add({ id, created_at }: Pick<NostrEvent, 'id' | 'created_at'>): boolean {
    const now = Math.floor(Date.now() / 1000);
    if (Math.abs(created_at - now) > CLOCK_TOLERANCE_S) return false;
    if (created_at <= this.#forgottenUntil || this.#created.has(id)) return false;
    this.#created.set(id, created_at);
    if (this.#created.size > this.#cleanUpAbove) this.#forgetBefore(now - CLOCK_TOLERANCE_S);
    return true;
  }

  #forgetBefore(time: number): void {
    for (const [id, created] of this.#created) {
      if (created >= time) continue;
      this.#created.delete(id);
      this.#forgottenUntil = Math.max(this.#forgottenUntil, created);
    }
    this.#cleanUpAbove = Math.max(IDS_MIN, 2 * this.#created.size);
  }
}
