/** The filler of web logins against a real Chromium, for which every host name leads to one local server. */

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Fields, fields } from '@norv/shared/json';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { type CdpEndpoint, cdpCall, cdpGet } from '../../server/src/base/cdp-client.ts';
import { secretForms } from '../../server/src/services/vault/redact.ts';
import { CdpWebLoginFiller } from '../../server/src/services/web-logins/filler/index.ts';
import { focusJs, readState } from '../../server/src/services/web-logins/filler/page-scripts.ts';
import { Tab } from '../../server/src/services/web-logins/filler/tab.ts';
import type { FillerTimings } from '../../server/src/services/web-logins/filler/types.ts';
import { ACCOUNT, type LoginSite, startLoginSite } from '../fakes/services/login-site.ts';
import { hasPrograms } from '../programs.ts';
import { LOGIN_PAGES } from './login-pages.ts';

const KEY = 'agt_1';
const PATIENCE = { timeout: 60_000, interval: 50 };
/** Pauses are short. A wait that ends in a verdict is shortened only by the tests that expect that verdict. */
const TIMINGS = {
  ...{ pollMs: 100, afterUsernameMs: 100, afterPasswordMs: 300, holdPollMs: 50 },
  ...{ probeMs: 60_000, probeLoadedMs: 60_000, rejectedMs: 60_000, fillMs: 90_000 },
};

