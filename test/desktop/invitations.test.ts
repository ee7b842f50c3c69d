/**
 * Invitations that arrive by themselves: links that the system opens, and messages that a phone sends over a relay.
 */
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Keyring, KIND } from '@norv/nostr/envelope';
import { newSecretKey } from '@norv/nostr/keys';
import { RelayLink } from '@norv/nostr/link';
import { encrypt } from '@norv/nostr/nip44';
import { KIND_RENDEZVOUS } from '@norv/nostr/rendezvous';
import type { PairingRequest } from '@norv/shared/records/devices';
import type { PairingCode } from '@norv/shared/records/pairing';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { Profile, sealedBy } from '../../desktop/src/connection/profiles.ts';
import { startWithPage } from '../browser/support/page.ts';
import { startDaemon } from '../daemon/start.ts';
import { startRelay } from '../fakes/services/relay.ts';
import { newComputer } from './computer.ts';
import { pairOverRelay, startHiddenServer } from './hidden-server.ts';
import { KEY_STORE, type PlayedApp, stopBrowser } from './platform.ts';

afterAll(stopBrowser);

/** Starts a server that records requests and answers all of them with an error. */
async function startStranger() {
  const requests: string[] = [];
  const server = createServer(({ url = '' }, response) => {
    // The request is noted before the answer, so even a contact that fails leaves a trace. An
    // empty list therefore means that nobody reached this server.
    requests.push(url);
    response.writeHead(500).end();
  });
  // Port 0 lets the system choose a free port. It is known only once listening has begun, so the
  // address must not be read earlier.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return { requests, host: `127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/**
 * Waits for the dialog with this number, counted from 1 over all dialogs since the app started,
 * answered ones included. The count must match exactly: for number 2 it waits for a length of 2
 * and returns index 1. If a third one has already appeared by then, the wait fails, which also
 * reveals a question asked twice.
 */
async function nextDialog(app: PlayedApp, number: number) {
  await expect.poll(() => app.dialogs.length).toBe(number);
  const dialog = app.dialogs[number - 1];
  if (!dialog) throw new Error('No dialog');
  return dialog;
}

test('an invitation link that the system opens asks once for confirmation, and a refusal changes nothing', async () => {
  const computer = await newComputer();
  const stranger = await startStranger();
  const daemon = await startDaemon();
  // The short form of an invitation: the code and the host stand in the fragment, separated by an
  // at sign.
  const link = `norv://pair#K7Q0-ZM4A-9XSB@${stranger.host}`;
  // The link is not the first argument, so the app has to find it among the others.
  const app = await computer.openApp({ startArguments: ['--flag', link] });
  const file = join(computer.home, 'apps/Norv Dev/connections.json');
  const first = await nextDialog(app, 1);
  // Default and cancel share one index, so a hasty Enter chooses the same as dismissing the
  // question.
  expect(first).toMatchObject({
    message: `Mit ${stranger.host} verbinden?`,
    defaultButton: 1,
    cancelButton: 1,
  });
  first.answer('Abbrechen');
  await expect.poll(() => app.windows.length).toBe(1);
  const page = await app.page();
  await page.getByRole('heading', { name: 'Willkommen bei Norvd' }).waitFor();

  const query = new URLSearchParams({
    // An address without its slashes still leads to the daemon and not to the relay's host.
    directUrl: daemon.url.replace('//', ''),
    secret: 's',
    relay: `ws://${stranger.host}`,
    pub: 'a'.repeat(64),
  });
  app.emit('link', `norv://pair?${query}`);
  // A second start hands over the link that was refused above. It must not lead to another
  // question, so the count stays at 2 for both events together.
  app.emit('second start', [link]);
  const second = await nextDialog(app, 2);
  expect(second.message).toBe(`Mit einem Server über ${stranger.host} verbinden?`);
  expect(second.detail).toContain(
    `Der Link nennt ihn „${new URL(daemon.url).host}“. Das hat Norvd nicht geprüft.`,
  );
  second.answer('Abbrechen');
  // A dialog that must not come cannot be polled for. The pause gives it time to appear before the
  // count is checked.
  await page.waitForTimeout(500);
  expect(app.dialogs).toHaveLength(2);
  // This value is no address with a host, so the detail starts with a different sentence and names
  // no server.
  query.set('directUrl', 'firma');
  app.emit('link', `norv://pair?${query}`);
  const third = await nextDialog(app, 3);
  expect(third.detail).toMatch(/^Ein Link lädt/);
  third.answer('Abbrechen');
  // Checked after three refusals: up to here no question may have caused a request to the stranger
  // or a stored connection.
  expect(stranger.requests).toEqual([]);
  expect(existsSync(file)).toBe(false);

  // The counterpart to the refusals: a fresh code from the real daemon, accepted this time, must
  // end in a stored connection.
  const { body } = await daemon.api<PairingCode>('POST', '/api/devices/pairing-code', {});
  app.emit('link', `norv://pair#${body.code}@${new URL(daemon.url).host}`);
  (await nextDialog(app, 4)).answer('Verbinden');
  await page.getByRole('heading', { name: 'Fertig' }).waitFor();
  // The file appears some time after the heading. Testing for it first keeps the read from
  // throwing while it is still absent.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toContain(daemon.url);
});

test('a link that names the own server beside a stranger’s relay leaves the own connection as it is', async () => {
  const computer = await newComputer();
  const own = await startWithPage();
  const stranger = await startHiddenServer();
  const file = join(computer.home, 'apps/Norv Dev/connections.json');
  // The connection is stored before the app starts, so the app opens on this server and skips the
  // welcome pages.
  new Profile(file, sealedBy(KEY_STORE)).create({
    ...{ name: 'Firma', address: own.url, kind: 'server', route: 'direct', relay: null, norvdPub: null },
    ...{ deviceId: 'dev_1', token: 'token', sk: null, pairedAt: '2026-12-01T08:00:00.000Z' },
  });
  const app = await computer.openApp();
  const page = await app.page();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  // The direct address has the host of the own server but an extra path, so it equals the stored
  // address only in its host. Relay and key belong to the stranger. Accepting such a link must not
  // redirect the stored connection to the stranger's key.
  const query = new URLSearchParams({
    directUrl: `${own.url}/x`,
    secret: 's',
    relay: stranger.relay.url,
    pub: stranger.relay.daemonKey(),
  });
  app.emit('link', `norv://pair?${query}`);
  const question = await nextDialog(app, 1);
  expect(question.message).toBe(`Mit einem Server über ${new URL(stranger.relay.url).host} verbinden?`);
  question.answer('Verbinden');
  const { host } = new URL(own.url);
  await page.getByText(`Für ${host} gibt es schon eine Verbindung, und dieser Server hat einen`).waitFor();
  // An array is matched with its length, so this also proves that no second connection was added.
  expect(JSON.parse(readFileSync(file, 'utf8')).profiles).toMatchObject([
    { name: 'Firma', address: own.url },
  ]);
  // The link is turned down before a pairing message goes out, so the secret never reaches the
  // stranger's relay.
  expect(stranger.relay.events.filter(({ kind }) => kind === KIND.pair)).toEqual([]);
});

/** Sends a message to the key of an add-device link, as the phone's app does. */
async function sendFromPhone(relay: string, pub: string, message: object): Promise<void> {
  // Each message comes from a new key. The receiver needs no earlier contact: the signed event
  // carries the sender's public key, from which it derives the same conversation key.
  const phone = new Keyring(newSecretKey());
  const link = new RelayLink(relay);
  await link.open();
  await link.publish(
    phone.sign({
      kind: KIND_RENDEZVOUS,
      created_at: Math.floor(Date.now() / 1000),
      tags: [['p', pub]],
      content: encrypt(JSON.stringify(message), phone.conversationKey(pub)),
    }),
  );
  // Closing has to wait for the publishing above, or the message could be lost with the socket.
  link.close();
}

test('a phone adds the desktop to a hidden server, and another device waits until it is let in', async () => {
  const computer = await newComputer();
  const { relay, daemon } = await startHiddenServer();
  // A relay of its own for the meeting of phone and desktop, apart from the relay of the hidden
  // server.
  const meeting = await startRelay();
  onTestFinished(() => meeting.stop());
  // The blanks and the trailing comma belong to the test: the link below must carry the bare
  // address and no empty entry.
  process.env.NORV_RENDEZVOUS_RELAYS = ` ${meeting.url} ,`;
  // This first device stands for the one that manages the server. Its token authorizes the calls
  // made through `ask`.
  const { token } = await pairOverRelay(relay);
  const ask = async <T>(method: string, path: string, body?: object) =>
    (await daemon.api<T>(method, `/api/devices/${path}`, body, { authorization: `Bearer ${token}` })).body;

  const app = await computer.openApp({ name: 'darwin' });
  const page = await app.page();
  await page.getByRole('button', { name: 'Los geht’s' }).click();
  await page.getByRole('button', { name: 'Weiter' }).click();
  const { link } = await page.evaluate(() => (window as unknown as StartWindow).norvStart.phone());
  const query = new URL(link).searchParams;
  expect(query.get('t')).toBe(meeting.url);
  const pub = query.get('pub') ?? '';
  // The invitation is made out for the desktop's key, so the desktop gets in without an approval.
  // The plain code further down shows the other case.
  const invitation = await ask<PairingCode>('POST', 'invitation-for', { pubkey: pub, name: 'Mac' });
  // This message carries no invitation. The app has to pass over it without a dialog and keep
  // listening, so that the next message leads to question 1.
  await sendFromPhone(meeting.url, pub, { link: 'norv://add-device?pub=a' });
  await sendFromPhone(meeting.url, pub, { link: invitation.link, server: 'Firma' });
  const question = await nextDialog(app, 1);
  expect(question.message).toBe(`Mit ${new URL(relay.url).host} verbinden?`);
  question.answer('Verbinden');
  await page.getByRole('heading', { name: 'Fertig' }).waitFor();
  await page.getByRole('button', { name: 'Norvd öffnen' }).click();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  // Once the desktop is connected, it must not keep listening at the meeting relay.
  expect(meeting.sockets()).toBe(0);

  const { code } = await ask<PairingCode>('POST', 'pairing-code', {});
  const hints: string[] = [];
  // Not awaited here, because the pairing settles only after the approval below. Awaiting it at
  // once would block the test. The first hint shows that the request has reached the server and
  // can be listed.
  const paired = pairOverRelay(relay, code, (text) => hints.push(text));
  await expect.poll(() => hints.length).toBeGreaterThan(0);
  const [request] = await ask<PairingRequest[]>('GET', 'requests');
  await ask('POST', `requests/${request?.id}`, { approve: true });
  expect(await paired).toMatchObject({ route: 'nostr', serverVersion: null });
  expect(hints[0]).toMatch(/bestätig/i);
});

/**
 * Only the part of the start page's window object that the test calls.
 */
interface StartWindow {
  norvStart: { phone(): Promise<{ link: string }> };
}
