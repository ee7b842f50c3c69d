/*
 * Tests the pages that a browser gets from the server: the built interface with its caching and
 * compression, and the page on which a sign-in to an app ends. The interface is a small folder on
 * disk, served by a real server. For sign-ins, the tests replace `apps.oauth.callback`, so that
 * the `state` in the address or the cookies decide the outcome without any outside service.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { brotliCompressSync } from 'node:zlib';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, onTestFinished, test, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { FROM_OUTSIDE } from '../../../test/daemon/start.ts';
import { startWithPeople } from '../../../test/fakes/people.ts';
import { oauthPage } from './public/oauth-page.ts';
import { raw } from './testing.ts';

/** Creates a built interface in a folder named `assets`, like the folder whose files may be cached for long. */
function builtInterface(): string {
  const root = mkdtempSync(join(tmpdir(), 'norv-web-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  // This file lies two folders above the interface. The test below asks for it with an encoded
  // `../../`.
  writeFileSync(join(root, 'secret.txt'), 'secret');
  const web = join(root, 'assets', 'dist');
  mkdirSync(join(web, 'assets'), { recursive: true });
  writeFileSync(join(web, 'index.html'), '<title>Norvd</title>');
  writeFileSync(join(web, 'assets', 'app.js'), 'start()');
  writeFileSync(join(web, 'assets', 'chat.js'), 'chat()');
  // Only `chat.js` has a compressed copy, and only in Brotli. A client that accepts just gzip
  // makes the server compress the original while sending.
  writeFileSync(join(web, 'assets', 'chat.js.br'), brotliCompressSync('chat()'));
  return web;
}

test('every path of the interface gets the page, and files are cached as long as they stay valid', async () => {
  const server = await startWithPeople({ server: { webDir: builtInterface() } });
  const page = {
    status: 200,
    body: '<title>Norvd</title>',
    headers: { 'cache-control': 'no-cache', 'content-security-policy': expect.stringContaining('frame-src') },
  };
  // None of these is a file of the interface: `/assets` is a folder, the encoded dots can't climb
  // above the root after `normalize`, and `stat` rejects the null byte. The page must stay
  // `no-cache` even though the interface itself lies below a folder named `assets`, so the cache
  // rule may look only at the relative path.
  for (const path of [
    '/',
    '/chats/1',
    '/assets',
    '/llm/anthropic',
    '/%2e%2e%2f%2e%2e%2fsecret.txt',
    '/a%00b',
  ]) {
    expect({ path, ...(await raw(server, path)) }).toMatchObject({ path, ...page });
  }
  expect(await raw(server, '/assets/app.js')).toMatchObject({
    status: 200,
    body: 'start()',
    headers: {
      'content-type': 'text/javascript',
      'cache-control': 'public, max-age=31536000, immutable',
    },
  });
  // `fetch` requests compression and decompresses the answer, as a browser does. This machine needs none.
  for (const [headers, encoding] of [
    [FROM_OUTSIDE, 'gzip'],
    [{}, null],
  ] as const) {
    const script = await fetch(`${server.url}/assets/app.js`, { headers });
    expect(script.headers.get('content-encoding')).toBe(encoding);
    expect(await script.text()).toBe('start()');
  }
  // The build has compressed this one. A browser that doesn't know that format gets another.
  for (const encoding of ['br', 'gzip']) {
    const headers = { ...FROM_OUTSIDE, 'accept-encoding': encoding };
    const chat = await fetch(`${server.url}/assets/chat.js`, { headers });
    expect(chat.headers.get('content-encoding')).toBe(encoding);
    expect(await chat.text()).toBe('chat()');
  }
  // `%E0` alone is not valid UTF-8, so `decodeURIComponent` throws. That has to end as an error of
  // the client.
  expect((await raw(server, '/%E0')).status).toBe(400);
});

test('without a built interface, the answer explains how to build it', async () => {
  const server = await startWithPeople();
  expect(await raw(server, '/')).toMatchObject({
    status: 404,
    body: expect.stringMatching(/^Web-App nicht gebaut\./),
  });
});

test("a sandboxed page can't navigate its frame to the interface", async () => {
  const server = await startWithPeople();
  // Browsers set these headers themselves, and scripts can't change them. Together they say that a
  // page of another site loads this address in a frame.
  const frame = { 'sec-fetch-dest': 'iframe', 'sec-fetch-site': 'cross-site' };
  expect(await raw(server, '/oauth/callback?code=1', frame)).toMatchObject({
    status: 403,
    body: expect.stringContaining('Gesperrt'),
  });
});

test('a sign-in ends on a page, whether it succeeded or failed', async () => {
  // Keeps the expected error out of the test output and counts how often something is logged.
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const server = await startWithPeople();
  const { apps } = server.engine;
  const { id: vid } = apps.create({ name: '<b>Kalender</b>', url: 'http://127.0.0.1:9/mcp' });
  apps.oauth.callback = async ({ state }) => {
    if (state === 'broken') throw new TypeError('Kaputt');
    if (state !== 'abc') throw new HttpError(400, 'Abgelaufen </script>');
    return { vid };
  };
  const back = (state: string) =>
    raw(server, `/oauth/callback?code=1&state=${state}`, { 'x-real-ip': '1.2.3.4' });
  const done = await back('abc');
  // The address contains the code of the sign-in. Without this header, the browser could pass it
  // on as the referrer.
  expect(done).toMatchObject({ status: 200, headers: { 'referrer-policy': 'no-referrer' } });
  expect(done.body).toContain('<h1>&lt;b&gt;Kalender&lt;/b&gt; ist verbunden</h1>');
  expect(done.body).toContain(`href="/?oauth=${vid}#/tools/apps"`);
  const failed = await back('old');
  expect(failed).toMatchObject({ status: 400, body: expect.stringContaining('Anmeldung fehlgeschlagen') });
  // The error text contains `</script>` itself. A second match would mean that it reached the page
  // unescaped and could end the script early.
  expect(String(failed.body).match(/<\/script>/g)).toHaveLength(1);
  // An `HttpError` is an expected outcome and is only shown. The `TypeError` below is a defect, so
  // it must also be logged.
  expect(log).not.toHaveBeenCalled();
  await back('broken');
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});

test('a return without cookies is sent once more, so that the person is known', async () => {
  const server = await startWithPeople();
  const { apps } = server.engine;
  const people: unknown[] = [];
  const { id: vid } = apps.create({ url: 'http://127.0.0.1:9/mcp' });
  apps.oauth.connectionOf = () => vid;
  apps.oauth.callback = async ({ person }) => {
    people.push(person);
    return { vid };
  };
  const back = (cookie: string, path = '') =>
    raw(server, `/oauth/callback?code=1&state=a${path}`, { 'x-real-ip': '1.2.3.4', cookie });
  const first = await back('');
  expect(first).toMatchObject({ status: 200, body: expect.stringContaining('location.replace') });
  // Keeps only the name and value of the cookie, which is what a browser sends back. Browsers
  // leave out a `SameSite=Strict` cookie when another site starts the navigation, so it arrives
  // once the page has loaded the address again itself.
  const [own = ''] = String(first.headers['set-cookie']).split(';');
  expect(String(first.headers['set-cookie'])).toContain('SameSite=Strict');
  // `again=1` marks the second attempt. If the cookie is still absent, the answer is an error,
  // because another reload would repeat forever.
  expect(await back('', '&again=1')).toMatchObject({ status: 400, body: expect.stringContaining('Cookies') });
  // Neither attempt may have reached the callback, since the person was not yet known.
  expect(people).toEqual([]);

  // The server's own cookie proves that cookies arrive. With it, a device cookie names the person,
  // and without one the person is null. The last request has a device cookie from the start and
  // needs no second attempt.
  await back(`${own}; norv_device=${server.mia.token}`, '&again=1');
  await back(own, '&again=1');
  await back(`norv_device=${server.owner.token}`);
  expect(people).toEqual([server.mia.id, null, OWNER_ID]);
});

// Without a connection id, the link has no `oauth` parameter: `/#/tools/apps` instead of
// `/?oauth=…#/tools/apps`.
test('the page also leads back to the apps if there is no connection', () => {
  expect(oauthPage({ ok: false, connectionId: null, name: null, error: null })).toContain(
    'href="/#/tools/apps"',
  );
});
