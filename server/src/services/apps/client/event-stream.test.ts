/*
 * Checks that event streams and size-limited bodies are read correctly however the bytes are split
 * into chunks.
 */
import { expect, it } from 'vitest';
import { limitedText } from './body.ts';
import { sseResponse } from './event-stream.ts';

/**
 * Cuts by bytes, not characters, so a chunk can end inside an "ü" or an emoji.
 */
function chunked(text: string, size: number): Response {
  const bytes = Buffer.from(text);
  let offset = 0;
  return new Response(
    new ReadableStream({
      pull(controller) {
        if (offset >= bytes.length) return controller.close();
        controller.enqueue(bytes.subarray(offset, offset + size));
        offset += size;
      },
    }),
  );
}

it.each(['\n', '\r\n'])('finds the response wherever the chunks end, with %j as line break', async (eol) => {
  // The events before the last are skipped for different reasons: no data, invalid JSON, a request
  // with the same id, a response with another id. The last spreads a batch over two data lines,
  // and its U+2028 must not count as a line break.
  const stream = [
    ': comment',
    '',
    'data: no json',
    '',
    'data: {"id":1,"method":"ping"}',
    '',
    'data: {"id":2,"result":"other"}',
    '',
    'event: message',
    'data:[null,',
    'data: {"id":1,"result":"Grüße\u2028😀"}]',
    '',
    '',
  ].join(eol);
  for (let size = 1; size <= stream.length; size++) {
    expect(await sseResponse(chunked(stream, size), 1)).toEqual({ id: 1, result: 'Grüße\u2028😀' });
  }
});

it('reads an event of 30 MB in chunks of 16 KB in linear time', async () => {
  const response = chunked(`data: {"id":1,"result":"${'x'.repeat(30_000_000)}"}\n\n`, 16_384);
  const before = process.cpuUsage();
  expect((await sseResponse(response, 1)).result).toHaveLength(30_000_000);
  // `cpuUsage` counts microseconds, so the limit is 3 s. Searching the whole text again for each
  // of the 1,832 chunks would take far longer.
  expect(process.cpuUsage(before).user).toBeLessThan(3_000_000);
});

it('counts the size limit in bytes and accepts exactly that many', async () => {
  // An "ä" has two bytes, so this is exactly 100,000 bytes; the added "x" is the first one too
  // many.
  const text = 'ä'.repeat(50_000);
  expect(await limitedText(chunked(text, 999), 100_000)).toBe(text);
  const tooLarge = 'Antwort zu groß (über 100 kB)';
  await expect(limitedText(chunked(`${text}x`, 999), 100_000)).rejects.toThrow(tooLarge);
  await expect(sseResponse(chunked(`${text}x`, 999), 1, 100_000)).rejects.toThrow(tooLarge);
});
