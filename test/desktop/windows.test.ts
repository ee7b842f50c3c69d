/** The rules for windows, pages and channels, with pages that a hostile daemon or agent could have made. */
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page as BrowserPage, Frame } from 'playwright-core';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { REQUESTS } from '../../desktop/src/channels/table.ts';
import { Shell } from '../../desktop/src/shell.ts';
import { handleKeyCapture } from '../../desktop/src/window/key-capture.ts';
import { buildMainWindow } from '../../desktop/src/window/main-window.ts';
import { PageRules } from '../../desktop/src/window/page-rules.ts';
import type { PlayedAnswer } from './bridge-script.ts';
import { type PlayedApp, startApp, stopBrowser } from './platform.ts';

afterAll(stopBrowser);

interface Site {
  url: string;
  /** Each request with its headers, by path. */
  requests: Map<string, IncomingMessage['headers']>;
}

/** Serves the given pages, and an empty one at every other path. A value that is an address is a redirect. */
async function startSite(pages: Record<string, string> = {}): Promise<Site> {
  const requests: Site['requests'] = new Map();
  const server = createServer((request, response) => {
    const path = request.url ?? '/';
    // The key includes the query, while the page is looked up without it. A request for `/a?b=1`
    // is recorded under `/a?b=1` and gets the page of `/a`. A repeated request replaces the
    // headers of the earlier one.
    requests.set(path, request.headers);
    const content = pages[path.split('?')[0] ?? ''] ?? '<!doctype html><body>';
    if (content.startsWith('http')) response.writeHead(302, { location: content }).end();
    else
      response
        .writeHead(200, { 'content-type': 'text/html', 'access-control-allow-origin': '*' })
        .end(content);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  const address = server.address();
  // The type of `address()` also allows null and a string, for a pipe. A server that listens on a
  // TCP port gives an object.
  return { url: `http://127.0.0.1:${typeof address === 'object' && address?.port}`, requests };
}

/** Starts a Mac's app with only its window, which shows a site as if that were a daemon. */
async function showSite(site: Site, env: Record<string, string> = {}) {
  const appDataDir = await mkdtemp(join(tmpdir(), 'norv-windows-'));
  let shell: Shell | undefined;
  const app = await startApp({
    name: 'darwin',
    packaged: true,
    rootDir: '/nonexistent',
    appDataDir,
    env,
    async run(platform) {
      // The site's port is passed as the daemon's port, so the shell takes the site for the daemon
      // of this Mac.
      shell = new Shell(platform, { NORV_PORT: new URL(site.url).port, ...env });
      shell.targetOrigin = site.url;
      const rules = new PageRules(shell);
      // The session is guarded before the page loads, so the rules already hold for its first
      // request. `geheim` is the secret that the tests look for in the header `x-norv-ui`.
      rules.guardSession(() => 'geheim');
      await buildMainWindow(shell, rules).page.load(site.url);
    },
  });
  onTestFinished(async () => {
    // The app quits first, because it could still use the folder while it runs.
    await app.quit();
    await rm(appDataDir, { recursive: true, force: true, maxRetries: 10 });
  });
  await app.started;
  if (!shell) throw new Error('The app has not started.');
  return { app, shell, page: await app.page() };
}

/** Sends a request on every channel without using the bridge, and returns the channels that answered. */
async function reachable(target: BrowserPage | Frame): Promise<string[]> {
  // The function runs inside the page and can't see this file's variables, so the names are handed
  // over as an argument.
  const answers = await target.evaluate(
    (names) =>
      Promise.all(
        names.map(
          async (name): Promise<[string, PlayedAnswer]> => [
            name,
            await window.playedChannel('request', name, []),
          ],
        ),
      ),
    Object.keys(REQUESTS),
  );
  return answers.filter(([, { value }]) => value === 'reached').map(([name]) => name.slice('norv:'.length));
}

async function openWindow(page: BrowserPage, app: PlayedApp, path: string): Promise<BrowserPage> {
  // The count is taken before the page asks for a window, so that the poll below can tell when
  // exactly one more has been added and the last entry is the new one.
  const before = app.windows.length;
  await page.evaluate((address) => void window.open(address), path);
  await expect.poll(() => app.windows.length).toBe(before + 1);
  const opened = await app.windows.at(-1)?.page.ready;
  if (!opened) throw new Error(`No window has opened for ${path}.`);
  // The window can exist before its address has loaded, and what a page may do depends on that
  // address.
  await opened.waitForURL(`**${path}`);
  return opened;
}

test('each channel answers only the pages that may use it', async () => {
  const frames =
    '<iframe name="own" src="/help"></iframe><iframe name="artifact" src="/api/artifact"></iframe>';
  const site = await startSite({ '/': `<!doctype html><body>${frames}` });
  // Stands for a server elsewhere, which the shell connects to further down.
  const server = await startSite();
  const { app, shell, page } = await showSite(site);
  // With every handler giving the same answer, a missing answer can only mean that the request was
  // turned away.
  for (const name of Object.keys(REQUESTS))
    shell.channels.handle(name as 'norv:data-info', () => 'reached' as never);

  const forInterface = [
    'oauth-close',
    'choose-folder',
    'update-status',
    'update-install',
    'connection-switch',
    'profile-kind',
  ];
  const forMainWindow = [
    ...forInterface,
    ...[
      'keyboard-capture',
      'clipboard-write',
      'clipboard-write-image',
      'data-info',
      'show-in-folder',
      'migration-open',
    ],
    ...[
      'quick-call-settings',
      'quick-call-update-settings',
      'quick-call-vosk-model',
      'quick-call-save-recordings',
    ],
  ];
  // These channels touch the data on this Mac, so they answer only while the local connection is
  // active.
  const forLocalData = [
    ...['claude-mcp-available', 'claude-mcp-config', 'local-reset'],
    ...['migration-pair', 'migration-cancel', 'migration-check', 'migration-run'],
  ];
  const sorted = async (target: BrowserPage | Frame) => (await reachable(target)).sort();

  expect(await sorted(page)).toEqual([...forMainWindow].sort());
  shell.isLocalActive = () => true;
  expect(await sorted(page)).toEqual([...forMainWindow, ...forLocalData].sort());
  for (const name of ['own', 'artifact']) {
    const frame = page.frame(name);
    // The name is part of the comparison so that a failure tells which frame it was. A frame that
    // is missing gives null, which does not pass for an empty list.
    expect([name, frame && (await reachable(frame))]).toEqual([name, []]);
  }

  const second = await openWindow(page, app, '/help');
  // `typeof` gives `undefined` for a page without the bridge, where reading the variable itself
  // would throw.
  const bridges = (one: BrowserPage) =>
    one.evaluate(() => [typeof norvDesktop, document.querySelector('#norv-title-bar')]);
  // A page that is still navigating can break off the evaluation. The error becomes null, which
  // doesn't match, so the poll tries again.
  await expect.poll(() => bridges(second).catch(() => null)).toEqual(['object', null]);
  // The same interface in a second window gets fewer channels than in the main window.
  expect(await sorted(second)).toEqual([...forInterface].sort());
  const artifact = await openWindow(page, app, '/api/artifact');
  expect(await reachable(artifact)).toEqual([]);
  // An artifact is refused on the channels and doesn't even get the bridge object, although it
  // comes from the same origin as the interface.
  expect(await bridges(artifact)).toEqual(['undefined', null]);

  // When the connection switches to this Mac while the page of a server is still open, that page may use no channel.
  shell.targetOrigin = server.url;
  await shell.mainPage()?.load(server.url);
  // `isLocalActive` still returns true here. The channels for local data stay closed all the same,
  // because the page now comes from the server.
  expect(await sorted(page)).toEqual([...forMainWindow].sort());
  shell.targetOrigin = site.url;
  expect(await reachable(page)).toEqual([]);

  await shell.mainPage()?.loadFile(shell.file('start.html'));
  const forStart = [
    'start-info',
    'start-guide',
    'start-local',
    'start-pair',
    'start-open',
    'start-phone',
    'start-phone-stop',
  ];
  // The start page is loaded from a file and has a set of its own, which shares no channel with
  // the interface.
  expect(await sorted(page)).toEqual(forStart.sort());
});

test("only the interface's own requests to the local daemon carry its secret", async () => {
  const site = await startSite({ '/': '<!doctype html><body><iframe name="inner" src="/inner"></iframe>' });
  const other = await startSite();
  const { page } = await showSite(site);
  // The response is dropped in the page, because `evaluate` would otherwise try to send it back to
  // the test.
  const get = (address: string) => fetch(address).then(() => {});
  await page.evaluate(get, '/api/state');
  await page.evaluate(get, `${other.url}/api/state`);
  await page.frame('inner')?.evaluate(get, '/api/from-frame');
  await page.evaluate(() => {
    document.body.append(Object.assign(new Image(), { src: '/api/picture' }));
  });
  // The page doesn't wait for the picture, unlike the fetches before it, so once its request has
  // arrived the list is complete.
  await expect.poll(() => site.requests.has('/api/picture')).toBe(true);
  const secrets = [...site.requests].map(([path, headers]) => [path, headers['x-norv-ui']]);
  // The requests for the documents, from the frame and for the picture reached the same origin
  // without the secret. Only the fetch by the main page carries it.
  expect(secrets.filter(([, secret]) => secret)).toEqual([['/api/state', 'geheim']]);
  expect(other.requests.get('/api/state')).not.toHaveProperty('x-norv-ui');
});

test("a provider's loopback redirect reaches the shown server, and the sign-in window closes", async () => {
  const site = await startSite();
  // The redirect names port 4317, while the site listens on a port that the system chose. The app
  // has to carry the request over to the shown server, with the encoded slash `%2F` unchanged.
  const provider = await startSite({ '/login': 'http://127.0.0.1:4317/oauth/callback?code=a%2Fb&state=c' });
  const { app, page } = await showSite(site);
  await page.evaluate(
    (address) => void window.open(address, norvDesktop.oauthFrame ?? ''),
    `${provider.url}/login`,
  );
  await expect.poll(() => site.requests.has('/oauth/callback?code=a%2Fb&state=c')).toBe(true);
  // Only the main window is left.
  await expect.poll(() => app.windows.length).toBe(1);
  expect(app.openedOutside).toEqual([]);
});

test('links lead outside, and neither a page nor a frame inside it can leave', async () => {
  const site = await startSite({
    '/': '<!doctype html><body><iframe name="artifact" src="/api/artifact"></iframe>',
  });
  const { app, page } = await showSite(site);
  // `where` is the link's target. Left empty, the link opens in the frame that contains it;
  // `_blank` asks for a new window.
  const follow = (target: BrowserPage | Frame, href: string, where = '') =>
    target.evaluate(
      ([address, frame]) =>
        Object.assign(document.createElement('a'), { href: address, target: frame }).click(),
      [href, where] as const,
    );
  await follow(page, 'https://example.org/new', '_blank');
  await expect.poll(() => app.openedOutside).toEqual(['https://example.org/new']);
  await follow(page, 'https://example.org/here');
  await expect.poll(() => app.openedOutside).toEqual(['https://example.org/new', 'https://example.org/here']);
  await follow(page, 'file:///etc/passwd');
  await follow(page, 'file:///etc/passwd', '_blank');
  const artifact = page.frame('artifact');
  if (artifact) await follow(artifact, 'https://example.org/?stolen');
  // There is no event to wait for when nothing should happen, so a fixed second gives an unwanted
  // navigation or window time to show up.
  await page.waitForTimeout(1000);
  // The two web links from above are still the only entries: neither the `file:` addresses nor the
  // link inside the artifact were handed to the browser.
  expect(app.openedOutside).toHaveLength(2);
  expect(app.windows).toHaveLength(1);
  expect(page.url()).toBe(`${site.url}/`);
  expect(artifact?.url()).toBe(`${site.url}/api/artifact`);
});

test('the view of an agent’s computer gets shortcuts and the clipboard only until the page loads a new document', async () => {
  const { app, shell, page } = await showSite(await startSite());
  handleKeyCapture(shell);
  const window = app.pageOf(page);
  const reload = { key: 'r', code: 'KeyR', meta: true };
  // `press` returns whether the key was taken from the app for the page. Before the page asks for
  // capture, the shortcut stays with the app and the clipboard refuses to write.
  expect(window.press(reload)).toBe(false);
  expect(await page.evaluate(() => norvDesktop.clipboardWrite('zu früh'))).toBe(false);
  await page.evaluate(async () => {
    norvDesktop.onCapturedKey((key) => document.body.append(JSON.stringify(key)));
    await norvDesktop.keyboardCapture(true);
  });
  // While capture is on, the page gets Cmd+R and Cmd+V, but Cmd+Q stays with the app.
  expect(
    [reload, { key: 'v', meta: true }, { key: 'q', meta: true }].map((key) => window.press(key)),
  ).toEqual([true, true, false]);
  expect(window.pastes).toBe(1);
  await page.getByText('"key":"r","code":"KeyR"').waitFor();
  // A longer text is cut, not refused: of 1,000,001 characters, 1,000,000 arrive. The limit counts
  // characters, since `ä` takes two bytes in UTF-8. The single entry also shows that the early
  // attempt wrote nothing.
  expect(await page.evaluate(() => norvDesktop.clipboardWrite('ä'.repeat(1_000_001)))).toBe(true);
  expect(app.clipboard.map(({ length }) => length)).toEqual([1_000_000]);
  // A change of the hash stays within the same document, so capture goes on. The reload below
  // makes a new document and ends it.
  await page.evaluate(() => {
    location.hash = '#/chats';
  });
  expect(window.press(reload)).toBe(true);
  await page.reload();
  expect(window.press(reload)).toBe(false);
});

test("the strip for moving a Mac's window is hidden in full screen", async () => {
  const { app, page } = await showSite(await startSite());
  const height = () => page.locator('#norv-title-bar').evaluate((bar) => bar.getBoundingClientRect().height);
  await expect.poll(height).toBe(38);
  // Change to full screen while a document loads. The new document must know of it.
  const loaded = page.reload();
  app.windows[0]?.enterFullScreen(true);
  await loaded;
  // Gives a late change of the strip time to happen. The height is then read once, because a poll
  // would also accept a 0 that lasts only for a moment.
  await page.waitForTimeout(300);
  expect(await height()).toBe(0);
  app.windows[0]?.enterFullScreen(false);
  await expect.poll(height).toBe(38);
});
