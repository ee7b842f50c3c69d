/*
 * Checks what visitors get from a shared link and what its owner is told about it. The first tests
 * send real requests to a server whose sharing service is the fake from `withLink`, and compare
 * statuses, headers and bodies. The others pass bare request objects from `requestFrom` straight
 * to the helpers that identify a visitor or judge how far a link reaches. That reach depends on
 * environment variables, so stubbed ones are removed after each test.
 */
import type { IncomingMessage } from 'node:http';
import type { LiveSchema } from '@norv/shared/records/live';
import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { afterEach, expect, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import {
  type ArtifactShare,
  noArtifactShare,
  SHARE_GONE_HTML,
  type ShareReply,
} from '#neighbours/artifact-share.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { artifactShareInfo, shareAddress, visitorOf } from './share.ts';
import { raw } from './testing.ts';

afterEach(() => {
  vi.unstubAllEnvs();
});

/** A sharing service with one link, `art_1` and `key`, and tickets that are called like their answer. */
function withLink(more: Partial<ArtifactShare> = {}): ArtifactShare {
  const known = (id: string, token: string) => id === 'art_1' && token === 'key';
  const tickets: Record<string, ShareReply> = {
    page: { status: 200, body: '<p>Seite</p>' },
    busy: { status: 429 },
  };
  // `more` is spread last, so a test can replace each of these answers.
  return {
    ...noArtifactShare(),
    frame: (id, token, _visitor, host) =>
      known(id, token)
        ? { status: 200, body: `<p>Gerüst für ${host}</p>`, csp: 'frame-src x' }
        : { status: 404 },
    data(id, token, _visitor, etag) {
      if (!known(id, token)) return { status: 404 };
      // The inner quotes are part of an ETag in HTTP. A matching one gets 304 without a body,
      // anything else the data.
      return etag === '"7"' ? { status: 304, etag } : { status: 200, body: '{"Preis":3}', etag: '"7"' };
    },
    page: (ticket) => tickets[ticket] ?? { status: 404 },
    ...more,
  };
}

test('every answer keeps its address secret, whatever it says', async () => {
  const server = await startWithPeople({ with: { share: withLink() } });
  const link = '/share/art_1/key';
  const json = 'application/json; charset=utf-8';
  // `raw` takes `method` and `body` out of the headers. An unknown link answers with JSON below
  // `/data`, but `/share` alone with the HTML page. The PUT names an unknown key and still gets
  // 405, so the method is judged before the link.
  const asked: [path: string, headers: Record<string, string>, answer: object][] = [
    [link, {}, { status: 200, headers: { 'content-security-policy': 'frame-src x' } }],
    [`${link}/data/`, {}, { status: 200, body: { Preis: 3 }, headers: { etag: '"7"' } }],
    [`${link}/data`, { 'if-none-match': '"7"' }, { status: 304, body: '', headers: { etag: '"7"' } }],
    [`/share/art_1/x/data`, {}, { status: 404, body: { error: 'Unbekannter Link' } }],
    [
      '/share-page/page',
      {},
      {
        status: 200,
        body: '<p>Seite</p>',
        headers: {
          'content-type': 'text/html; charset=utf-8',
          'content-security-policy': ARTIFACT_CSP_HEADER,
        },
      },
    ],
    ['/share-page/busy', {}, { status: 429, headers: { 'retry-after': '60', 'content-type': json } }],
    ['/share', {}, { status: 404, body: SHARE_GONE_HTML }],
    [
      link,
      { method: 'POST', body: 'x' },
      { status: 405, headers: { allow: 'GET, HEAD', connection: 'close' } },
    ],
    ['/share/art_1/x', { method: 'PUT' }, { status: 405, body: { error: 'Nur lesen' } }],
  ];
  // The address contains the key, so whoever learns it can open the page. These headers keep it
  // out of referrers and search engines, and the answer out of caches.
  const secret = {
    'referrer-policy': 'no-referrer',
    'x-robots-tag': 'noindex, nofollow',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  };
  for (const [path, headers, answer] of asked) {
    const got = await raw(server, path, headers);
    expect({ path, ...got }).toMatchObject({ path, ...answer });
    expect({ path, headers: got.headers }).toMatchObject({ path, headers: secret });
  }
});

test('nobody learns from a link that fails why it does', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failures: Record<string, () => never> = {
    revoked: () => {
      throw new HttpError(409, 'Widerrufen');
    },
    broken: () => {
      throw new Error('SQLITE_FULL');
    },
  };
  const share = withLink({ frame: (_id, token) => failures[token]?.() ?? { status: 404 } });
  const server = await startWithPeople({ with: { share } });
  const answers = new Set<string>();
  // In turn: an unknown key, two errors thrown by the service, a missing key, too many parts, a
  // broken percent escape, and an address that resolves to `/share/`.
  for (const path of ['art_1/x', 'art_1/revoked', 'art_1/broken', 'art_1', 'a/b/c', 'a/%E0', '../share/']) {
    const { status, headers, body } = await raw(server, `/share/${path}`);
    // `date` may change between two requests, so it is blanked. Any other difference would add a
    // second entry to the set.
    answers.add(JSON.stringify({ status, body, headers: { ...headers, date: '' } }));
  }
  expect(answers.size).toBe(1);
  // Only the unexpected error is logged, not the `HttpError` with 409.
  expect(log.mock.calls).toEqual([['[norvd] Nur-lesen-Link', expect.stringContaining('SQLITE_FULL')]]);
  // The hook above undoes only the environment, so the spy has to be restored here.
  log.mockRestore();
});

