/*
 * Drives an `Outbox` with real `ws` sockets whose network side is a stream in memory. `client`
 * builds such a pair and records each physical write as one string, so a test sees which frames
 * went out together. A client that does not read never confirms a write, so later frames pile up
 * in its stream, where the outbox measures them.
 */
import type { IncomingMessage } from 'node:http';
import { Duplex } from 'node:stream';
import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { Outbox } from './outbox.ts';

const MB = 1024 * 1024;

const HANDSHAKE = {
  method: 'GET',
  headers: {
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': `${'A'.repeat(22)}==`,
  },
} as IncomingMessage;

/** Creates a real WebSocket on a simulated connection, because the buffers of a real one would blur every limit. */
function client({ reads }: { reads: boolean }) {
  const writes: string[] = [];
  const connection = new Duplex({
    read() {},
    writev(pieces, done) {
      // `ws` passes a frame's header as a buffer and, thanks to `decodeStrings: false`, its text
      // as a string. Dropping the buffers leaves the text.
      writes.push(pieces.map(({ chunk }) => (typeof chunk === 'string' ? chunk : '')).join(''));
      if (reads) done();
    },
    decodeStrings: false,
  });
  const sockets: WebSocket[] = [];
  new WebSocketServer({ noServer: true }).handleUpgrade(HANDSHAKE, connection, Buffer.alloc(0), (socket) =>
    sockets.push(socket),
  );
  const line = { socket: sockets[0]!, connection };
  // Forgets the answer to the handshake, which was the first write.
  writes.length = 0;
  return { line, writes, isOpen: () => line.socket.readyState === WebSocket.OPEN };
}

test('frames that are sent together are written at once and in order', async () => {
  const outbox = new Outbox();
  const { line, writes } = client({ reads: true });
  for (const frame of 'abc') outbox.send(line, frame);
  outbox.flushDue();
  expect(writes).toEqual(['abc']);

  for (const frame of 'def') {
    outbox.send(line, frame);
    // Lets only microtasks run, so the event loop stays in the same pass and the three frames
    // share one write.
    await Promise.resolve();
  }
  await nextRound();
  expect(writes).toEqual(['abc', 'def']);
});

test('frames of `overview` wait briefly for other frames', async () => {
  const outbox = new Outbox();
  const [quiet, talking] = [client({ reads: true }), client({ reads: true })];
  for (const { line } of [quiet, talking]) outbox.overview(line, 'a');
  outbox.send(talking.line, 'b');
  await nextRound();
  expect([quiet.writes, talking.writes]).toEqual([[], ['ab']]);
  outbox.overview(quiet.line, 'c');
  await vi.waitFor(() => expect(quiet.writes).toEqual(['ac']));
});

test('unread frames count with the memory that they need, and only for the client that does not read', async () => {
  const outbox = new Outbox();
  const [stalled, reading] = [client({ reads: false }), client({ reads: true })];
  let words = 0;
  for (; stalled.isOpen() && words < 100_000; words++) {
    for (const { line } of [stalled, reading]) outbox.send(line, 'Wort');
    outbox.flush();
  }
  expect(words).toBeGreaterThan(20_000);
  // A word takes 2 bytes of header, 4 of text and 300 of overhead: 8 MB / 306 is about 27,400
  // words.
  expect(words).toBeLessThan(30_000);
  expect([reading.isOpen(), reading.writes.length]).toEqual([true, words]);
});

test('if all clients together exceed the limit, those with the most unread bytes are disconnected', () => {
  const outbox = new Outbox();
  // Nobody exceeds the 8 MB for one client. The 13th send passes 64 MB of waiting text and flushes
  // by itself: 67 MB, less 7, is 60. The last flush finds 68 MB and disconnects the other 7, which
  // leaves 61.
  const sizes = [...Array.from({ length: 12 }, () => 5), 7, 7, 1];
  const clients = sizes.map((size) => {
    const one = client({ reads: false });
    outbox.send(one.line, 'x'.repeat(size * MB));
    return one;
  });
  outbox.flush();
  expect(sizes.filter((_, i) => !clients[i]?.isOpen())).toEqual([7, 7]);
});

test('a client is not disconnected before it could read a long replay', () => {
  const outbox = new Outbox();
  const { line, isOpen } = client({ reads: false });
  for (let i = 0; i < 12; i++) outbox.send(line, 'x'.repeat(MB));
  outbox.flush();
  expect(isOpen()).toBe(true);
  // The limit for one client is checked only at its first frame after a flush, which is why the 12
  // MB above could pass.
  outbox.send(line, 'x');
  expect(isOpen()).toBe(false);
});
