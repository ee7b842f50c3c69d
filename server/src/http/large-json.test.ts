/*
 * Checks that `LargeJson` sends the same text as `JSON.stringify`, pauses only for long data and
 * compresses only where that helps. Each test passes its answer to `serve`, which starts a real
 * HTTP server, and reads the result with `fetch`.
 */
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { LargeJson } from './large-json.ts';

/**
 * Each entry takes about 970 bytes, as most of the symbols need several. So 50 entries stay below
 * a slice of 150,000 bytes, 501 need several slices, and 5 stay below the 10,000 from which
 * answers are compressed.
 */
const entries = (length: number) => Array.from({ length }, (_, i) => ({ i, text: 'Grüße „🙂“ '.repeat(50) }));

test.each([
  ['nothing', {}, false],
  [
    'members of every kind',
    { gone: undefined, 'a"b': null, none: [], full: entries(50), in: { a: [1] } },
    false,
  ],
  ['a long list', entries(501), true],
  ['long lists', { first: entries(501), second: entries(100) }, true],
])('%s: the same text as at once', async (_, data, pauses) => {
  let othersRan = false;
  let othersRanBeforeEnd = false;
  const url = await serve(async (response) => {
    // This callback waits in the event loop, so it can run before the end only if the
    // serialisation pauses.
    setImmediate(() => {
      othersRan = true;
    });
    await (await LargeJson.from(data)).send(response);
    othersRanBeforeEnd = othersRan;
  });
  expect(await (await fetch(url)).text()).toBe(JSON.stringify(data));
  expect(othersRanBeforeEnd).toBe(pauses);
});

const OUTSIDE = { 'x-forwarded-for': '203.0.113.7' };

test.each([
  ['another device', 501, OUTSIDE, 'gzip'],
  ['another device that refuses it', 501, { ...OUTSIDE, 'accept-encoding': 'br, gzip;q=0' }, null],
  ['another device, with a short answer', 5, OUTSIDE, null],
  ['this machine', 501, {}, null],
])('%s gets a large answer compressed if that helps', async (_, length, headers, encoding) => {
  const data = entries(length);
  const url = await serve(async (response) => (await LargeJson.from(data)).send(response));
  const response = await fetch(url, { headers });
  expect(response.headers.get('content-encoding')).toBe(encoding);
  expect(await response.text()).toBe(JSON.stringify(data));
});

async function serve(answer: (response: ServerResponse) => Promise<void>): Promise<string> {
  const server = createServer((_request, response) => void answer(response)).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // The port is chosen by the system and known only once the server listens.
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
