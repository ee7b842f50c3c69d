/*
 * Checks text decoding and the limits and caching of `fetchFileText`, with `fetch` replaced by
 * stubs. The second test is a sequence: `asked` counts requests across both stubs, so its later
 * expectations depend on the earlier calls.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { decodeText, fetchFileText, MAX_TEXT_BYTES } from './file-text.ts';

afterEach(() => vi.unstubAllGlobals());

test('the encoding is detected from the bytes, also when the size limit has cut a character', () => {
  // `ä` takes two bytes in UTF-8, so without its last byte the text ends in half a character.
  const cut = new TextEncoder().encode('Müllerä').subarray(0, -1);
  expect(decodeText(cut, true)).toBe('Müller');
  expect(decodeText(Uint8Array.of(0x4d, 0xfc, 0xdf))).toBe('Müß');
  expect(decodeText(Uint8Array.of(0xff, 0xfe, 0x4d, 0, 0xfc, 0))).toBe('Mü');
});

test('reading stops at the size limit, and only URLs with immutable content are cached', async () => {
  let asked = 0;
  let canceled = 0;
  const body = () =>
    new ReadableStream<Uint8Array>({
      // Six chunks make 18,000,000 bytes, so the seventh is cut to 2,000,000 and the stream is
      // cancelled once.
      pull: (controller) => controller.enqueue(new Uint8Array(3_000_000).fill(97)),
      cancel: () => {
        canceled += 1;
      },
    });
  vi.stubGlobal('fetch', async () => {
    asked += 1;
    return new Response(body());
  });
  const { text, isCut } = await fetchFileText('/api/tasks/tsk_1/file?name=a.log');
  expect([text.length, isCut, canceled]).toEqual([MAX_TEXT_BYTES, true, 1]);

  vi.stubGlobal('fetch', async () => {
    asked += 1;
    return asked === 2 ? new Response('', { status: 503 }) : new Response(`Fassung ${asked}`);
  });
  await expect(fetchFileText('/api/attachments/att_1')).rejects.toThrow('HTTP 503');
  const urls = [
    '/api/attachments/att_1',
    '/api/artifacts/art_1/raw?v=2&source',
    '/api/artifacts/art_1/raw?source',
  ];
  const read = async () => Promise.all(urls.map(async (url) => (await fetchFileText(url)).text));
  const [attachment, version, newest] = await read();
  // The first round gets answers 3, 4 and 5. The second repeats 3 and 4 from the cache and fetches
  // only the unnumbered artifact, as 6.
  expect(await read()).toEqual([attachment, version, expect.not.stringMatching(`^${newest}$`)]);
});
