import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { expect, it, vi } from 'vitest';
import { lastWords, readCliLine, readLines } from './output.ts';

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

it('goes on after a line that nobody can read', async () => {
  const warned = vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  const stream = new PassThrough();
  const names: string[] = [];
  readLines(stream, (line) => names.push(String(readCliLine(line).name)));
  stream.end('{"name":{"toString":1,"valueOf":1}}\n{"name":"Bash"}\n');
  await once(stream, 'close');
  expect(names).toEqual(['Bash']);
  expect(warned).toHaveBeenCalledOnce();
});

it('keeps only the end of what a process complains about', async () => {
  const stream = new PassThrough();
  const said = lastWords(stream);
  stream.end(`${'x'.repeat(10_000)}\neins\nzwei\ndrei\n\n`);
  await once(stream, 'close');
  expect(said()).toBe('eins zwei drei');
  expect(lastWords(new PassThrough())()).toBe('');
});
