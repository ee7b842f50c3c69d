/*
 * Runs the browser client against real local servers that misbehave: they redirect, send too much,
 * never finish, switch protocols or close the socket. `serve` starts one server per test and
 * returns an endpoint for it. `cdpGet` is expected to reject with a matching reason, whereas
 * `cdpCall` turns failures into null.
 */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { cdpCall, cdpGet, cdpSocketUrl } from './cdp-client.ts';

async function serve(listener?: RequestListener) {
  const server = createServer(listener);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    // Some cases leave their answer unfinished, and `close` alone would wait for those
    // connections.
    server.closeAllConnections();
    server.close();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { server, endpoint: { url, headers: { 'X-Norv-Cdp': 'secret' } } };
}

// Only the unending answer gets a short limit of 200 ms, so the other cases must fail for their
// own reason. The huge one sends 3,000,000 bytes against a limit of 2,097,152.
test.each<[string, RequestListener, number, string]>([
  ['a redirect', (_, response) => response.writeHead(302, { location: '/other' }).end(), 30_000, 'HTTP 302'],
  ['a huge answer', (_, response) => response.write(' '.repeat(3_000_000)), 30_000, 'zu groß'],
  ['an answer that never ends', (_, response) => response.write('['), 200, 'abort'],
  [
    'a switch of protocols',
    ({ socket }) => socket.write('HTTP/1.1 101 OK\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n'),
    30_000,
    'HTTP 101',
  ],
])('cdpGet rejects %s', async (_name, listener, timeoutMs, reason) => {
  const { endpoint } = await serve(listener);
  await expect(cdpGet(endpoint, '/json/list', timeoutMs)).rejects.toThrow(reason);
});

test.each([
  ['ws://example.org:9222/devtools/page/A?x=1', 'ws://127.0.0.1:5/devtools/page/A'],
  ['ws://localhost//example.org/a', 'ws://127.0.0.1:5//example.org/a'],
  ['x:@example.org/a', null],
  ['/devtools/page/A', null],
  [{ toString: 1 }, null],
])('only the path of the reported socket address %j is used', (reported, expected) => {
  expect(cdpSocketUrl({ url: 'http://127.0.0.1:5', headers: {} }, reported)).toBe(expected);
});

test.each<[string, (socket: WebSocket) => void, number, unknown]>([
  [
    'the answer among other messages',
    (socket) => {
      // Broken JSON, a bare null and an answer with another id must all be skipped before the one
      // with id 1 counts.
      for (const text of ['{', 'null', '{"id":2,"result":2}', '{"id":1,"result":{"a":1}}']) socket.send(text);
    },
    30_000,
    { a: 1 },
  ],
  ['null for silence', () => {}, 200, null],
  ['null for a closed socket', (socket) => socket.close(), 120_000, null],
  [
    'null for a huge answer',
    (socket) => socket.send(`{"id":1,"result":"${'a'.repeat(2 ** 24)}"}`),
    30_000,
    null,
  ],
])('cdpCall returns %s', async (_name, answer, timeoutMs, expected) => {
  const { server, endpoint } = await serve();
  new WebSocketServer({ server }).on('connection', (socket) => {
    socket.on('message', () => answer(socket)).on('error', () => {});
  });
  const socketUrl = cdpSocketUrl(endpoint, 'ws://localhost/page')!;
  expect(await cdpCall(socketUrl, endpoint.headers, { method: 'A.b', params: {} }, timeoutMs)).toEqual(
    expected,
  );
});
