/**
 * Answers every request of a reviewed page. The page itself comes from memory and has the same content security
 * policy as for people. Images, scripts, styles and fonts are fetched by this process, only from public addresses and
 * within limits. All other requests are refused. The browser itself cannot connect to any address (`launch.ts`).
 */

import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { truncate } from '@norv/shared/text';
import type { Request, Route } from 'playwright-core';
import { blockedUrl, type Resolver } from '#base/net-guard/index.ts';
import { FetchStop, type FlatHeaders, getOnce } from './request.ts';

/** The address of the reviewed page. Host names under `.invalid` never exist. */
export const DOC_URL = 'https://artefakt.invalid/';

export const REVIEW_BUDGET_BYTES = 20 * 1024 * 1024;
/** The time limit for one file, including redirects. */
export const FETCH_TIMEOUT_MS = 10_000;
const MAX_REDIRECTS = 5;
const URL_MAX = 120;
/** The request headers that are passed on. Cookies and referrer are left out. */
const FORWARD_HEADERS = ['accept', 'accept-language', 'user-agent', 'origin'];

/** The network state that the passes of one review share. */
export interface ReviewNet {
  resolver: Resolver;
  /** For each host name, whether it resolves to a private address. */
  dns: Map<string, Promise<boolean>>;
  /** The bytes that may still be loaded. */
  budget: number;
  /** The fetched files, which all passes share. */
  cache: Map<string, Promise<Fetched>>;
  /** Aborts when the review ends. */
  signal: AbortSignal;
  fetchTimeoutMs: number;
}

export type Fetched =
  | { kind: 'ok'; status: number; headers: FlatHeaders; body: Buffer }
  | { kind: 'blocked' | 'too-large'; url: string }
  | { kind: 'skipped' | 'failed' };

/** The addresses that were not loaded in one pass. The agent is told about them. */
export interface RefusedUrls {
  blocked: Set<string>;
  tooLarge: Set<string>;
}

/** Answers one request of the page. Never rejects. */
export async function handle(
  route: Route,
  html: string,
  net: ReviewNet,
  refused: RefusedUrls,
): Promise<void> {
  try {
    await decide(route, html, net, refused);
  } catch {
    // The route or its browser context has already been closed.
  }
}

async function decide(route: Route, html: string, net: ReviewNet, refused: RefusedUrls): Promise<void> {
  const request = route.request();
  const url = request.url();
  if (request.isNavigationRequest()) {
    if (url === DOC_URL) return route.fulfill(documentResponse(html));
    // Use this code, because the browser would show its own error page for a refusal by the client, and that page has
    // no flaws to find.
    return route.abort('aborted');
  }
  const mayLoad = ['GET', 'HEAD'].includes(request.method()) && request.resourceType() !== 'media';
  if (!mayLoad || url.startsWith(DOC_URL)) return route.abort('blockedbyclient');

  const fetched = await fetchShared(url, forwardedHeaders(request), net);
  if (fetched.kind === 'blocked') refused.blocked.add(truncate(fetched.url, URL_MAX));
  if (fetched.kind === 'too-large') refused.tooLarge.add(truncate(fetched.url, URL_MAX));
  if (fetched.kind === 'failed') return route.abort('failed');
  if (fetched.kind !== 'ok') return route.abort('blockedbyclient');
  const { status, headers, body } = fetched;
  return route.fulfill({ status, headers, body: request.method() === 'HEAD' ? '' : body });
}

function documentResponse(body: string) {
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': ARTIFACT_CSP_HEADER,
    'cache-control': 'no-store',
  };
  return { status: 200, headers, body };
}

function forwardedHeaders(request: Request): FlatHeaders {
  const headers = request.headers();
  return Object.fromEntries(
    FORWARD_HEADERS.flatMap((name) => (headers[name] ? [[name, headers[name]]] : [])),
  );
}

function fetchShared(url: string, headers: FlatHeaders, net: ReviewNet): Promise<Fetched> {
  // Include the origin in the key, because a server may allow one origin and refuse another.
  const key = `${headers.origin ?? ''} ${url}`;
  const pending = net.cache.get(key) ?? fetchChecked(url, headers, net);
  net.cache.set(key, pending);
  return pending;
}

/** Fetches a file. Follows redirects one by one, so that each address is checked. Never rejects. */
export async function fetchChecked(url: string, headers: FlatHeaders, net: ReviewNet): Promise<Fetched> {
  const deadline = performance.now() + net.fetchTimeoutMs;
  let target = url;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (net.signal.aborted) break;
    if (await blockedUrl(target, net.dns, net.resolver)) return { kind: 'blocked', url: target };
    const leftMs = deadline - performance.now();
    if (leftMs <= 0 || net.signal.aborted) break;
    try {
      const { location, ...response } = await getOnce(target, headers, net, leftMs);
      if (location === undefined) return { kind: 'ok', ...response };
      const next = URL.parse(location, target);
      if (!next) break;
      target = next.href;
    } catch (error) {
      if (!(error instanceof FetchStop)) break;
      return error.kind === 'skipped' ? { kind: 'skipped' } : { kind: error.kind, url: error.url };
    }
  }
  return { kind: 'failed' };
}
