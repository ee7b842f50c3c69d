/*
 * Runs `fetchChecked` over real HTTP against a small server whose request path chooses the
 * behaviour: redirects, unwanted types, oversized, broken or silent answers. Each test starts its
 * own server and builds its own `ReviewNet`, so a spent budget or a filled map does not carry
 * over. Failures come back as a `kind` and not as a rejection, so the tests compare returned
 * values.
 */
import type { RequestListener, ServerResponse } from 'node:http';
import { afterEach, expect, it, vi } from 'vitest';
import type { Resolver } from '#base/net-guard/index.ts';
import { resolvesTo, testInternet } from '#base/net-guard/testing.ts';
import { fetchChecked, REVIEW_BUDGET_BYTES, type ReviewNet } from './net.ts';
import { MAX_RESPONSE_BYTES } from './request.ts';

const PUBLIC = resolvesTo('203.0.114.7');

afterEach(() => vi.restoreAllMocks());

function reviewNet(changes: Partial<ReviewNet> = {}): ReviewNet {
  return {
    resolver: PUBLIC,
    dns: new Map(),
    budget: REVIEW_BUDGET_BYTES,
    cache: new Map(),
    signal: new AbortController().signal,
    fetchTimeoutMs: 10_000,
    ...changes,
  };
}

/** Starts `SERVER` and returns its address as pages see it. */
async function startServer() {
  const { port, connections } = await testInternet(SERVER);
  return { base: `http://bilder.example:${port}`, connections };
}

function redirect(response: ServerResponse, location: string): void {
  response.writeHead(302, { location }).end();
}

/** A server on which the path `/<n>` gives n redirects. */
const SERVER: RequestListener = ({ url = '', headers }, response) => {
  // Named paths give NaN here, and `NaN > 0` is false, so they reach the switch. `/0` ends in its
  // default case.
  const left = Number(url.slice(1));
  // `/5` needs six requests, which is exactly what the loop with `MAX_REDIRECTS` = 5 allows. With
  // `/6`, the sixth answer still points to `/0`, which is never requested, so the result is
  // `failed`.
  if (left > 0) return redirect(response, `/${left - 1}`);
  switch (url) {
    case '/inside':
      return redirect(response, 'http://127.0.0.1/geheim');
    case '/nowhere':
      return redirect(response, 'http://[');
    case '/video':
      return void response.writeHead(200, { 'content-type': 'Video/mp4' }).end('x');
    case '/zipped':
      return void response.writeHead(200, { 'content-encoding': 'gzip' }).end('x');
    case '/declared':
      // 6,000,000 exceeds the limit of 5,242,880 bytes. The body never ends, so only the declared
      // length can give `too-large` at once.
      return void response.writeHead(200, { 'content-length': 6_000_000 }).write('x');
    case '/endless': {
      const chunk = Buffer.alloc(64 * 1024);
      const pump = () => {
        // `write` returns false when the buffer is full, and the pump then waits for `drain`. No
        // length is declared, so the client must count the bytes it receives.
        while (response.write(chunk));
        response.once('drain', pump);
      };
      return pump();
    }
    case '/cut':
      // Closes only after the first of ten declared bytes is written, so the client has a response
      // that breaks off.
      response.writeHead(200, { 'content-length': 10 }).write('x', () => response.destroy());
      return;
    case '/silent':
      return;
    case '/unchanged':
      // A status from 300 to 399 counts as a redirect only with a `location`, so this one is
      // returned as `ok`.
      return void response.writeHead(304).end();
    default:
      response.setHeader('set-cookie', 'a=1');
      response.setHeader('x-seen', Object.keys(headers).sort().join(' '));
      response.end('Bild');
  }
};

it.each([
  ['/0', { kind: 'ok', status: 200, body: Buffer.from('Bild') }],
  ['/5', { kind: 'ok', status: 200 }],
  ['/6', { kind: 'failed' }],
  ['/inside', { kind: 'blocked', url: 'http://127.0.0.1/geheim' }],
  ['/nowhere', { kind: 'failed' }],
  ['/video', { kind: 'skipped' }],
  ['/zipped', { kind: 'failed' }],
  ['/declared', { kind: 'too-large', url: expect.stringMatching(/declared$/) }],
  ['/endless', { kind: 'too-large', url: expect.stringMatching(/endless$/) }],
  ['/cut', { kind: 'failed' }],
  ['/unchanged', { kind: 'ok', status: 304 }],
])('fetches %s as %o', async (path, expected) => {
  const { base } = await startServer();
  expect(await fetchChecked(base + path, {}, reviewNet())).toMatchObject(expected);
});

it('forwards no cookies, and sends only the given headers', async () => {
  const { base } = await startServer();
  const fetched = await fetchChecked(`${base}/0`, { accept: 'image/*' }, reviewNet());
  const headers = fetched.kind === 'ok' ? fetched.headers : {};
  // `getOnce` adds `accept-encoding`, and Node adds `connection` and `host`.
  expect(headers['x-seen']).toBe('accept accept-encoding connection host');
  expect(headers).not.toHaveProperty('set-cookie');
});

it('refuses a host name that resolves to a private address when the connection is made', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { base, connections } = await startServer();
  // The check before the request uses up the public answer, so the lookup for the connection gets
  // the private one.
  const answers = [PUBLIC, resolvesTo('127.0.0.1')];
  const rebinding: Resolver = (...query) => answers.shift()?.(...query);
  const url = `${base}/0`;
  expect(await fetchChecked(url, {}, reviewNet({ resolver: rebinding }))).toEqual({ kind: 'blocked', url });
  expect(await fetchChecked('https://localhost/a', {}, reviewNet())).toMatchObject({ kind: 'blocked' });
  expect(connections()).toBe(0);
});

it('shares one size limit between all files, and ends an open request at its time limit or with the review', async () => {
  const { base } = await startServer();
  // Half the limit for one file makes the shared budget run out first. It stays below zero, so
  // even the four bytes of `/0` are refused afterwards.
  const net = reviewNet({ budget: MAX_RESPONSE_BYTES / 2, fetchTimeoutMs: 50 });
  expect(await fetchChecked(`${base}/silent`, {}, net)).toEqual({ kind: 'failed' });
  net.fetchTimeoutMs = 10_000;
  expect(await fetchChecked(`${base}/endless`, {}, net)).toMatchObject({ kind: 'too-large' });
  expect(await fetchChecked(`${base}/0`, {}, net)).toMatchObject({ kind: 'too-large' });

  const end = new AbortController();
  const open = fetchChecked(`${base}/silent`, {}, reviewNet({ signal: end.signal }));
  // The time limit here is 10 seconds, so it is the abort that ends the request.
  setTimeout(() => end.abort(), 20);
  expect(await open).toEqual({ kind: 'failed' });
});
