import type { NostrEvent } from 'nostr-tools/pure';

/** Old ids are only removed above this number of ids. */
const IDS_MIN = 5_000;
/** The largest difference between the clocks of sender and receiver. */
const CLOCK_TOLERANCE_S = 15 * 60;

/**
 * Recognises events that a relay delivers again, even long after their ids were forgotten: an event counts as new only
 * if it is newer than all forgotten ones. Otherwise a hostile relay could replay old requests.
 */
export class ReceivedEvents {
  /** The creation times of events, by event id. */
  readonly #created = new Map<string, number>();
  #since = 0;
  #cleanUpAbove = IDS_MIN;

  /** Call this with the `since` time (Unix seconds) of a subscription. Older events are refused. */
  subscribe(since: number): void {
    this.#since = since;
  }

  /** Records an event. Returns whether it has arrived for the first time. */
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
