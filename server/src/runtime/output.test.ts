import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { lastWords, readLines } from './output.ts';

it('puts lines together however they are cut, the last one too', async () => {
  const stream = new PassThrough();
  const lines: string[] = [];
  readLines(stream, (line) => lines.push(line));
  const said = 'Größe\n\nund\u2028Maß\nohne Ende 🙂';
  for (const byte of Buffer.from(said)) stream.write(Buffer.from([byte]));
  stream.end();
  await once(stream, 'close');
  expect(lines).toEqual(said.split('\n'));
});

it('keeps only the end of what a process complains about', async () => {
  const stream = new PassThrough();
  const said = lastWords(stream);
  stream.end(`${'x'.repeat(10_000)}\neins\nzwei\ndrei\n\n`);
  await once(stream, 'close');
  expect(said()).toBe('eins zwei drei');
  expect(lastWords(new PassThrough())()).toBe('');
});
