import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { LargeJson } from './large-json.ts';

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
  const server = createServer(async (_request, response) => {
    setImmediate(() => {
      othersRan = true;
    });
    (await LargeJson.from(data)).send(response);
    othersRanBeforeEnd = othersRan;
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const response = await fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  expect(await response.text()).toBe(JSON.stringify(data));
  expect(othersRanBeforeEnd).toBe(pauses);
});
