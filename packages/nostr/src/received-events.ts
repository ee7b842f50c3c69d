import type { NostrEvent } from 'nostr-tools/pure';

/** Ids are only looked through for old ones above this number. */
const IDS_MIN = 5_000;
/** The largest difference between the clocks of sender and receiver. */
const CLOCK_TOLERANCE_S = 15 * 60;

/**
 * Recognises events that a relay delivers again, also long after their ids were forgotten: an event counts as new only
 * if it is younger than all forgotten ones. Without that, a hostile relay could have old requests carried out again.
 */
export class ReceivedEvents {
  /** By id, when the event was created. */
  readonly #created = new Map<string, number>();
  #since = 0;
  #cleanUpAbove = IDS_MIN;

  /** Call with the time (Unix seconds) from which on a relay is asked for events. Older ones are refused. */
  subscribe(since: number): void {
    this.#since = since;
  }

  /** Whether the event arrives for the first time. */
  add({ id, created_at }: Pick<NostrEvent, 'id' | 'created_at'>): boolean {
    const now = Math.floor(Date.now() / 1000);
    if (created_at < this.#since || created_at > now + CLOCK_TOLERANCE_S || this.#created.has(id))
      return false;
    this.#created.set(id, created_at);
    if (this.#created.size > this.#cleanUpAbove) this.#forgetBefore(now - CLOCK_TOLERANCE_S);
    return true;
  }

  #forgetBefore(time: number): void {
    this.#since = Math.max(this.#since, time);
    for (const [id, created] of this.#created) if (created < this.#since) this.#created.delete(id);
    this.#cleanUpAbove = Math.max(IDS_MIN, 2 * this.#created.size);
  }
}
