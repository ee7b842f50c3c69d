/** People sign in to apps at a real authorization server, in a popup and without one. */
import type { Connection } from '@norv/shared/records/apps';
import type { PairingCode } from '@norv/shared/records/pairing';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { ok } from '../daemon/requests.ts';
import { FROM_OUTSIDE, type TestDaemon } from '../daemon/start.ts';
import {
  agreeInBrowser,
  type OAuthServer,
  startOAuthServer,
  startOAuthToolServer,
} from '../fakes/services/oauth-server.ts';
import { blankPage, startWithPage } from './support/page.ts';

/**
 * All tests of this file share one provider and one daemon. Connections therefore outlive a test,
 * and each test uses names of its own, because `connectionOf` returns the first match.
 */
let provider: OAuthServer;
let daemon: TestDaemon;
// The provider comes first, because the daemon gets its environment from it.
beforeAll(async () => {
  provider = await startOAuthServer();
  daemon = await startWithPage({ env: provider.githubEnv });
});
afterAll(() => provider.close());

/** Opens the dialog for an own app and fills in a new tool server that trusts the provider. */
async function fillIn(page: Page, name: string): Promise<void> {
  const server = await startOAuthToolServer(provider);
  // Registered inside the helper, so a test that calls it twice closes both servers at its end.
  onTestFinished(() => server.close());
  await page.goto(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'Eigene App' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'URL' }).click();
  await dialog.getByLabel('MCP-URL').fill(server.url);
  await dialog.getByLabel('Name', { exact: true }).fill(name);
  await dialog.getByRole('radio', { name: 'Anmeldung (OAuth)' }).click();
}

async function popupOf(page: Page, button: string): Promise<Page> {
  // Listening starts before the click. A popup that opens faster than the next line runs would
  // otherwise be missed, and the test would wait until its timeout.
  const opened = page.context().waitForEvent('page');
  await page.getByRole('dialog').getByRole('button', { name: button }).click();
  return opened;
}

async function connectionOf(name: string): Promise<Connection | undefined> {
  const { body } = await daemon.api<{ connections: Connection[] }>('GET', '/api/apps');
  return body.connections.find((connection) => connection.name === name);
}

test.each([
  ['Offen', false],
  ['Abgeschnitten', true],
])('a sign-in in a popup ends by itself: %s', async (name, cutsOffPopups) => {
  // This switches a provider that other tests use as well, so it is set back even if the test
  // fails.
  provider.cutsOffPopups = cutsOffPopups;
  onTestFinished(() => {
    provider.cutsOffPopups = false;
  });
  const page = await blankPage();
  await fillIn(page, name);
  const popup = await popupOf(page, `Mit ${name} anmelden`);
  const dialog = page.getByRole('dialog');
  const signedIn = dialog.getByText('Angemeldet als anna@firma.example');
  if (cutsOffPopups) {
    // Delay the popup's last page until the dialog already knows of the sign-in.
    await popup.route('**/oauth/callback?*', async (route) => {
      // `route.fetch` already delivers the callback to the daemon, so the sign-in is complete
      // there while the popup still waits for its page. The dialog can learn of it only from the
      // daemon, not from the popup.
      const response = await route.fetch();
      await signedIn.waitFor();
      await route.fulfill({ response });
    });
  }
  await agreeInBrowser(popup);
  await signedIn.waitFor();
  await expect.poll(() => popup.isClosed()).toBe(true);

  // The old sign-in is still valid, so the dialog must wait for the new one.
  await page.context().clearCookies();
  const again = await popupOf(page, 'Neu anmelden');
  await again.locator('[name=login]').waitFor();
  // The dialog must go on waiting while the form is open. If it took the sign-in of anna for the
  // new one, it would report success before bert has signed in.
  await dialog.getByRole('button', { name: 'Warte auf Anmeldung…' }).waitFor();
  await agreeInBrowser(again, 'bert');
  await page.getByText(`${name} läuft jetzt über bert@firma.example (vorher anna@firma.example).`).waitFor();
  await dialog.getByText('Angemeldet als bert@firma.example').waitFor();
});

