/** The limits of requests from outside. They are in memory only, and begin afresh at a restart. */

const MINUTE_MS = 60_000;
const VISITORS_MAX = 2000;
const LINKS_MAX = 5000;

/** The calls of the last minute, by key. The key that was added to last stands last. */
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

  /** Drops the keys without a call in the last minute. */
  prune(now: number): void {
    for (const key of this.#times.keys()) if (this.countLastMinute(key, now) === 0) this.#times.delete(key);
  }

  /** By the distance, since the clock may have been set back. */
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
 * Counts the requests of each visitor and of each link. The counters of links are apart from those of visitors, so that
 * somebody who pretends to be many visitors can't displace them.
 */
export class LinkLimits {
  readonly #visitors = new CallTimes();
  readonly #links = new CallTimes();

  /** False when there were too many requests: then this one isn't counted. */
  take(request: LinkRequest, limits: { visitor: number; link: number }, now: number): boolean {
    const { artifactId, linkId, kind, visitor } = request;
    const linkKey = [artifactId, linkId, kind].join('|');
    const visitorKey = [linkKey, visitor].join('|');
    if (this.#links.countLastMinute(linkKey, now) >= limits.link) return false;
    if (this.#visitors.countLastMinute(visitorKey, now) >= limits.visitor) return false;
    this.#links.add(linkKey, now);
    this.#visitors.add(visitorKey, now);
    if (this.#visitors.size > VISITORS_MAX) this.#visitors.prune(now);
    // For this visitor only the limit of the link holds then.
    if (this.#visitors.size > VISITORS_MAX) this.#visitors.forget(visitorKey);
    if (this.#links.size > LINKS_MAX) this.#links.prune(now);
    return true;
  }

  /** Without a link, those of all links of the artifact. */
  forget(artifactId: string, linkId?: string): void {
    const prefix = `${artifactId}|${linkId === undefined ? '' : `${linkId}|`}`;
    this.#visitors.forgetPrefix(prefix);
    this.#links.forgetPrefix(prefix);
  }
}
