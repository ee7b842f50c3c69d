/*
 * Tests the read-only share links: some tests send HTTP requests to a started server, others call
 * `visitorOf`, `shareAddress` and `artifactShareInfo` with hand-made requests. `startWithLink`
 * gives a test its own server, page and link, so a used-up quota or a revoked link stays within
 * that test. Inside a test the order of requests matters, because a ticket works once, opens are
 * counted, and a link must work before its removal can be shown. The tests of reach also depend on
 * environment variables, which are reset after each test.
 */
import type { IncomingMessage } from 'node:http';
import { ARTIFACT_CSP_HEADER } from '@norv/shared/sandbox';
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, expect, test, vi } from 'vitest';
import { removeArtifact } from '#services/artifacts/manage.ts';
import { writeDataset } from '#services/live/datasets/write.ts';
import { SHARE_BUSY_HTML, SHARE_GONE_HTML } from '#services/live/share/gone-page.ts';
import { createLink, listLinks, revokeLink } from '#services/live/share/links.ts';
import { saveLivePage } from '#services/live/testing.ts';
import { startWithPeople } from '../../../../test/fakes/people.ts';
import { raw } from '../testing.ts';
import { artifactShareInfo, shareAddress, visitorOf } from './share.ts';

// The mode is read from the environment, so a stubbed `NORV_VISIBILITY` would otherwise change the
// reach in the next test.
afterEach(() => {
  vi.unstubAllEnvs();
});

/** Creates a server with a shared page. `link` is the address of its link. */
async function startWithLink() {
  const server = await startWithPeople();
  const { engine } = server;
  // `preis` holds a value that the test writes, while `kosten` has a source of the kind `norv` and
  // so must turn up in `norvSources`.
  const schema = { datasets: { preis: {}, kosten: { source: { kind: 'norv', what: 'costs' } } } };
  const { id } = await saveLivePage(engine, schema);
  writeDataset(engine.live, id, 'preis', 'set', 3, { origin: 'agent', actor: null });
  createLink(engine.share, id, '', OWNER_ID);
  // With an empty base the link is only a path. `raw` can request it as it is, and the dialog test
  // can put its own host in front.
  const link = listLinks(engine.share, id, '')[0]?.url ?? '';
  return { ...server, artifactId: id, link };
}

test('every answer keeps its address secret', async () => {
  const server = await startWithLink();
  const { link, artifactId } = server;
  // This is the first of the 30 permitted opens, and its frame contains the ticket for the page
  // itself.
  const frame = await raw(server, link);
  const [ticket = ''] = /\/share-page\/[\w-]{32}/.exec(String(frame.body)) ?? [];
  // The frame may load only this one ticket's address, not the whole host.
  expect(frame.headers['content-security-policy']).toContain(
    `frame-src ${new URL(server.url).host}${ticket};`,
  );
  // The slash at the end is accepted too. The `etag` from here lets the second request below
  // expect a 304.
  const data = await raw(server, `${link}/data/`);
  const etag = String(data.headers.etag);
  // The entries are requested in this order. The ticket appears twice because its first use
  // returns the page and uses it up, so the second gets the same 404 as an unknown address.
  const asked: [path: string, headers: Record<string, string>, answer: object][] = [
    [`${link}/data`, {}, { status: 200, body: { version: 1, data: { preis: 3 } }, headers: { etag } }],
    [`${link}/data`, { 'if-none-match': etag }, { status: 304, body: '', headers: { etag } }],
    [`/share/${artifactId}/x/data`, {}, { status: 404, body: { error: 'Unbekannter Link' } }],
    [
      ticket,
      {},
      {
        status: 200,
        body: expect.stringContaining('<p>Seite</p>'),
        headers: {
          'content-type': 'text/html; charset=utf-8',
          'content-security-policy': ARTIFACT_CSP_HEADER,
        },
      },
    ],
    [ticket, {}, { status: 404, body: SHARE_GONE_HTML }],
    ['/share', {}, { status: 404, body: SHARE_GONE_HTML }],
    [
      link,
      { method: 'POST', body: 'x' },
      { status: 405, headers: { allow: 'GET, HEAD', connection: 'close' } },
    ],
    [`/share/${artifactId}/x`, { method: 'PUT' }, { status: 405, body: { error: 'Nur lesen' } }],
  ];
  // One visitor may open a link 30 times a minute, and then reads a page that tries again.
  for (let count = 1; count < 30; count++) expect(await raw(server, link)).toMatchObject({ status: 200 });
  // One open above and 29 in the loop make 30, so this one is the 31st and gets the 429. The POST
  // to the link is refused before the quota is looked at, and the requests for data do not use up
  // the opens.
  asked.push([link, {}, { status: 429, headers: { 'retry-after': '60' }, body: SHARE_BUSY_HTML }]);
  const secret = {
    'referrer-policy': 'no-referrer',
    'x-robots-tag': 'noindex, nofollow',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
  };
  for (const [path, headers, answer] of asked) {
    const got = await raw(server, path, headers);
    // `path` stands on both sides so that a failed comparison shows which address caused it.
    expect({ path, ...got }).toMatchObject({ path, ...answer });
    expect({ path, headers: got.headers }).toMatchObject({ path, headers: secret });
  }
});

