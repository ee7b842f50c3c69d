/**
 * Answers every request of a reviewed page. The page itself comes from memory, with the policy under which people see
 * it. Images, scripts, styles and fonts are fetched here, from public addresses only and within limits, and all else is
 * refused. The browser itself reaches no address (`launch.ts`).
 */

import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { truncate } from '@norv/shared/text';
import type { Request, Route } from 'playwright-core';
import { blockedUrl, type Resolver } from '#base/net-guard/index.ts';
import { FetchStop, type FlatHeaders, getOnce } from './request.ts';

/** The address of the reviewed page. Names under `.invalid` never exist. */
export const DOC_URL = 'https://artefakt.invalid/';

export const REVIEW_BUDGET_BYTES = 20 * 1024 * 1024;
/** The limit for one file, redirects included. */
export const FETCH_TIMEOUT_MS = 10_000;
const MAX_REDIRECTS = 5;
const URL_MAX = 120;
/** No cookies and no referrer. */
const FORWARD_HEADERS = ['accept', 'accept-language', 'user-agent', 'origin'];

/** The network state that the passes of one review share. */
export interface ReviewNet {
  resolver: Resolver;
  /** For each host name, whether it leads to a private address. */
  dns: Map<string, Promise<boolean>>;
  /** The bytes that may still be loaded. */
  budget: number;
  /** Each file is loaded once for all passes. */
  cache: Map<string, Promise<Fetched>>;
  /** Ends with the review. */
  signal: AbortSignal;
  fetchTimeoutMs: number;
}

export type Fetched =
  | { kind: 'ok'; status: number; headers: FlatHeaders; body: Buffer }
  | { kind: 'blocked' | 'too-large'; url: string }
  | { kind: 'skipped' | 'failed' };

/** The addresses that one pass did not load, which the agent is told. */
export interface RefusedUrls {
  blocked: Set<string>;
  tooLarge: Set<string>;
}

/** Never rejects. */
export async function handle(
  route: Route,
  html: string,
  net: ReviewNet,
  refused: RefusedUrls,
): Promise<void> {
  try {
    await decide(route, html, net, refused);
  } catch {
    // The page or its context is already gone.
  }
}

async function decide(route: Route, html: string, net: ReviewNet, refused: RefusedUrls): Promise<void> {
  const request = route.request();
  const url = request.url();
  if (request.isNavigationRequest()) {
    if (url === DOC_URL) return route.fulfill(documentResponse(html));
    // For a refusal by the client the browser would show its own error page, which has no faults.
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
  // A server may allow one origin and not another.
  const key = `${headers.origin ?? ''} ${url}`;
  const pending = net.cache.get(key) ?? fetchChecked(url, headers, net);
  net.cache.set(key, pending);
  return pending;
}

/** Follows redirects itself, so that each address is checked. Never rejects. */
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
