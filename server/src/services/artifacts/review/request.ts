/** Sends one request for a file of a reviewed page. Does not follow redirects. */

import { type IncomingHttpHeaders, type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { guardedLookupWith, isBlocked } from '#base/net-guard/index.ts';
import type { ReviewNet } from './net.ts';

export const MAX_RESPONSE_BYTES = 5 * 1024 * 1024;
const IDLE_MS = 10_000;

/**
 * The response headers that are not passed on: those for the connection, and those that no longer describe the body
 * correctly.
 */
const DROP_HEADERS: ReadonlySet<string> = new Set([
  'connection',
  'keep-alive',
  'transfer-encoding',
  'content-encoding',
  'content-length',
  'set-cookie',
]);

export type FlatHeaders = Record<string, string>;

export interface SingleResponse {
  status: number;
  headers: FlatHeaders;
  /** The redirect's target, as the server sent it. */
  location?: string;
  body: Buffer;
}

/** The error for a request that was ended deliberately, as opposed to one that failed. */
export class FetchStop extends Error {
  readonly kind: 'blocked' | 'too-large' | 'skipped';
  readonly url: string;

  constructor(kind: FetchStop['kind'], url: string) {
    super(kind);
    this.kind = kind;
    this.url = url;
  }
}

/**
 * Fetches a URL whose address has been checked. The resolved addresses are checked again when connecting, because
 * they may have changed. Rejects with `FetchStop`, or with another error if the request failed.
 */
export function getOnce(
  url: string,
  headers: FlatHeaders,
  net: ReviewNet,
  timeoutMs: number,
): Promise<SingleResponse> {
  return new Promise((resolve, reject) => {
    const request = (url.startsWith('https:') ? requestHttps : requestHttp)(url, {
      headers: { ...headers, 'accept-encoding': 'identity' },
      lookup: guardedLookupWith(net.resolver),
      timeout: IDLE_MS,
      // Do not reuse connections or use a proxy, because that would bypass the check of the address.
      agent: false,
    });
    const stop = (error: Error) => {
      reject(error);
      request.destroy();
    };
    const onEnd = () => stop(new Error('Prüfung beendet'));
    const limit = setTimeout(() => stop(new Error('Zeitlimit')), timeoutMs);
    net.signal.addEventListener('abort', onEnd, { once: true });
    request.on('timeout', () => stop(new Error('Zeitlimit')));
    request.on('error', (error) => stop(isBlocked(error) ? new FetchStop('blocked', url) : error));
    request.on('close', () => {
      clearTimeout(limit);
      net.signal.removeEventListener('abort', onEnd);
      reject(new Error('Verbindung ohne vollständige Antwort geschlossen'));
    });
    request.on('response', (response) => {
      response.on('error', stop);
      readResponse(response, url, net, resolve, stop);
    });
    request.end();
    if (net.signal.aborted) onEnd();
  });
}

function readResponse(
  response: IncomingMessage,
  url: string,
  net: ReviewNet,
  resolve: (response: SingleResponse) => void,
  stop: (error: Error) => void,
): void {
  const { statusCode: status = 0, headers } = response;
  if (status >= 300 && status < 400 && headers.location !== undefined) {
    resolve({ status, headers: {}, location: headers.location, body: Buffer.alloc(0) });
    response.destroy();
    return;
  }
  if (/^(?:video|audio)\//i.test(headers['content-type'] ?? '')) {
    stop(new FetchStop('skipped', url));
    return;
  }
  const encoding = headers['content-encoding']?.trim().toLowerCase();
  if (encoding && encoding !== 'identity') {
    stop(new Error(`Antwort mit ${encoding} komprimiert`));
    return;
  }
  const declaredBytes = Number(headers['content-length'] ?? 0);
  if (declaredBytes > MAX_RESPONSE_BYTES || declaredBytes > net.budget) {
    stop(new FetchStop('too-large', url));
    return;
  }

  const chunks: Buffer[] = [];
  let size = 0;
  response.on('data', (chunk: Buffer) => {
    size += chunk.length;
    net.budget -= chunk.length;
    if (size > MAX_RESPONSE_BYTES || net.budget < 0) stop(new FetchStop('too-large', url));
    else chunks.push(chunk);
  });
  response.on('end', () => resolve({ status, headers: flatHeaders(headers), body: Buffer.concat(chunks) }));
}

/** Converts response headers for the browser, with one text per header. */
function flatHeaders(headers: IncomingHttpHeaders): FlatHeaders {
  const flat: FlatHeaders = {};
  for (const [name, value] of Object.entries(headers)) {
    if (value === undefined || DROP_HEADERS.has(name)) continue;
    flat[name] = Array.isArray(value) ? value.join(', ') : value;
  }
  return flat;
}
