/*
 * Drives the desktop app through its start page to a first chat, once with a daemon on the same
 * machine and once with a hidden server. Each test makes its own computer and opens the app on it;
 * the second test quits the app and opens it again on the same computer, so the choice from the
 * first start decides what the next one shows. The hidden server is reached through a small HTTP
 * front that tells the daemon's key and passes upgraded connections on to the fake relay.
 */
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { FakeRelay } from '../fakes/services/relay.ts';
import { newComputer } from './computer.ts';
import { SETUP_CODE, startHiddenServer } from './hidden-server.ts';
import { stopBrowser } from './platform.ts';

afterAll(stopBrowser);

async function say(page: Page, text: string): Promise<void> {
  await page.locator('textarea').fill(text);
  await page.locator('textarea').press('Enter');
  await page.getByText(`Verstanden: „${text}“`).waitFor();
}

/** Starts the public side of a hidden server. It offers only the relay, at the path at which devices look for it. */
async function startFront(relay: FakeRelay): Promise<string> {
  const { port, hostname } = new URL(relay.url);
  const server = createServer((incoming, response) => {
    if (incoming.url !== '/relay') return void response.writeHead(404).end();
    response.writeHead(200, { 'content-type': 'application/nostr+json' });
    // The key is asked for at each request, not once when the front starts.
    response.end(JSON.stringify({ pubkey: relay.daemonKey() }));
  });
  server.on('upgrade', ({ headers }, socket) => {
    // The client's headers go on unchanged, because the relay derives its `Sec-WebSocket-Accept`
    // from the client's key, and the client checks that value when it comes back.
    const upstream = request({ port, hostname, headers }).end();
    upstream.on('upgrade', (answer, relaySocket, head) => {
      const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${value}\r\n`);
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`);
      // `head` holds bytes that were read together with the relay's headers. The pipe below would
      // not deliver them, so they have to be written first.
      socket.write(head);
      socket.pipe(relaySocket).pipe(socket);
      // An `error` event without a listener would be thrown and fail the run, for instance when
      // one side resets its connection.
      for (const one of [socket, relaySocket]) one.on('error', () => {});
    });
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  // Without a scheme, because the test types it in this form and expects the same text in the
  // app's message and menu.
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a newcomer starts Norvd on this machine by keyboard, and an agent answers', async () => {
  const computer = await newComputer();
  const app = await computer.openApp({ name: 'darwin' });
  const page = await app.page();
  await page.getByRole('heading', { name: 'Willkommen bei Norvd' }).waitFor();
  await page.keyboard.press('Enter');
  // The choice that is selected at first leads to a server, as the next test shows by going on at
  // once. One step down is this machine.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Norvd hier starten' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Norvd startet beim Öffnen auf diesem Mac').waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  expect(page.url()).toContain(computer.url);
  await say(page, 'Guten Morgen');
});

test('a code leads to a hidden server; the next start opens it, and the menu switches to this machine', async () => {
  const computer = await newComputer();
  const { relay } = await startHiddenServer();
  const address = await startFront(relay);
  const app = await computer.openApp({ name: 'darwin' });
  const page = await app.page();
  await page.getByRole('button', { name: 'Los geht’s' }).click();
  await page.getByRole('button', { name: 'Weiter' }).click();
  await page.keyboard.type(address);
  await page.keyboard.press('Enter');
  // The address alone is not enough: the page stays and asks for the code.
  await page.getByText('Code fehlt.', { exact: true }).waitFor();
  await page.getByLabel('Einladungscode oder Link').fill(SETUP_CODE);
  await page.keyboard.press('Enter');
  await page.getByText(`Verbunden mit ${address}.`).waitFor();
  await page.getByRole('button', { name: 'Norvd öffnen' }).click();
  await page.getByText('Hallo, ich bin dein CEO.').waitFor();
  await say(page, 'Hallo Server');
  await app.quit();

  const next = await computer.openApp({ name: 'darwin' });
  const again = await next.page();
  // The text appears in the message and again in the agent's answer. Without `first()`, the
  // locator would match more than one element and throw.
  await again.getByText('Hallo Server').first().waitFor();
  next.clickMenu('Verbindung wechseln…');
  await again.getByRole('radio', { name: /Hier auf diesem Mac/ }).click();
  await again.getByRole('button', { name: 'Weiter' }).click();
  await again.getByRole('button', { name: 'Norvd hier starten' }).click();
  await again.getByRole('button', { name: 'Norvd öffnen' }).click();
  await again.getByText('Hallo, ich bin dein CEO.').waitFor();
  expect(again.url()).toContain(computer.url);
  // Now that both connections are set up, the menu leads straight to either of them, without the
  // start page.
  next.clickMenu(`${address}  · verborgen`);
  await again.getByText('Hallo Server').first().waitFor();
  next.clickMenu('Dieser Mac');
  await again.getByText('Hallo, ich bin dein CEO.').waitFor();
  expect(next.dialogs).toEqual([]);
});
