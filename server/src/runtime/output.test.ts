/*
 * Feeds in-memory streams to the line reader and the standard error collector, and checks the
 * session id filter on plain values. The stream tests attach the reader before writing and await
 * `close` before asserting, because the last unfinished line is delivered only at `end`.
 */
import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, it, vi } from 'vitest';
import { collectStderr, readCliLine, readLines, sessionId } from './output.ts';

it('joins lines from any pieces, including the last one', async () => {
  const stream = new PassThrough();
  const lines: string[] = [];
  readLines(stream, (line) => lines.push(line));
  const said = 'Größe\n\nund\u2028Maß\nohne Ende 🙂';
  // Single bytes split the multi-byte characters, so the stream's decoder has to hold back each
  // incomplete sequence until the rest arrives.
  for (const byte of Buffer.from(said)) stream.write(Buffer.from([byte]));
  stream.end();
  await once(stream, 'close');
  expect(lines).toEqual(said.split('\n'));
});

it("continues after a line that can't be processed", async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const stream = new PassThrough();
  const names: string[] = [];
  // `String` throws for the first name, because neither of its conversion members is a function.
  readLines(stream, (line) => names.push(String(readCliLine(line).name)));
  stream.end('{"name":{"toString":1,"valueOf":1}}\n{"name":"Bash"}\n');
  await once(stream, 'close');
  expect(names).toEqual(['Bash']);
  expect(warned).toHaveBeenCalledOnce();
});

it('skips a line that is too long, and reads the next one', async () => {
  const stream = new PassThrough();
  const lines: string[] = [];
  readLines(stream, (line) => lines.push(line), 10);
  // With a limit of 10, `viel ` (5) plus `zu lang` (7) makes 12, so everything up to the next line
  // feed is dropped. The final 11 characters go too, leaving nothing for `end`.
  for (const piece of ['kurz\nviel ', 'zu lang', ' und länger', '!\ndanach\n', 'x'.repeat(11)])
    stream.write(piece);
  stream.end();
  await once(stream, 'close');
  expect(lines).toEqual(['kurz', 'danach']);
});

it.each([
  ['0199a2c4-7f3e-7d21-b6a0-5c1e8f9d2b47', true],
  ['--dangerously', false],
  ['a\0', false],
  ['x'.repeat(201), false],
  ['', false],
  [7, false],
])('accepts %j as a session id: %s', (value, isId) => {
  expect(sessionId(value)).toBe(isId ? value : null);
});

it("keeps only the end of a process's error output", async () => {
  const stream = new PassThrough();
  const said = collectStderr(stream);
  stream.end(`${'x'.repeat(10_000)}\neins\nzwei\ndrei\n\n`);
  await once(stream, 'close');
  expect(said()).toBe('eins zwei drei');
  expect(collectStderr(new PassThrough())()).toBe('');
});
