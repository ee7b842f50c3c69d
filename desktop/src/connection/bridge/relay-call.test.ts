import type { IncomingMessage, ServerResponse } from 'node:http';
import { expect, test, vi } from 'vitest';
import { passOverRelay } from './relay-call.ts';

test('a file that is too large for the relay is refused, so that the page does not repeat it for ever', async () => {
  const send = async (bytes: number, hasOtherWay = false) => {
    const relay = { request: vi.fn(async () => ({ id: 'a', status: 200, body: {} })) };
    const response = { writeHead: vi.fn(() => response), end: vi.fn() };
    const request = { method: 'POST', headers: { 'content-type': 'image/png' } };
    await passOverRelay(
      relay,
      request as unknown as IncomingMessage,
      response as unknown as ServerResponse,
      '/api/chats/c/attachments',
      Buffer.alloc(bytes),
      { hasOtherWay },
    );
    return [relay.request.mock.calls.length, response.writeHead.mock.lastCall?.[0 as never]];
  };
  expect(await send(12 * 1024 * 1024)).toEqual([1, 200]);
  expect(await send(14_000_000)).toEqual([0, 413]);
  // The server has an address for files, which does not answer now.
  expect(await send(14_000_000, true)).toEqual([0, 504]);
});
