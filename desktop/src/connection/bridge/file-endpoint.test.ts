/*
 * Checks that an agent's screen opens although this computer's clock is wrong. The page's socket
 * reaches `joinScreen` through a local bridge, and the first signature carries the wrong time. The
 * server refuses it with 401 and its own `Date`, from which the endpoint corrects its time and
 * signs again. The page's socket stays open meanwhile, so the message of the second connection
 * reaches it.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { newSecretKey } from '@norv/nostr/keys';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { FileEndpoint } from './file-endpoint.ts';

const MINUTE = 60_000;

/** Starts a server whose clock is ahead, and which refuses signatures that are more than a minute from its time. */
async function startServer(aheadMs: number) {
  const now = () => Date.now() + aheadMs;
  const isSigned = ({ headers }: IncomingMessage) => {
    const event = JSON.parse(Buffer.from(headers.authorization?.slice(6) ?? '', 'base64').toString());
    // `created_at` is in seconds. With clocks 10 minutes apart, the difference is about 600,000
    // ms, so the first signature is refused.
    return Math.abs(event.created_at * 1000 - now()) < MINUTE;
  };
  // This format has whole seconds, so a time read from it lags by less than one second, well
  // within the minute.
  const date = () => new Date(now()).toUTCString();
  const server = createServer();
  const screens = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    if (isSigned(request)) screens.handleUpgrade(request, socket, head, (screen) => screen.send('Bild'));
    else socket.end(`HTTP/1.1 401 Unauthorized\r\nDate: ${date()}\r\nContent-Length: 0\r\n\r\n`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each([-10, 10])('an agent’s screen opens with a clock that is %i minutes off', async (minutes) => {
  const endpoint = new FileEndpoint(await startServer(minutes * MINUTE), newSecretKey());
  const bridge = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  onTestFinished(() => void bridge.close());
  await once(bridge, 'listening');
  bridge.on('connection', (page) => endpoint.joinScreen(page, '/computer/ada/websockify'));
  const page = new WebSocket(`ws://127.0.0.1:${(bridge.address() as AddressInfo).port}`);
  onTestFinished(() => page.terminate());
  // Listen before waiting, because the server sends its message only once, as soon as the screen
  // connects.
  const message = new Promise((resolve) => page.once('message', (data) => resolve(String(data))));
  expect(await message).toBe('Bild');
});
