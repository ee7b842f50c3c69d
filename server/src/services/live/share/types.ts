/** The answer to a visitor of a link. */
export type ShareReply =
  | { status: 404 }
  | { status: 429 }
  | { status: 304; etag: string }
  | { status: 200; body: string; csp?: string; etag?: string };

/**
 * The limits of a webhook: size of a body in bytes, calls per minute, calls per day in Berlin, and levels of nesting.
 */
export const ARTIFACT_HOOK_LIMITS = { bodyBytes: 262_144, perMinute: 60, perDay: 500, depth: 64 } as const;

export const ARTIFACT_LINK_LIMITS = {
  perArtifact: 10,
  /** How often an open page requests new data. */
  pollMs: 30_000,
  ticketMs: 60_000,
  /** The maximum number of requests per minute from one visitor of a link. */
  pagesPerMinute: 30,
  dataPerMinute: 30,
  /** The maximum number of requests per minute from all visitors of a link. */
  linkPagesPerMinute: 120,
  linkDataPerMinute: 120,
  /** Openings within this time count as one. */
  openGapMs: 60_000,
  /** The maximum total size of the data documents that are cached for all links. */
  cacheBytes: 52_428_800,
} as const;
