import { once } from 'node:events';
import { connect } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('a client that is refused during its upload still receives the reason', async () => {
  const daemon = await startDaemon();
  const body = 'x'.repeat(10_000_000);
  for (let i = 0; i < 10; i++) {
    const answer = await daemon.api('POST', '/hook/art_1/falsch', body);
    expect(answer).toMatchObject({ status: 404, body: { error: 'Unbekannter Webhook' } });
    expect(answer.headers.get('connection')).toBe('close');
  }
});

test('a client that keeps sending after a refusal and resets the connection does not stop the daemon', async () => {
  const daemon = await startDaemon();
  const refused = 'POST /hook/art_1/falsch HTTP/1.1\r\nHost: x\r\nContent-Length: 2\r\n\r\n{}';
  for (let i = 0; i < 20; i++) {
    const connection = connect(Number(new URL(daemon.url).port), '127.0.0.1');
    connection.write(refused.repeat(5), () => connection.resetAndDestroy());
    await once(connection, 'close');
    expect((await daemon.api('GET', '/api/health')).status).toBe(200);
  }
});

test('a WebSocket upgrade that is pipelined behind an open request is refused', async () => {
  const daemon = await startDaemon();
  const connection = connect(Number(new URL(daemon.url).port), '127.0.0.1');
  const handshake = `Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ${'A'.repeat(22)}==`;
  const get = (path: string, more: string) => `GET ${path} HTTP/1.1\r\nHost: localhost\r\n${more}\r\n\r\n`;
  // The first request is still open when the second one arrives, because its handler is asynchronous.
  connection.end(get('/api/health', 'Accept: */*') + get('/ws', handshake));
  expect(await text(connection)).not.toContain('101 Switching');
});
