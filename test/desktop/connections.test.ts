/*
 * Plays the desktop app on a fresh computer per test and checks what its window, menus, dialogs
 * and files show when a connection opens, fails, is replaced or is removed. Where a test needs
 * stored connections, it writes them into the computer's home before `openApp`, because the app
 * picks up its active connection when it opens. The servers behind those connections are full
 * daemons or small local servers that stay silent or redirect. Tests then act through the menu,
 * the page, the dialogs or the updater. They share one browser and the `KEY_STORE` object, so a
 * change to either has to be undone.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { pair } from '@norv/nostr/invitation';
import { API_VERSION, VERSION } from '@norv/shared/version';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { Profile, sealedBy } from '../../desktop/src/connection/profiles.ts';
import { startWithPage } from '../browser/support/page.ts';
import { type Computer, newComputer } from './computer.ts';
import { SETUP_CODE } from './hidden-server.ts';
import { KEY_STORE, stopBrowser } from './platform.ts';

afterAll(stopBrowser);

/**
 * The folder is `Norv Dev` because the tests that read this file open the app without `packaged:
 * true`. A packaged app keeps its connections under `apps/Norv`.
 */
const file = ({ home }: Computer) => join(home, 'apps/Norv Dev/connections.json');

/** Stores connections to servers, as pairing does. The last one is active. */
function storeServers(
  computer: Computer,
  ...servers: [name: string, address: string, token: string][]
): Profile {
  // The profiles are sealed with the same key store that the played app decrypts with. With
  // another one, the app could not read the tokens.
  const store = new Profile(file(computer), sealedBy(KEY_STORE));
  // The order of the arguments matters: each `create` makes its connection the active one, so the
  // last server listed is the one the app opens first.
  for (const [name, address, token] of servers)
    store.create({
      name,
      address,
      token,
      kind: 'server',
      route: 'direct',
      relay: null,
      norvdPub: null,
      deviceId: 'dev_1',
      sk: null,
      pairedAt: '2026-12-01T08:00:00.000Z',
    });
  return store;
}

/** Starts a server that accepts connections but never answers. */
async function startSilentServer(): Promise<string> {
  // The empty handler leaves the socket open without a reply, so a request hangs until the app's
  // own time limit instead of being refused at once.
  const server = createServer(() => {});
  // The port is known only once the server listens. Before that, `address()` returns null.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('the connection that was chosen last is shown, and a slower earlier one reports no error afterwards', async () => {
  const computer = await newComputer();
  const daemon = await startWithPage();
  const silent = await startSilentServer();
  // „Langsam“ comes last and is therefore opened at the start. The switch to „Schnell“ then
  // happens while that first attempt is still waiting.
  storeServers(computer, ['Schnell', daemon.url, 'token-b'], ['Langsam', silent, 'token-a']);
  const app = await computer.openApp();
  const page = await app.page();
  // Seeing the start page proves that the slow attempt is still pending when the menu is clicked.
  await page.getByText('norvd startet…').waitFor();
  app.clickMenu('Schnell  · Server');
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  // Wait longer than the time limit for the silent server's answer.
  await page.waitForTimeout(9000);
  // By now the abandoned attempt has run out of time. It must neither have taken the window away
  // from „Schnell“ nor have opened a dialog.
  expect(page.url()).toContain(daemon.url);
  expect(app.dialogs).toEqual([]);

  // The same silent server is now chosen with no later choice after it, and the dialog does
  // appear. Without this half, the empty dialog list above could also mean that errors are not
  // reported at all.
  app.clickMenu('Langsam  · Server');
  await expect.poll(() => app.dialogs.length).toBe(1);
  expect(app.dialogs[0]).toMatchObject({
    message: 'Keine Verbindung zu „Langsam“',
    detail: `${silent} ist gerade nicht erreichbar.`,
  });
  app.dialogs[0]?.answer('Verbindung wechseln');
  await page.getByRole('heading', { name: 'Wo läuft Norvd?' }).waitFor();
});

