import type { ArtifactHookInfo, ArtifactShareLink } from '@norv/shared/records/artifact';
import { notFound } from './missing.ts';

/** How a live artifact is reached from outside: a webhook that writes into it, and read-only links. */
export interface ArtifactShare {
  tokenMatches(artifactId: string, token: string): boolean;
  /** Takes a call of the webhook. */
  receive(
    artifactId: string,
    token: string,
    call: { headers: Record<string, string | string[] | undefined>; body: string; size: number },
  ): { status: number; body: object };
  /** The webhook's path with its token; null without one. */
  path(artifactId: string): string | null;
  status(
    artifactId: string,
  ): Pick<ArtifactHookInfo, 'dataset' | 'mode' | 'today' | 'maxPerDay' | 'lastCall'> | null;
  configure(artifactId: string, hook: { dataset: string; mode: 'set' | 'append' }, userId: string): void;
  rotate(artifactId: string, userId: string): string;
  remove(artifactId: string, userId: string): void;

  links(artifactId: string, base: string): ArtifactShareLink[];
  /** Returns the link's id. */
  createLink(artifactId: string, name: string, userId: string): string;
  shareDatasets(artifactId: string, linkId: string, names: string[], userId: string): void;
  revokeLink(artifactId: string, linkId: string, userId: string): void;
  /** Called whenever live is switched off. */
  revokeAll(artifactId: string): void;

  /** What a visitor of a link gets: the frame, the page in it, and its data. */
  frame(artifactId: string, token: string, visitor: string, host: string, head: boolean): ShareReply;
  page(ticket: string, visitor: string): ShareReply;
  data(artifactId: string, token: string, visitor: string, etag: string | null): ShareReply;
}

export type ShareReply =
  | { status: 404 }
  | { status: 429 }
  | { status: 304; etag: string }
  | { status: 200; body: string; csp?: string; etag?: string };

/** What a webhook takes: bytes, calls per minute and per day in Berlin, and levels of nesting. */
export const ARTIFACT_HOOK_LIMITS = { body: 262_144, perMinute: 60, perDay: 500, depth: 64 } as const;

export const ARTIFACT_LINK_LIMITS = { perArtifact: 10 } as const;

export const SHARE_GONE_TEXT = 'Diesen Link gibt es nicht (mehr).';

/** The one answer to every link that doesn't work, so that nobody learns which ones once did. */
export const SHARE_GONE_HTML = `<!doctype html>
<html lang="de">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex, nofollow">
<title>Link ungültig</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #fff; color: #666;
  font: 16px/1.5 system-ui, sans-serif; text-align: center; }
p { padding: 24px; }
@media (prefers-color-scheme: dark) { body { background: #161616; color: #a3a3a3; } }
</style>
</head>
<body><p>${SHARE_GONE_TEXT}</p></body>
</html>
`;

export const SHARE_GONE_CSP =
  "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

export const noArtifactShare = (): ArtifactShare => ({
  tokenMatches: () => false,
  receive: () => ({ status: 404, body: { error: 'Unbekannter Webhook' } }),
  path: () => null,
  status: () => null,
  configure: () => notFound(NO_ARTIFACT),
  rotate: () => notFound(NO_HOOK),
  remove: () => notFound(NO_HOOK),

  links: () => [],
  createLink: () => notFound(NO_ARTIFACT),
  shareDatasets: () => notFound(NO_LINK),
  revokeLink: () => notFound(NO_LINK),
  revokeAll: () => {},

  frame: () => ({ status: 404 }),
  page: () => ({ status: 404 }),
  data: () => ({ status: 404 }),
});

const NO_ARTIFACT = 'Artefakt nicht gefunden';
const NO_HOOK = 'Dieses Artefakt hat keinen Webhook.';
const NO_LINK = 'Diesen Link gibt es nicht.';