test('asking only for the head of a link counts as no visit and tells the size of the page', async () => {
  const heads: boolean[] = [];
  const share = withLink({
    frame(_id, _token, _visitor, _host, head) {
      heads.push(head);
      return { status: 200, body: 'Größe' };
    },
  });
  const server = await startWithPeople({ with: { share } });
  const answer = await raw(server, '/share/art_1/key', { method: 'HEAD' });
  // `ö` and `ß` take two bytes each in UTF-8, so the five characters make 7 bytes.
  expect(answer).toMatchObject({ status: 200, body: '', headers: { 'content-length': '7' } });
  await raw(server, '/share/art_1/key');
  expect(heads).toEqual([true, false]);
});

function requestFrom(
  remoteAddress: string | undefined,
  headers: Record<string, string> = {},
): IncomingMessage {
  return { headers, socket: { remoteAddress, localPort: 4317 } } as unknown as IncomingMessage;
}

test('behind a proxy every visitor has a quota, and without one nobody can choose theirs', () => {
  const visitor = (peer: string | undefined, told?: string) =>
    visitorOf(requestFrom(peer, told === undefined ? {} : { 'x-forwarded-for': told }));
  const behindProxy = Array.from({ length: 100 }, (_, i) => visitor('127.0.0.1', `9.9.9.9, 203.0.113.${i}`));
  expect(new Set(behindProxy).size).toBe(100);
  // The header counts only if the peer is on this machine, also when its IPv4 address is written
  // as IPv6. An entry that is no IP address falls back to the peer.
  expect(visitor('198.51.100.4', '203.0.113.1')).toBe('198.51.100.4');
  expect(visitor('::ffff:127.0.0.1', '2001:db8::1')).toBe('2001:db8::1');
  expect(visitor('127.0.0.1', 'host.example')).toBe('127.0.0.1');
  expect([visitor('127.0.0.1'), visitor(undefined)]).toEqual(['127.0.0.1', '?']);
});

test('a link reaches as far as the address that the person uses', async () => {
  const reach = (host: string, env: Record<string, string> = {}) => {
    // Without this, the variables of the previous case would still apply.
    vi.unstubAllEnvs();
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
    return shareAddress(requestFrom('127.0.0.1', { host })).reach;
  };
  const server = (visibility: string) => ({ NORV_MODE: 'server', NORV_VISIBILITY: visibility });
  expect([
    reach('127.0.0.1:4317'),
    reach('[::1]:4317'),
    reach('192.168.1.20:4317'),
    reach('norv.example'),
    reach('norv.example', { NORV_WEBHOOK_BASE_URL: 'http://10.0.0.1' }),
    reach('norv.example', server('open')),
    reach('norv.example', server('hidden')),
    reach('norv.example', server('invisible')),
    reach('1.2.3.999'),
  ]).toEqual([
    'machine',
    'machine',
    'network',
    'public',
    'public',
    'public',
    'network',
    'unavailable',
    'unavailable',
  ]);
});

test('the share dialog shows no links that nobody could open, and what of the workforce goes along', async () => {
  // Only `Kosten` has a source of kind `norv`, so `norvSources` leaves `Preise` out.
  const schema: LiveSchema = {
    datasets: { Preise: {}, Kosten: { source: { kind: 'norv', what: 'costs' } } },
  };
  const links = (_id: string, base: string) => [{ url: `${base}/share/art_1/key` }] as never;
  const { engine } = await startWithPeople({ with: { share: withLink({ links }) } });
  engine.live.artifact = () => ({ schema }) as never;
  const info = () =>
    artifactShareInfo({ engine } as never, 'art_1', requestFrom('127.0.0.1', { host: 'norv.example' }));
  expect(info()).toMatchObject({
    links: [{ url: 'http://norv.example/share/art_1/key' }],
    reach: 'public',
    max: 10,
    norvSources: ['Kosten'],
  });
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  // The service still offers its link, but the unavailable reach empties the list.
  expect(info()).toMatchObject({ links: [], reach: 'unavailable' });
});