test('without a popup the page itself goes to the provider, and comes back to the connection', async () => {
  const page = await blankPage();
  // Returning null is how a browser reports a blocked popup. The script has to be added before
  // `fillIn` opens the page, because it runs only on later navigations.
  await page.addInitScript(() => {
    window.open = () => null;
  });
  await fillIn(page, 'Blockiert');
  await page.getByRole('dialog').getByRole('button', { name: 'Mit Blockiert anmelden' }).click();
  // There is no popup, so the page itself is now at the provider and the login is filled in there.
  await agreeInBrowser(page);
  await page.getByRole('dialog').getByText('Angemeldet als anna@firma.example').waitFor();
  await page.getByText('Blockiert verbunden').waitFor();
  // The address is back to the plain screen. A leftover parameter of the sign-in would be handled
  // again on a reload.
  expect(page.url()).toBe(`${daemon.url}/#/tools/apps`);
});

test("a login never ends in somebody else's connection, and the provider is another site", async () => {
  const server = await startOAuthToolServer(provider);
  onTestFinished(() => server.close());
  // For the browser, this name and the provider's 127.0.0.1 are two sites.
  const base = daemon.url.replace('127.0.0.1', 'localhost');
  // Two more devices are paired: `mia` belongs to another user, `own` is a further device of the
  // person who starts the sign-ins.
  const invited = await daemon.api<{ code: PairingCode }>('POST', '/api/users', { name: 'Mia' });
  const mia = await daemon.pair(invited.body.code);
  const own = await daemon.pair(await ok<PairingCode>(daemon, 'POST', '/api/devices/pairing-code'));
  // Creates a connection and starts its sign-in as the owner, but only returns the link. Who opens
  // it is decided in `follow`.
  const link = async (name: string) => {
    const values = { name, url: server.url, auth: 'oauth' };
    const { id } = await ok<Connection>(daemon, 'POST', '/api/apps/connections', values);
    const started = await ok<{ url: string }>(daemon, 'POST', `/api/apps/connections/${id}/oauth/start`, {
      base,
    });
    return started.url;
  };
  // Opens the link in a fresh browser that carries the given device token, or no token at all, and
  // signs in at the provider.
  const follow = async (name: string, token: string | null) => {
    const page = await blankPage({ extraHTTPHeaders: FROM_OUTSIDE });
    // A browser withholds a Strict cookie when another site leads to the page. The provider counts
    // as another site here, so the return first arrives without the cookie, and the daemon must
    // still tell the cases below apart.
    const cookie = { name: 'norv_device', domain: 'localhost', path: '/', sameSite: 'Strict' as const };
    if (token) await page.context().addCookies([{ ...cookie, value: token }]);
    await page.goto(await link(name));
    await agreeInBrowser(page);
    return page;
  };

  const refused = await follow('Fremd', mia.token);
  await refused.getByText('Diese Anmeldung hat jemand anderes begonnen.').waitFor();
  // The login at the provider succeeded, so the message alone is not enough: the connection itself
  // must have stayed signed out.
  expect((await connectionOf('Fremd'))?.oauth?.signedIn).toBe(false);
  // Both of these may finish the sign-in: another device of the same person, and a browser that is
  // not paired and so belongs to nobody else.
  for (const [name, token] of [
    ['Eigen', own.token],
    ['Unbekannt', null],
  ] as const) {
    const page = await follow(name, token);
    await page.getByText(`${name} ist verbunden`).waitFor();
    expect((await connectionOf(name))?.oauth?.signedIn).toBe(true);
    // The second browser isn't paired, so no page can start the test.
    await expect.poll(() => connectionOf(name)).toMatchObject({ status: 'active', health: 'ok' });
  }
});