describe.runIf(hasPrograms('chromium', 'openssl'))('the filler with Chromium', () => {
  let site: LoginSite;
  let profile: string;
  let chromium: ChildProcess;
  let endpoint: CdpEndpoint;
  let filler: CdpWebLoginFiller;

  beforeAll(async () => {
    site = await startLoginSite();
    profile = mkdtempSync(join(tmpdir(), 'norv-filler-'));
    const args = [
      ...['--headless', '--no-sandbox', '--remote-debugging-port=0', '--ignore-certificate-errors'],
      ...[`--host-resolver-rules=MAP * 127.0.0.1:${site.port}`, `--user-data-dir=${profile}`, 'about:blank'],
    ];
    chromium = spawn('chromium', args, { env: { PATH: process.env.PATH, HOME: profile }, stdio: 'ignore' });
    const readPort = () => readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').match(/^\d+(?=\n)/)![0];
    endpoint = { url: `http://127.0.0.1:${await vi.waitFor(readPort, PATIENCE)}`, headers: {} };
  });

  afterAll(async () => {
    chromium.kill();
    await once(chromium, 'exit');
    site.close();
    // Chromium's child processes outlive it for a moment, and go on writing.
    await vi.waitFor(() => rmSync(profile, { recursive: true, force: true }), PATIENCE);
  });

  afterEach(async () => {
    expect(filler.busy(KEY)).toBe(false);
    await expect.poll(loginTabs, PATIENCE).toEqual([]);
    await filler.wipe(KEY, ['shop.example', 'other.example']);
    site.requests.length = 0;
  });

  function newFiller(timings: Partial<FillerTimings> = {}, url = endpoint.url) {
    const computer = { cdpUrl: () => url, cdpHeaders: () => ({}), isLocal: (key: string) => key === KEY };
    filler = new CdpWebLoginFiller(() => computer, { ...TIMINGS, ...timings });
  }

  const open = (path: string, signal = new AbortController().signal) =>
    filler.open(KEY, new URL(path, 'https://shop.example').href, ['shop.example'], signal);
  const logIn = async (path: string, account = ACCOUNT) => (await open(path)).fill(() => account);
  const sawPassword = () =>
    secretForms(ACCOUNT.password).some((form) => site.requests.join('\n').includes(form));

  async function loginTabs(): Promise<Fields[]> {
    const tabs = ((await cdpGet(endpoint, '/json/list', 30_000)) as unknown[]).map(fields);
    return tabs.filter(({ type, url }) => type === 'page' && url !== 'about:blank');
  }

  /** The ids of the fields that the filler would use, or `unclear` or `only-link`. */
  async function foundOn(tab: Tab): Promise<string> {
    const ids: unknown[] = [];
    for (const kind of ['username', 'password'] as const) {
      const { focused } = fields(await tab.run(focusJs(kind)));
      if (focused === true) ids.push(await tab.run('JSON.stringify(document.activeElement.id)'));
    }
    if (ids.length > 0) return ids.join(' ');
    const state = await readState(tab);
    return state?.isUnclear ? 'unclear' : state?.onlyLink ? 'only-link' : '';
  }

  async function load(tab: Tab, url: string): Promise<void> {
    await tab.send('Page.enable');
    const loaded = new Promise((resolve) => tab.on('Page.loadEventFired', resolve));
    await tab.send('Page.navigate', { url });
    await loaded;
  }

  /** Loads an address in a tab of its own, and returns the value of a script and all cookies of the browser. */
  async function visit(url: string, script = 'null') {
    const tab = await Tab.open(endpoint);
    await load(tab, url);
    const value = await tab.run(`JSON.stringify(${script})`);
    const { cookies } = await tab.send('Network.getAllCookies');
    await tab.close();
    return { value, cookies: (cookies as Fields[]).map(({ name, domain }) => `${name}@${domain}`).sort() };
  }

  test.each(['/', '/name-first', '/unfinished', '/late', '/below-newsletter', '/above-newsletter'])(
    'signs in at %s, and then finds the session',
    async (path) => {
      newFiller();
      const page = await open(path);
      expect([page.state, filler.busy(KEY)]).toEqual(['form', true]);
      expect(await page.fill(() => ACCOUNT)).toEqual({ kind: 'ok' });
      newFiller({ probeLoadedMs: 0 });
      expect((await open('/')).state).toBe('session');
      expect(site.requests.filter((line) => line.includes('/news'))).toEqual([]);
    },
  );

  test('finds only the fields of the login form, on many kinds of pages', async () => {
    newFiller();
    const tab = await Tab.open(endpoint);
    const found: Record<string, string> = {};
    try {
      await tab.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      await load(tab, 'https://shop.example/empty');
      for (const [name, [path, html]] of Object.entries(LOGIN_PAGES)) {
        await tab.run(`history.replaceState(null, '', '${path}');
          document.body.innerHTML = ${JSON.stringify(html)}; 'null'`);
        found[name] = await foundOn(tab);
      }
    } finally {
      await tab.close();
    }
    const expected = Object.entries(LOGIN_PAGES).map(([name, [, , ids]]) => [name, ids]);
    expect(found).toEqual(Object.fromEntries(expected));
  });

  test.each(['benutzername', 'kundennummer'])('fills in a name that the site calls %s', async (name) => {
    newFiller({ rejectedMs: 0 });
    await logIn(`/${name}`);
    const sent = new URLSearchParams({ [name]: ACCOUNT.username, pw: ACCOUNT.password });
    expect(site.requests).toContain(`shop.example/session ${sent}`);
  });

  test.each(['/get', '/no-method', '/beacon', '/latin1', '/new-tab', '/unescaped'])(
    'never lets %s put the password into an address',
    async (path) => {
      newFiller();
      expect(await logIn(path)).toEqual({ kind: 'failed', reason: 'unsafe-form' });
      await expect.poll(loginTabs, PATIENCE).toEqual([]);
      expect(sawPassword()).toBe(false);
    },
  );

  test('reports a wrong password after one submission', async () => {
    newFiller({ rejectedMs: 1000 });
    const result = await logIn('/', { ...ACCOUNT, password: 'ganz falsch' });
    expect(result).toEqual({ kind: 'failed', reason: 'rejected' });
    expect(site.requests.filter((line) => line.includes('ganz+falsch'))).toHaveLength(1);
  });

  test.each([
    ['/away', 'foreign', 'foreign-domain'],
    ['http://shop.example/', 'foreign', 'foreign-domain'],
    ['https://pay.shop.example/', 'foreign', 'foreign-domain'],
    ['/broken', 'failed', 'unreachable'],
    ['/framed', 'session', 'no-form'],
    ['/only-newsletter', 'failed', 'only-link'],
    ['/two-forms', 'failed', 'unclear'],
  ])('asks for no credentials at %s', async (path, state, reason) => {
    newFiller({ probeLoadedMs: 0 });
    const page = await open(path);
    const credentials = vi.fn(() => ACCOUNT);
    expect([page.state, await page.fill(credentials)]).toEqual([state, { kind: 'failed', reason }]);
    expect(credentials).not.toHaveBeenCalled();
  });

  test('types no password after the page has moved to another host', async () => {
    newFiller();
    expect(await logIn('/name-then-away')).toEqual({ kind: 'failed', reason: 'foreign-domain' });
    expect(site.requests.filter((line) => line.includes('/typed'))).toEqual([]);
  });

  test('releases each share of the lock once, also when the vault fails or the run stops', async () => {
    newFiller();
    const stop = new AbortController();
    const [unreadable, stopped] = [await open('/'), await open('/', stop.signal)];
    const result = await unreadable.fill(() => {
      throw new Error('weg');
    });
    expect(result).toEqual({ kind: 'failed', reason: 'unsupported' });
    await unreadable.close();
    expect(filler.busy(KEY)).toBe(true);
    stop.abort();
    expect(await stopped.fill(() => ACCOUNT)).toEqual({ kind: 'failed', reason: 'timeout' });
  });

  test.each([
    ['hand-back', '/code'],
    ['closed tab', '/confirm'],
    ['deadline', '/plain-code'],
  ])('holds a second factor until the %s', async (end, path) => {
    newFiller(end === 'deadline' ? { holdMs: 0 } : {});
    const page = await open(path);
    expect(await page.fill(() => ACCOUNT)).toEqual({ kind: 'second-factor' });
    await page.close();
    expect(filler.busy(KEY)).toBe(true);

    const [tab] = await loginTabs();
    const send = (method: string, params = {}) =>
      cdpCall(String(tab?.webSocketDebuggerUrl), {}, { method, params }, 30_000);
    const expression = '[...document.forms[0].querySelectorAll("input")].map(({ value }) => value).join()';
    expect(await send('Runtime.evaluate', { expression })).toMatchObject({
      result: { value: `${ACCOUNT.username},` },
    });
    if (end !== 'deadline') expect(filler.busy(KEY)).toBe(true);
    if (end === 'hand-back') filler.handedBack(KEY);
    if (end === 'closed tab') await send('Page.close');
    await expect.poll(() => filler.busy(KEY), PATIENCE).toBe(false);
    await send('Page.close');
  });

  test('wipes cookies and stored data of a domain and its subdomains, and no others', async () => {
    newFiller();
    for (const host of ['shop.example', 'tief.unten.shop.example', 'other.example']) {
      await visit(`https://${host}/enter`, 'localStorage.token = "t"');
    }
    await visit('https://app.shop.example/', 'localStorage.token = "t"');
    await visit('https://shop.example:8443/', 'localStorage.token = "t"');
    expect(await filler.wipe(KEY, ['shop.example', 'shop.example:8443'])).toBe(true);

    const read = (host: string) => visit(`https://${host}/`, 'localStorage.getItem("token")');
    for (const host of ['shop.example', 'tief.unten.shop.example', 'app.shop.example', 'shop.example:8443']) {
      expect((await read(host)).value).toBeNull();
    }
    expect(await read('other.example')).toEqual({
      value: 't',
      cookies: ['part@other.example', 'sid@other.example'],
    });
  });

  test('does nothing for a computer on a node or a browser that does not answer', async () => {
    newFiller();
    expect([filler.available('on-node'), await filler.wipe('on-node', ['shop.example'])]).toEqual([
      false,
      false,
    ]);
    newFiller({}, `http://127.0.0.1:${site.port}`);
    expect(await open('/')).toMatchObject({ state: 'failed', failure: 'no-browser' });
    expect(await filler.wipe(KEY, ['shop.example'])).toBe(false);
  });
});