test('a server that redirects the window to another site is reported as a failed connection', async () => {
  const computer = await newComputer();
  const server = createHttpServer(({ url }, response) => {
    // The version request gets a matching answer, so the failure can come only from the redirect
    // that other paths get.
    if (url === '/api/version') response.end(JSON.stringify({ version: VERSION, api: API_VERSION }));
    else response.writeHead(302, { location: 'https://login.example/' }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  // `close` alone only stops new connections, so the ones still open are ended as well.
  onTestFinished(() => void server.close().closeAllConnections());
  storeServers(computer, ['Firma', `http://127.0.0.1:${(server.address() as AddressInfo).port}`, 'token']);
  const app = await computer.openApp();
  await expect.poll(() => app.dialogs.length).toBe(1);
  expect(app.dialogs[0]?.message).toBe('Keine Verbindung zu „Firma“');
});

test('removing a connection deletes its token from the file and from the browser', async () => {
  const computer = await newComputer();
  const daemon = await startWithPage();
  storeServers(computer, ['Firma', daemon.url, 'geheimes-token']);
  const app = await computer.openApp();
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  // A function, because the cookies have to be read afresh before and after the removal.
  const tokens = async () => (await app.context.cookies()).filter(({ name }) => name === 'norv_device');
  // An `expires` of -1 is how Playwright reports a session cookie, so the browser itself does not
  // keep the token beyond the session.
  expect(await tokens()).toMatchObject([{ value: 'geheimes-token', httpOnly: true, expires: -1 }]);

  app.clickMenu('Diese Verbindung entfernen…');
  await expect.poll(() => app.dialogs.length).toBe(1);
  app.dialogs[0]?.answer('Entfernen');
  // The welcome page appears once no connection is left. Waiting for it keeps the checks below
  // from running before the removal is done.
  await page.getByRole('heading', { name: 'Willkommen bei Norvd' }).waitFor();
  expect(await tokens()).toEqual([]);
  expect(JSON.parse(readFileSync(file(computer), 'utf8')).profiles).toEqual([]);
});

test('a connection whose secrets cannot be decrypted is reported as a failed connection', async () => {
  const computer = await newComputer();
  const store = storeServers(computer, ['Firma', 'http://127.0.0.1:4', 'token']);
  const [profile] = store.list();
  // `decrypt` is replaced after the connection was stored and before the app opens, so sealing
  // still works and only the app's reading fails. The dialog's detail must then be the thrown
  // text, not a message about the unreachable address.
  const decrypt = vi.spyOn(KEY_STORE, 'decrypt').mockImplementation(() => {
    throw new Error('Der Schlüsselbund ist gesperrt.');
  });
  // `KEY_STORE` is shared with the other tests, which would fail to decrypt if the mock stayed.
  onTestFinished(() => decrypt.mockRestore());
  const app = await computer.openApp();
  await expect.poll(() => app.dialogs.length).toBe(1);
  expect(app.dialogs[0]).toMatchObject({
    message: `Keine Verbindung zu „${profile?.name}“`,
    detail: 'Der Schlüsselbund ist gesperrt.',
  });
  app.dialogs[0]?.answer('Beenden');
  await expect.poll(() => app.hasQuit).toBe(true);
});

test('a failed download can be tried again, and the update is installed on request', async () => {
  const computer = await newComputer();
  const daemon = await startWithPage();
  // `NORV_PORT` points the packaged app at the daemon that already runs.
  const app = await computer.openApp({
    packaged: true,
    env: { ...process.env, NORV_PORT: new URL(daemon.url).port },
  });
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  const { updater } = app;
  expect(updater).toMatchObject({ channel: 'latest', checks: 1 });
  // The events play a download that breaks off at about 40 percent. „Erneut“ must start a second
  // check, raising `checks` from 1 to 2, before the finished download is announced.
  updater.emit({ type: 'available', version: '0.40.0' });
  updater.emit({ type: 'progress', percent: 40.3 });
  updater.emit({ type: 'error', error: new Error('Verbindung getrennt') });
  await page.getByRole('button', { name: /Erneut/ }).click();
  await expect.poll(() => updater.checks).toBe(2);
  updater.emit({ type: 'downloaded', version: '0.40.0' });
  await page.getByRole('button', { name: 'Jetzt aktualisieren' }).click();
  await expect.poll(() => updater.hasInstalled).toBe(true);
});

test('files of an early version open their server without a new pairing, with the shortcut as it was', async () => {
  const computer = await newComputer();
  const { url } = await startWithPage({ env: { NORV_MODE: 'server', NORV_SETUP_CODE: SETUP_CODE } });
  const none = { secret: null, directUrl: null, relay: null, pub: null };
  const invitation = { ...none, host: new URL(url).host, code: SETUP_CODE };
  // The pairing is a real one, so that the old files hold a token and a device id that the server
  // accepts.
  const { token, deviceId } = await pair(invitation, { name: 'Mac', platform: 'mac' }, () => {});
  // The earlier format has German field names and stores the token as `klar:` plus Base64: a token
  // `abc` would become `klar:YWJj`.
  const profile = {
    ...{ id: 'p_1', name: 'Firma', art: 'server', adresse: url, weg: 'direkt', geraetId: deviceId },
    tokenGeheim: `klar:${Buffer.from(token ?? '').toString('base64')}`,
  };
  const folder = join(computer.home, 'apps/Norv Dev');
  mkdirSync(folder, { recursive: true });
  // `aktiv` has to equal the profile's `id`, here `p_1`, for the app to open this server at the
  // start.
  writeFileSync(join(folder, 'verbindungen.json'), JSON.stringify({ aktiv: 'p_1', profile: [profile] }));
  writeFileSync(join(folder, 'zuruf.json'), JSON.stringify({ shortcut: 'Control+Alt+K' }));
  const app = await computer.openApp();
  await (await app.page()).getByText('Hallo, ich bin dein CEO.').waitFor();
  // The list must hold exactly the old shortcut, so a default one registered beside it would fail
  // the test.
  expect([...app.shortcuts.keys()]).toEqual(['Control+Alt+K']);
});
