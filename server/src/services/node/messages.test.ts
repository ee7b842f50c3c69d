/*
 * Checks the two layers that a message passes: the codec, which turns bytes into a frame, and the
 * readers, which turn a frame's fields into a typed message or null. The tests of the codec use
 * whole buffers, while those of the readers pass `{ t, fields }` objects and so skip the decoding.
 * The tests share no state and can run in any order.
 */
import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { answeredRequest, decodeFrame, encodeFrame, SHORT_FRAME } from './frames.ts';
import { readHello, readHubMessage, readNodeMessage } from './messages.ts';

test('encodes and decodes binary data of any length, and reads frames with other JSON formatting', () => {
  // The lengths 1, 2 and 3 give two, one and no padding characters. 786,432 bytes become exactly
  // 1,048,576 characters of base64, and one byte less needs padding again.
  for (const length of [0, 1, 2, 3, 786_431, 786_432, 2_000_001]) {
    const bytes = randomBytes(length);
    // The id holds a quote and a brace, which could be taken for the end of the text or the frame,
    // and an "ä", which makes positions in bytes differ from positions in characters.
    const frame = encodeFrame({ t: 'in', id: 'ä"}' } as { t: string }, bytes);
    expect(JSON.parse(frame.toString()).b64).toBe(bytes.toString('base64'));
    const read = decodeFrame(frame);
    expect(read).toMatchObject({ t: 'in', fields: { id: 'ä"}' } });
    expect(read?.bytes?.equals(bytes)).toBe(true);
  }
  // All four forms carry "hi" for the id "a". The last one has an escaped line break within the
  // base64 text.
  const forms = [
    '{"t":"in","b64":"aGk=","id":"a"}',
    '{"b64":"aGk=","t":"in","id":"a"}',
    '{ "t": "in", "id": "a", "b64": "aGk=" }',
    '{"t":"in","id":"a","b64":"aG\\nk="}',
  ];
  for (const form of forms) {
    const read = decodeFrame(Buffer.from(form));
    expect([read?.fields.id, read?.bytes?.toString()]).toEqual(['a', 'hi']);
  }
  // Here, the key is only a part of a text or belongs to an inner object.
  expect(decodeFrame(Buffer.from(JSON.stringify({ t: 'x', id: ',"b64":"aGk=' })))?.bytes).toBeUndefined();
  expect(decodeFrame(Buffer.from('{"t":"x","id":{"c":1,"b64":"aGk="}}'))?.bytes).toBeUndefined();
});

test('judges a frame before parsing it', () => {
  const frame = (text: string) => Buffer.from(`{"t":"response","id":"a1","x":${text}}`);
  // About 6 MB that would become two million objects. The time limit below holds only if the frame
  // is refused without building them.
  const empty = frame(`[${'{},'.repeat(2_000_000)}{}]`);
  const started = performance.now();
  expect(decodeFrame(empty)).toBeNull();
  expect(performance.now() - started).toBeLessThan(1000);
  // Size alone is no reason for a refusal: one text of 4 million characters is a single value.
  expect(decodeFrame(frame(`"${'x'.repeat(4_000_000)}"`))).not.toBeNull();
  const nested = '['.repeat(60_000) + ']'.repeat(60_000);
  expect(decodeFrame(frame(nested), SHORT_FRAME)).toBeNull();
  // Text is cheap, such as a table that a program in a container has printed.
  expect(decodeFrame(frame(JSON.stringify(`"${nested}",\\`)), SHORT_FRAME)).not.toBeNull();
  // The id of a response can be read even from a frame that `decodeFrame` refuses. An "http" frame
  // has an id too, but answers no request.
  expect(answeredRequest(empty)).toBe('a1');
  expect(answeredRequest(Buffer.from('{"t":"http","id":"a1"}'))).toBeNull();
});

test('drops frames with invalid fields, or removes these fields', () => {
  for (const text of ['', '[]', 'null', '{"t":5}', '{"id":"a"}', '{"t":"x","a":{"c":1,"b64":"aGk="}', '"}']) {
    expect(decodeFrame(Buffer.from(text))).toBeNull();
  }
  const garbage: unknown[] = [
    undefined,
    null,
    5,
    -1,
    'text',
    true,
    [null, 'a', 5],
    { __proto__: null, a: 1 },
  ];
  // "toString" is a name that plain objects inherit, so a lookup by type could find something for
  // it.
  const types = ['response', 'out', 'end', 'tcp-data', 'tcp-close', 'status', 'http', 'hello', 'toString'];
  const hubTypes = ['welcome', 'docker', 'start', 'unpack', 'pack', 'tcp-open', 'helper-call', 'watch'];
  for (const t of [...types, ...hubTypes]) {
    for (const value of garbage) {
      const names = ['id', 'args', 'env', 'files', 'delete', 'expect', 'method', 'path', 'headers', 'stream'];
      const fields = Object.fromEntries(
        [...names, 'code', 'docker', 'image', 'mcpPort'].map((n) => [n, value]),
      );
      for (const read of [readHello, readNodeMessage, readHubMessage]) {
        expect(() => read({ t, fields })).not.toThrow();
      }
    }
  }
  // Output without bytes is dropped, and so is a command with one wrong argument, because leaving
  // out the 5 would run a different command.
  expect(readNodeMessage({ t: 'out', fields: { id: 'a' } })).toBeNull();
  expect(readHubMessage({ t: 'start', fields: { id: 'a', args: ['run', 5] } })).toBeNull();
});

test('a hello gets default values, and only that of a Mac can offer its personal folders', () => {
  // A missing `docker` counts as true and a missing `folders` as false: the first must be denied
  // explicitly, the second offered explicitly.
  expect(readHello({ t: 'hello', fields: { image: 'x', mcpPort: 'abc' } })).toMatchObject({
    ...{ name: 'Mac', platform: 'mac', version: '', mcpPort: 4318, docker: true, folders: false },
    capabilities: { helper: { running: false } },
  });
  const linux = readHello({ t: 'hello', fields: { image: 'x', platform: 'linux', macFiles: true } });
  expect(linux).toMatchObject({ platform: 'linux', macFiles: false });
  expect(readHello({ t: 'hello', fields: { image: '' } })).toBeNull();
  expect(readHello({ t: 'status', fields: { image: 'x' } })).toBeNull();
});
