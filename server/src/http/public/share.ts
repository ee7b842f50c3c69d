import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import type { ArtifactShareInfo } from '@norv/shared/records/artifact';
import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { HttpError } from '#base/http-error.ts';
import { isRelayOnly, isServer, visibility } from '#base/mode.ts';
import { SHARE_BUSY_HTML, SHARE_GONE_CSP, SHARE_GONE_HTML } from '#services/live/share/gone-page.ts';
import { listLinks, newLinkDatasets } from '#services/live/share/links.ts';
import { ARTIFACT_LINK_LIMITS, type ShareReply } from '#services/live/share/types.ts';
import { isOwnMachine, privateBase, requestBase } from '../access/addresses.ts';
import type { Exchange, HttpContext } from '../context.ts';
import { stackOf } from '../failures.ts';
import { forwarded, lastValue, privatePeer } from '../request.ts';
import { refuseUnread } from '../unread.ts';

/** The target of a share address: the page itself through a one-time ticket, or a link's frame or data. */
export type ShareTarget = { ticket: string } | { artifactId: string; token: string; data: boolean };

export function shareTarget(path: string): ShareTarget {
  const [, ticket] = /^\/share-page\/([\w-]+)$/.exec(path) ?? [];
  if (ticket) return { ticket };
  const [, artifactId = '', token = '', data] = /^\/share\/([\w-]+)\/([\w-]+)(\/data)?\/?$/.exec(path) ?? [];
  return { artifactId, token, data: data !== undefined };
}

/** The address is secret, so these headers keep it out of referrers, caches and search engines. */
const HEADERS = {
  'referrer-policy': 'no-referrer',
  'x-robots-tag': 'noindex, nofollow',
  'cache-control': 'no-store',
  'x-content-type-options': 'nosniff',
};

const JSON_TYPE = { 'content-type': 'application/json; charset=utf-8' };
const HTML_TYPE = { 'content-type': 'text/html; charset=utf-8' };
const PLAIN_PAGE = { ...HTML_TYPE, 'content-security-policy': SHARE_GONE_CSP };

/** Answers a request for a read-only shared page. An invalid address gives a target with an empty id and token. */
export function serveShare(exchange: Exchange, http: HttpContext, target: ShareTarget): true {
  const { request, response } = exchange;
  const { method = 'GET' } = request;
  if (method !== 'GET' && method !== 'HEAD') {
    refuseUnread(exchange, 405, 'Nur lesen', { ...HEADERS, allow: 'GET, HEAD' });
    return true;
  }

  const { status, headers, body } = answerTo(target, replyTo(request, http, target));
  response.writeHead(status, {
    ...HEADERS,
    ...headers,
    ...(body !== undefined && { 'content-length': Buffer.byteLength(body) }),
  });
  response.end(body);
  return true;
}

/** Any failure gives the same answer as an unknown link, so that it reveals nothing. */
function replyTo(request: IncomingMessage, { engine }: HttpContext, target: ShareTarget): ShareReply {
  const { share } = engine;
  const visitor = visitorOf(request);
  try {
    if ('ticket' in target) return share.page(target.ticket);
    const { artifactId, token, data } = target;
    if (!artifactId || !token) return { status: 404 };
    if (data) return share.data(artifactId, token, visitor, request.headers['if-none-match'] ?? null);
    return share.frame(artifactId, token, visitor, requestBase(request).host, request.method === 'HEAD');
  } catch (error) {
    if (!(error instanceof HttpError)) console.error('[norvd] Nur-lesen-Link', stackOf(error));
    return { status: 404 };
  }
}

interface ShareAnswer {
  status: number;
  headers: Record<string, string>;
  body?: string;
}