test('a refused or cancelled sign-in leaves no connection', async () => {
  const page = await blankPage();
  await fillIn(page, 'Verweigert');
  const popup = await popupOf(page, 'Mit Verweigert anmelden');
  await popup.getByRole('link', { name: 'Cancel' }).click();
  const dialog = page.getByRole('dialog');
  await dialog
    .getByRole('alert')
    .getByText(/access_denied|abgebrochen|verweigert/i)
    .waitFor();
  // What was typed survives the refusal, so the person can try again without filling in the form
  // anew. The second attempt below relies on it.
  expect(await dialog.getByLabel('Name', { exact: true }).inputValue()).toBe('Verweigert');
  expect(await connectionOf('Verweigert')).toBeUndefined();

  const second = await popupOf(page, 'Mit Verweigert anmelden');
  await second.getByRole('button', { name: 'Sign-in' }).waitFor();
  // While a sign-in is under way the connection does exist. This makes the check after the
  // cancelling meaningful, since it shows that something was removed.
  expect(await connectionOf('Verweigert')).toBeDefined();
  await dialog.getByRole('button', { name: 'Abbrechen' }).click();
  await expect.poll(() => connectionOf('Verweigert')).toBeUndefined();
  // Cancelling in the dialog closes the popup too, so no login form without a purpose stays open.
  expect(second.isClosed()).toBe(true);
});

test('a refused sign-in does not end another one in a second tab', async () => {
  const page = await blankPage();
  // The second tab belongs to the same browser context, so the two share cookies and storage, as
  // the tabs of one person do.
  const other = await page.context().newPage();
  await fillIn(page, 'Erste');
  await fillIn(other, 'Zweite');
  // The popups are opened one after the other, because `popupOf` takes the next new page of the
  // whole context and could not tell two simultaneous ones apart.
  const popup = await popupOf(page, 'Mit Erste anmelden');
  const otherPopup = await popupOf(other, 'Mit Zweite anmelden');
  // Both sign-ins have to be under way before the first is refused. Otherwise the refusal could
  // not disturb the second.
  await otherPopup.getByRole('button', { name: 'Sign-in' }).waitFor();
  await popup.getByRole('link', { name: 'Cancel' }).click();
  await page.getByRole('dialog').getByRole('alert').waitFor();
  await expect.poll(() => connectionOf('Erste')).toBeUndefined();

  await agreeInBrowser(otherPopup);
  await other.getByRole('dialog').getByText('Angemeldet als anna@firma.example').waitFor();
  expect(await connectionOf('Zweite')).toBeDefined();
});

test('an app that signs in by code shows it, and is connected once the code was typed', async () => {
  const page = await blankPage();
  await page.goto(`${daemon.url}/#/tools/apps`);
  await page.getByRole('button', { name: 'GitHub', exact: true }).click();
  const popup = await popupOf(page, 'Mit GitHub anmelden');
  // The code is read from the popup as a person would, in the form of two groups of four capitals.
  const code = await popup.getByText(/^[A-Z]{4}-[A-Z]{4}$/).innerText();
  const verificationUri = (await popup.getByRole('link').getAttribute('href')) ?? '';
  // Plays the person who types the code at the provider, outside the popup. The daemon has to find
  // out by itself, which is why the next line polls.
  await provider.confirmDevice({ verificationUri, userCode: code }, 'octo');
  await expect.poll(async () => (await connectionOf('GitHub'))?.oauth?.account).toBe('octo');
  await expect.poll(() => popup.isClosed()).toBe(true);
});

test('a link with a foreign path in place of a connection asks nothing', async () => {
  const page = await blankPage();
  // Collects each request that could change something. The listener is attached before the page
  // opens, so that requests during loading count as well.
  const changes: string[] = [];
  page.on('request', (request) => {
    if (request.method() !== 'GET') changes.push(request.url());
  });
  // Pasted unchecked into an API path, the dots would climb out of the connections to another
  // endpoint, and the encoded question mark would cut off the rest. The page must drop the
  // parameter without sending such a request.
  await page.goto(`${daemon.url}/?oauth=../../harness/codex/sign-out%3F#/tools/apps`);
  await page.getByRole('heading', { name: 'Katalog' }).waitFor();
  expect([page.url(), changes]).toEqual([`${daemon.url}/#/tools/apps`, []]);
});
