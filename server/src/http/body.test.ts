/*
 * Drives the body readers over real TCP connections and the field readers with plain objects.
 * `post` starts a server whose only handler is the given answer, sends nothing but the headers and
 * returns the socket, so that each test decides when which bytes of the body follow. The handler's
 * result comes back as JSON and its rejection as the bare message. A test reads either through
 * `answered()`, which waits until the connection has closed.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { parseJsonBody } from '#base/request-body.ts';
import {
  endWhenSilent,
  field,
  isTrue,
  list,
  readJson,
  readRaw,
  text,
  textList,
  wholeNumber,
} from './body.ts';

/** Opens a connection to a server with one fixed answer, and sends the headers of a POST request. */
async function post(
  length: number,
  answer: (request: IncomingMessage, response: ServerResponse) => Promise<unknown>,
): Promise<Socket & { answered(): Promise<string> }> {
  const server = createServer((request, response) => {
    // Both outcomes leave the status at 200, so the tests recognise a refusal by its text.
    answer(request, response).then(
      (result) => response.end(JSON.stringify(result)),
      (error) => response.end(error.message),
    );
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as { port: number };
  const connection = connect(port, '127.0.0.1');
  onTestFinished(() => {
    connection.destroy();
    server.close();
  });
  // `Connection: close` makes the server close the socket after its answer; without it, `answered`
  // would go on waiting.
  connection.write(`POST / HTTP/1.1\r\nHost: x\r\nConnection: close\r\nContent-Length: ${length}\r\n\r\n`);
  let received = '';
  connection.on('data', (piece) => {
    received += piece;
  });
  return Object.assign(connection, {
    answered: async () => {
      // Call `answered` before the socket closes, because a `close` event that has passed is not
      // seen again.
      await once(connection, 'close');
      return received;
    },
  });
}

test('characters that arrive in two parts are decoded correctly', async () => {
  const body = Buffer.from('{"a":"ä"}');
  let arrived = () => {};
  const connection = await post(body.length, (request) => {
    request.once('data', () => arrived());
    return readJson(request);
  });
  const first = new Promise<void>((done) => {
    arrived = done;
  });
  // `{"a":"` takes bytes 0 to 5 and ä takes bytes 6 and 7, so this cut sends only the first half
  // of ä.
  connection.write(body.subarray(0, 7));
  // Without this pause both writes could arrive as one piece, and nothing would be split.
  await first;
  connection.write(body.subarray(7));
  expect(await connection.answered()).toContain('{"a":"ä"}');
});

test('a body above the limit is read to its end, so that the sender gets the refusal', async () => {
  const large = await post(3_000_000, (request) => readRaw(request, 262_144));
  large.write(Buffer.alloc(3_000_000));
  expect(await large.answered()).toContain('Zu groß (max. 256 KB)');
  // Four bytes with a limit of four: the limit itself is still allowed.
  const exact = await post(4, async (request) => String(await readRaw(request, 4)));
  exact.write('abcd');
  expect(await exact.answered()).toContain('"abcd"');
});

test('a body whose sender pauses for too long ends its request, but a slow answer does not', async () => {
  const limit = 30;
  let read: Promise<unknown> = Promise.resolve();
  const silent = await post(10, (request, response) => {
    endWhenSilent(request, response, limit);
    read = readJson(request);
    return read;
  });
  silent.write('{"a"');
  // Only four of the ten announced bytes arrive. After 30 ms the request is destroyed together
  // with its socket, so the refusal can't reach the sender and is checked on `read` instead.
  expect(await silent.answered()).toBe('');
  await expect(read).rejects.toThrow('nicht vollständig');

  const slow = await post(2, async (request, response) => {
    endWhenSilent(request, response, limit);
    await readJson(request);
    // The body is complete by now, so these 120 ms of silence, four times the limit, count against
    // the answer and must not end it.
    await wait(4 * limit);
    return 'done';
  });
  slow.write('{}');
  expect(await slow.answered()).toContain('"done"');
});

test.each([
  ['JSON', readJson],
  ['bytes', (request: IncomingMessage) => readRaw(request, 100)],
])('a sender who leaves in the middle of %s is refused, and is no failure', async (_kind, reader) => {
  let read: Promise<unknown> | undefined;
  const connection = await post(10, (request) => {
    read = reader(request);
    return read;
  });
  // Sends four of the ten announced bytes and then closes the sending side.
  connection.end('{"a"');
  await connection.answered();
  await expect(read).rejects.toMatchObject({ status: 400 });
});

test('deeply nested JSON is refused, without counting brackets in texts or side by side', () => {
  // Each repetition opens an object and a list, which makes two levels, so `depth` must be even:
  // 128 gives 64 repetitions.
  const nested = (depth: number) => `${'{"a":['.repeat(depth / 2)}${']}'.repeat(depth / 2)}`;
  expect(JSON.stringify(parseJsonBody(nested(128)))).toBe(nested(128));
  // The first and last have 129 levels. In the last, the text is one escaped backslash, so the
  // quote after it ends the text and the brackets that follow count.
  for (const deep of [`[${nested(128)}]`, nested(100_000), `["\\\\",${nested(128)}]`]) {
    expect(() => parseJsonBody(deep)).toThrow('Zu tief verschachtelt (höchstens 128 Ebenen).');
  }
  // The text starts with a quote, which is escaped in JSON and must not end the text before its
  // 200 brackets.
  const flat = [`"${'['.repeat(200)}`, ...Array(200).fill({})];
  expect(parseJsonBody(JSON.stringify(flat))).toEqual(flat);
});

test('a field of an unexpected type counts as missing', () => {
  // `JSON.parse` makes `__proto__` an ordinary own key, which an object literal would not.
  const body = JSON.parse('{"text":"a","yes":true,"n":2,"half":0.5,"list":[1],"__proto__":"x"}');
  expect([text(body, 'text'), text(body, 'n'), text(body, 'toString')]).toEqual(['a', '', '']);
  expect([isTrue(body, 'yes'), isTrue(body, 'text')]).toEqual([true, false]);
  expect([wholeNumber(body, 'n'), wholeNumber(body, 'half')]).toEqual([2, undefined]);
  expect([list(body, 'list'), list(body, 'text')]).toEqual([[1], null]);
  // Lists and texts have a `length` of their own, but only an object counts as a body with fields.
  for (const bare of [null, ['text'], 'text', 7]) expect(field(bare, 'length')).toBeUndefined();
});

test("texts and lists above their limit are refused with the field's name, or cut if the route allows it", () => {
  const refusal = (status: number, message: string) => expect.objectContaining({ status, message });
  const body = { fits: 'x'.repeat(2000), long: 'x'.repeat(2001), padded: '  abc  ', ids: Array(501).fill(1) };
  expect(text(body, 'fits')).toBe(body.fits);
  expect(() => text(body, 'long')).toThrow(refusal(400, 'long ist zu lang (max. 2000 Zeichen).'));
  expect(text(body, 'long', 2001)).toBe(body.long);
  // The seven characters exceed 2, so the leading spaces go first and `abc  ` is cut to `ab`.
  expect(text(body, 'padded', { cutTo: 2 })).toBe('ab');
  expect(text(body, 'padded', { max: 3, message: 'Zu lang.' })).toBe('abc');
  expect(() => text(body, 'padded', { max: 2, status: 413, message: 'Zu lang.' })).toThrow(
    refusal(413, 'Zu lang.'),
  );

  expect(() => list(body, 'ids')).toThrow(refusal(400, 'ids ist zu lang (max. 500 Einträge).'));
  expect(textList(body, 'ids', { cutTo: 2 })).toEqual(['1', '1']);
  // An entry is measured after its conversion: the brackets and quotes around 2000 characters make
  // 2004.
  expect(() => textList({ ids: [[body.fits]] }, 'ids')).toThrow('ids ist zu lang (max. 2000 Zeichen).');
});