function answerTo(target: ShareTarget, reply: ShareReply): ShareAnswer {
  const { status } = reply;
  const forData = 'data' in target && target.data;
  switch (status) {
    case 304:
      return { status, headers: { etag: reply.etag } };
    case 429: {
      const retry = { 'retry-after': '60' };
      if (!forData) return { status, headers: { ...PLAIN_PAGE, ...retry }, body: SHARE_BUSY_HTML };
      const body = JSON.stringify({ error: 'Zu viele Abrufe — gleich noch einmal.' });
      return { status, headers: { ...JSON_TYPE, ...retry }, body };
    }
    case 404:
      return forData
        ? { status, headers: JSON_TYPE, body: JSON.stringify({ error: 'Unbekannter Link' }) }
        : { status, headers: PLAIN_PAGE, body: SHARE_GONE_HTML };
    case 200: {
      const { body, etag } = reply;
      if (forData) return { status, headers: { ...JSON_TYPE, ...(etag && { etag }) }, body };
      const csp = reply.csp ?? ('ticket' in target ? ARTIFACT_CSP_HEADER : undefined);
      return { status, headers: { ...HTML_TYPE, ...(csp && { 'content-security-policy': csp }) }, body };
    }
  }
}

/**
 * The address for which a request's quota is counted. The forwarded address is trusted only from a proxy in a private
 * network. Other clients could otherwise choose an address freely.
 */
export function visitorOf(request: IncomingMessage): string {
  const peer = request.socket.remoteAddress ?? '';
  const told = forwarded(request) && privatePeer(peer) ? lastValue(request.headers['x-forwarded-for']) : '';
  return isIP(told) ? told : peer || '?';
}

interface ShareAddress extends Pick<ArtifactShareInfo, 'reach' | 'hint'> {
  base: string;
}

/**
 * The base for share links and who can reach it. It is the address that the person is using now, and not the one that
 * is configured for webhooks.
 */
export function shareAddress(request: IncomingMessage): ShareAddress {
  const { base } = requestBase(request);
  return { base, ...reachabilityOf(base) };
}

function reachabilityOf(base: string): Pick<ArtifactShareInfo, 'reach' | 'hint'> {
  if (isRelayOnly()) {
    return {
      reach: 'unavailable',
      hint: 'Nicht verfügbar: Norvd ist unsichtbar (nur über den Relay erreichbar) — einen Link erreichte niemand.',
    };
  }
  if (!URL.canParse(base)) {
    return { reach: 'unavailable', hint: 'Nicht verfügbar: die Adresse dieser Anfrage ist unklar.' };
  }
  if (isOwnMachine(base)) {
    return {
      reach: 'machine',
      hint: 'Nur an diesem Rechner — andere Geräte erreichen diese Adresse nicht. Öffne Norvd über die Adresse im Netz bzw. Tailnet, dann gilt der Link dort.',
    };
  }
  if (isServer() && visibility() === 'hidden') {
    return {
      reach: 'network',
      hint: 'Server verborgen: der Link geht nur über das Tailnet — von außen antwortet er nicht.',
    };
  }
  if (privateBase(base)) {
    return { reach: 'network', hint: 'Nur in deinem Netz bzw. Tailnet erreichbar.' };
  }
  return {
    reach: 'public',
    hint: 'Öffentlich erreichbar — wer den Link hat, sieht die Seite samt Daten. Gerät er in falsche Hände: widerrufen.',
  };
}

/** The data for the share dialog. */
export function artifactShareInfo(
  { engine }: HttpContext,
  artifactId: string,
  request: IncomingMessage,
): ArtifactShareInfo {
  const { schema } = engine.live.artifact(artifactId);
  const { base, reach, hint } = shareAddress(request);
  return {
    links: reach === 'unavailable' ? [] : listLinks(engine.share, artifactId, base),
    reach,
    hint,
    max: ARTIFACT_LINK_LIMITS.perArtifact,
    shareable: newLinkDatasets(engine.share, artifactId),
    norvSources: Object.entries(schema.datasets)
      .filter(([, { source }]) => source?.kind === 'norv')
      .map(([name]) => name),
  };
}