// Collects each answer as text in a set, so a single difference in status, headers or body gives
// the set a second entry.
test('a failing link does not reveal the reason', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const server = await startWithLink();
  const { engine, link, artifactId, owner } = server;
  const answers = new Set<string>();
  const ask = async (path: string) => {
    const { status, headers, body } = await raw(server, path);
    // The date is blanked because it changes with the clock and would make equal answers differ.
    answers.add(JSON.stringify({ status, body, headers: { ...headers, date: '' } }));
  };
  // These fail in different ways: a missing token, too many segments, a broken percent encoding,
  // an address without an id, and a real page with a wrong token.
  for (const path of ['art_1/x', 'art_1', 'a/b/c', 'a/%E0', '../share/', `${artifactId}/x`]) {
    await ask(`/share/${path}`);
  }
  // Stands for a fault inside the service, which `replyTo` must turn into the same 404.
  const frame = vi.spyOn(engine.share, 'frame').mockImplementation(() => {
    throw new Error('SQLITE_FULL');
  });
  await ask(link);
  // The real method has to be back, or the next requests would fail through the mock instead of
  // the revoked link and the removed page.
  frame.mockRestore();
  createLink(engine.share, artifactId, '', OWNER_ID);
  // The older link comes first, so `first` is the one behind `link`. The second stays valid until
  // its page is removed, which tests the removal separately from the revocation.
  const [first, second] = listLinks(engine.share, artifactId, '');
  revokeLink(engine.share, artifactId, first?.id ?? '', owner.id);
  await ask(link);
  removeArtifact(engine, artifactId);
  await ask(second?.url ?? '');
  expect(answers.size).toBe(1);
  // Only the unexpected error is logged. Links that are merely unknown, revoked or without a page
  // leave no line.
  expect(log.mock.calls).toEqual([['[norvd] Nur-lesen-Link', expect.stringContaining('SQLITE_FULL')]]);
  log.mockRestore();
});

test('a HEAD request for a link counts as no visit and returns the size of the page', async () => {
  const server = await startWithLink();
  // A function, because the count must be read anew after each request.
  const opens = () => listLinks(server.engine.share, server.artifactId, '')[0]?.opens;
  const head = await raw(server, server.link, { method: 'HEAD' });
  expect([head.status, head.body, opens()]).toEqual([200, '', 0]);
  const page = await raw(server, server.link);
  expect([page.headers['content-length'], opens()]).toEqual([head.headers['content-length'], 1]);
});

/**
 * Fills in only the headers and the socket's address and port. A tested function that starts to
 * read other fields of the request would find them undefined here.
 */
function requestFrom(
  remoteAddress: string | undefined,
  headers: Record<string, string> = {},
): IncomingMessage {
  return { headers, socket: { remoteAddress, localPort: 4317 } } as unknown as IncomingMessage;
}

test('behind a proxy each visitor has a quota, and without one nobody can choose theirs', () => {
  // Without `told` the header is left out entirely, which differs from sending it empty.
  const visitor = (peer: string | undefined, told?: string) =>
    visitorOf(requestFrom(peer, told === undefined ? {} : { 'x-forwarded-for': told }));
  // The first address is the same in each header and only the last one varies. Counting by the
  // first would put all 100 visitors into one quota, and the set would have size 1.
  const behindProxy = Array.from({ length: 100 }, (_, i) => visitor('127.0.0.1', `9.9.9.9, 203.0.113.${i}`));
  expect(new Set(behindProxy).size).toBe(100);
  // The peer is a public address, so what it says about forwarding is ignored.
  expect(visitor('198.51.100.4', '203.0.113.1')).toBe('198.51.100.4');
  // A loopback address written in its IPv6 form also counts as a private proxy.
  expect(visitor('::ffff:127.0.0.1', '2001:db8::1')).toBe('2001:db8::1');
  // A forwarded value that is no IP address falls back to the peer, and a missing peer to `?`.
  expect(visitor('127.0.0.1', 'host.example')).toBe('127.0.0.1');
  expect([visitor('127.0.0.1'), visitor(undefined)]).toEqual(['127.0.0.1', '?']);
});

test('the reach of a link depends on the address that the person is using', async () => {
  const reach = (host: string, env: Record<string, string> = {}) => {
    // Several calls run within one test, so each must first drop the variables of the one before.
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

test("the share dialog hides links that nobody could open, and lists the page's data from the workforce", async () => {
  const { engine, artifactId, link } = await startWithLink();
  // A function, because the second call must see the changed environment. The context needs only
  // `engine`, which is all that `artifactShareInfo` takes from it.
  const info = () =>
    artifactShareInfo({ engine } as never, artifactId, requestFrom('127.0.0.1', { host: 'norv.example' }));
  expect(info()).toMatchObject({
    links: [{ url: `http://norv.example${link}`, datasets: ['preis', 'kosten'] }],
    reach: 'public',
    max: 10,
    shareable: [
      { name: 'preis', onPage: true },
      { name: 'kosten', onPage: true },
    ],
    norvSources: ['kosten'],
  });
  vi.stubEnv('NORV_MODE', 'server');
  vi.stubEnv('NORV_VISIBILITY', 'invisible');
  // The link still exists in the store. The list is empty only because the reach is `unavailable`.
  expect(info()).toMatchObject({ links: [], reach: 'unavailable' });
});
