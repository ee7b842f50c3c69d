/** The answer to a visitor of a link. */
export type ShareReply =
  | { status: 404 }
  | { status: 429 }
  | { status: 304; etag: string }
  | { status: 200; body: string; csp?: string; etag?: string };

/** The limits of a webhook: bytes of a body, calls per minute and Berlin day, and levels of nesting. */
export const ARTIFACT_HOOK_LIMITS = { body: 262_144, perMinute: 60, perDay: 500, depth: 64 } as const;

export const ARTIFACT_LINK_LIMITS = {
  perArtifact: 10,
  /** How often an open page asks for new data. */
  pollMs: 30_000,
  ticketMs: 60_000,
  /** Requests of one visitor of a link per minute. */
  pagesPerMinute: 30,
  dataPerMinute: 30,
  /** Requests of all visitors of a link per minute. */
  linkPagesPerMinute: 120,
  linkDataPerMinute: 120,
  /** An opening is counted and stored at most this often. */
  openGapMs: 60_000,
  /** Data documents of all links together that are kept in memory. */
  cacheBytes: 52_428_800,
} as const;
