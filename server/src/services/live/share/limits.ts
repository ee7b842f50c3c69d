/** The limits for requests from outside. They are kept in memory only and are reset by a restart. */

const MINUTE_MS = 60_000;
const VISITORS_MAX = 2000;
const LINKS_MAX = 5000;

/** The times of the calls within the last minute, by key. The map is ordered by the last call. */
export class CallTimes {
  readonly #times = new Map<string, number[]>();

  get size(): number {
    return this.#times.size;
  }

  countLastMinute(key: string, now: number): number {
    return this.#recent(key, now).length;
  }

  add(key: string, now: number): void {
    const times = [...this.#recent(key, now), now];
    this.#times.delete(key);
    this.#times.set(key, times);
  }

  forget(key: string): void {
    this.#times.delete(key);
  }

  forgetPrefix(prefix: string): void {
    for (const key of this.#times.keys()) if (key.startsWith(prefix)) this.#times.delete(key);
  }

  /** Removes the keys without a call within the last minute. */
  prune(now: number): void {
    for (const key of this.#times.keys()) if (this.countLastMinute(key, now) === 0) this.#times.delete(key);
  }

  /**
   * Returns the times within the last minute. Uses the absolute difference, because the clock may have been set back.
   */
  #recent(key: string, now: number): number[] {
    return (this.#times.get(key) ?? []).filter((time) => Math.abs(now - time) < MINUTE_MS);
  }
}

export interface LinkRequest {
  artifactId: string;
  linkId: string;
  kind: 'pages' | 'data';
  visitor: string;
}

/**
 * Counts the requests of each visitor and of each link. The counters of links are separate, so that somebody who
 * pretends to be many visitors cannot push them out of memory.
 */
export class LinkLimits {
  readonly #visitors = new CallTimes();
  readonly #links = new CallTimes();

  /** Counts a request. Returns false, and does not count it, if there were too many. */
  take(request: LinkRequest, limits: { visitor: number; link: number }, now: number): boolean {
    const { artifactId, linkId, kind, visitor } = request;
    const linkKey = [artifactId, linkId, kind].join('|');
    const visitorKey = [linkKey, visitor].join('|');
    if (this.#links.countLastMinute(linkKey, now) >= limits.link) return false;
    if (this.#visitors.countLastMinute(visitorKey, now) >= limits.visitor) return false;
    this.#links.add(linkKey, now);
    this.#visitors.add(visitorKey, now);
    if (this.#visitors.size > VISITORS_MAX) this.#visitors.prune(now);
    // A visitor who is removed here is limited only by the link's own counter for a while.
    if (this.#visitors.size > VISITORS_MAX) this.#visitors.forget(visitorKey);
    if (this.#links.size > LINKS_MAX) this.#links.prune(now);
    return true;
  }

  /** Removes the counters of a link, or those of all links of the artifact. */
  forget(artifactId: string, linkId?: string): void {
    const prefix = `${artifactId}|${linkId === undefined ? '' : `${linkId}|`}`;
    this.#visitors.forgetPrefix(prefix);
    this.#links.forgetPrefix(prefix);
  }
}
