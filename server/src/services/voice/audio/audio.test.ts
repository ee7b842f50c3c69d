/*
 * Tests the way of a provider's answer to mono PCM, from the sample helpers over WAV reading and
 * format detection to `pcmFromResponse`, and then the recording that stores sound. The helpers
 * build small inputs in memory: `streamedWav` alters a plain WAV file, and `answer` cuts a body
 * into chunks of a chosen size. No server is needed, since a `Response` can be made directly.
 */
import { describe, expect, it, test, vi } from 'vitest';
import { asBuffer, asSamples, fromFloat, PcmCollector, resample, toMono } from './pcm.ts';
import { Recording } from './recording.ts';
import { detectFormat, pcmFromResponse, type ResponseFormat } from './response.ts';
import { readWav, wavFrom } from './wav.ts';

const samples = (...values: number[]) => Int16Array.from(values);
const bytes = (...values: number[]) => asBuffer(samples(...values));

describe('PCM', () => {
  it('is kept aligned to whole samples', () => {
    const collector = new PcmCollector();
    // The first push holds back one byte, which completes the second one to 1 + 3 = 4 bytes. The
    // last single byte stays held.
    expect([3, 3, 2, 1].map((size) => collector.push(Buffer.alloc(size)).length)).toEqual([2, 4, 2, 0]);
  });

  it('can be read from an odd position of a buffer', () => {
    // The filler byte moves the samples to an odd offset, where an `Int16Array` view would throw,
    // so `asSamples` has to copy.
    const odd = Buffer.concat([Buffer.alloc(1), bytes(7, -8)]).subarray(1);
    expect(asSamples(odd)).toEqual(samples(7, -8));
  });

  // From 12,000 Hz, two samples become four at the positions 0, 0.5, 1 and 1.5, and the last one
  // repeats the final sample. A single sample at 96,000 Hz would round to none, but at least one
  // is kept.
  test.each([
    [[100, 200, 300], 48_000, [100, 300]],
    [[5], 96_000, [5]],
    [[0, 100], 12_000, [0, 50, 100, 100]],
    [[1, 2], 24_000, [1, 2]],
    [[], 8_000, []],
  ])('%j at %i Hz becomes %j', (input, rate, output) => {
    expect([...resample(samples(...input), rate)]).toEqual(output);
  });

  it('is mixed to one channel, with halves rounded up', () => {
    // `Math.round` rounds halves up, so 1.5 gives 2 and -1.5 gives -1. The 9 has no partner and is
    // dropped.
    expect(toMono(samples(1, 2, -1, -2, 9), 2)).toEqual(samples(2, -1));
  });

  it('is made from fractions, clipped', () => {
    // 0.5 × 32,767 is 16,383.5, which storing cuts to 16,383.
    const fractions = Float32Array.of(1, -1, 0.5, 2, Number.NaN);
    expect(fromFloat(fractions)).toEqual(samples(32_767, -32_768, 16_383, 32_767, 0));
  });
});

/** A WAV file with a chunk of odd length before the samples, and a placeholder for their length. */
function streamedWav(pcm: Buffer, { bits = 16, rate = 24_000, channels = 1 } = {}): Buffer {
  const file = wavFrom(pcm);
  file.writeUInt16LE(channels, 22);
  file.writeUInt32LE(rate, 24);
  file.writeUInt16LE(bits, 34);
  // The stated length is far beyond the end of the file, so a reader has to stop at the bytes that
  // exist.
  file.writeUInt32LE(0x7fffffff, 40);
  // The chunk states three bytes, and the zero after `abc` pads it to an even length. A reader
  // that does not skip the padding misses the next chunk by one byte.
  const list = Buffer.from('LIST\u0003\0\0\0abc\0', 'latin1');
  return Buffer.concat([file.subarray(0, 36), list, file.subarray(36)]);
}

describe('WAV', () => {
  it('is read over other chunks and with a placeholder length', () => {
    const file = streamedWav(bytes(1, 2, 3, 4), { channels: 2, rate: 22_050 });
    expect(readWav(file)).toEqual({ rate: 22_050, channels: 2, samples: samples(1, 2, 3, 4) });
  });

  test.each([
    ['of 8 bits', streamedWav(bytes(1, 2), { bits: 8 })],
    [
      'without a format',
      Buffer.from(streamedWav(bytes(1, 2)).toString('latin1').replace('fmt ', 'xxxx'), 'latin1'),
    ],
    ['that ends in its header', wavFrom(bytes()).subarray(0, 30)],
    ['that is something else', Buffer.alloc(100)],
  ])('one %s is refused', (_what, file) => {
    expect(readWav(file)).toBeNull();
  });
});

// The first rows show that the bytes win over a wrong type, and the rows of zeros that the type
// decides otherwise. The mask 0xe6 turns 0xfb and 0xe3 into 0xe2, the sign of layer III, but
// leaves 0xe6 of the 0xff in quiet PCM.
test.each([
  ['wav', 'RIFF', 'audio/mpeg'],
  ['mp3', 'ID3\u0004', ''],
  ['mp3', '\u00ff\u00fb\u0090\0', 'audio/wav'],
  // Layer III of MPEG 2.5, and quiet PCM.
  ['mp3', '\u00ff\u00e3\u0090\0', ''],
  ['pcm', '\u00ff\u00ff\u0001\0', 'application/octet-stream'],
  ['mp3', '\0\0\0\0', 'Audio/MP3'],
  ['wav', '\0\0\0\0', 'audio/x-wav'],
])('recognises %s in %j with the type "%s"', (format, head, type) => {
  expect(detectFormat(Buffer.from(head, 'latin1'), type)).toBe(format);
});

describe('an answer', () => {
  const read = async (response: Response, format: ResponseFormat = { kind: 'auto' }, key?: string) => {
    const pieces: Buffer[] = [];
    for await (const piece of pcmFromResponse(response, format, key)) pieces.push(piece);
    return pieces;
  };
  const answer = (body: Buffer, size: number, type = '') => {
    let sent = 0;
    const pull = (controller: ReadableStreamDefaultController) => {
      if (sent >= body.length) {
        controller.close();
        return;
      }
      controller.enqueue(body.subarray(sent, sent + size));
      sent += size;
    };
    return new Response(new ReadableStream({ pull }), { headers: { 'content-type': type } });
  };

  it('arrives converted piece by piece, even if a piece ends inside a sample', async () => {
    // The first sample is -1, so the answer begins with two 0xff bytes that must not pass for MP3.
    const pcm = bytes(...Array.from({ length: 50 }, (_, i) => -1 - i));
    const pieces = await read(answer(pcm, 1));
    // The first four bytes are joined into one piece, and the other 96 give one piece per two
    // bytes, which makes 49.
    expect(pieces.length).toBeGreaterThan(40);
    expect(Buffer.concat(pieces)).toEqual(pcm);
    // Four samples per piece, each piece converted on its own.
    expect(Buffer.concat(await read(answer(pcm, 8, 'audio/pcm; rate=12000'))).length).toBe(200);
    // A stated rate of 1 is below the lowest usable one, so `RATE` applies and the length stays
    // 100.
    expect(Buffer.concat(await read(answer(pcm, 7, 'audio/pcm; rate=1'))).length).toBe(100);
  });

  it('as WAV comes in one piece, and one that cannot be read fails', async () => {
    // The two frames mix to 0 and 100, and doubling the rate makes them 0, 50, 100, 100.
    const wav = streamedWav(bytes(0, 0, 100, 100), { channels: 2, rate: 12_000 });
    expect(await read(answer(wav, 5))).toEqual([bytes(0, 50, 100, 100)]);
    await expect(read(answer(streamedWav(bytes(1), { bits: 8 }), 9))).rejects.toThrow(
      'Antwort ist kein PCM16-WAV',
    );
    // Zeros have no known start, so the type selects MP3, and the decoder finds no sound in them.
    await expect(read(answer(Buffer.alloc(900), 99, 'audio/mpeg'))).rejects.toThrow('kein lesbares MP3');
  });

  it('that nobody reads to its end is cancelled', async () => {
    const cancel = vi.fn();
    // This body has no end. Leaving the loop closes the generators down to `bodyOf`, whose
    // `finally` cancels the reader.
    const pull = (controller: ReadableStreamDefaultController) => controller.enqueue(Buffer.alloc(100));
    for await (const _piece of pcmFromResponse(new Response(new ReadableStream({ pull, cancel })), {
      kind: 'auto',
    }))
      break;
    expect(cancel).toHaveBeenCalledOnce();
  });

  test.each([
    [401, '{"error":{"message":"Wrong key sk-geheim"}}', '401 Wrong key •••'],
    [422, '{"detail":[{"loc":1}]}', '422 {"detail":[{"loc":1}]}'],
    [429, '{"detail":{"message":"Quota"}}', '429 Quota'],
    [400, '{"message":7}', '400 7'],
    [500, '', '500 Kaputt'],
    [500, 'x'.repeat(250), `500 ${'x'.repeat(199)}…`],
    // The key has to be removed before the text is shortened, or a part of it would remain.
    [400, `${'x'.repeat(195)}sk-geheim`, `400 ${'x'.repeat(195)}•••`],
  ])('with the status %i and the body %s fails with its reason', async (status, body, message) => {
    const refused = new Response(body, { status, statusText: 'Kaputt' });
    // An `Error` object makes `toThrow` compare the whole message, where a string would only have
    // to be contained in it.
    await expect(read(refused, { kind: 'auto' }, 'sk-geheim')).rejects.toThrow(new Error(message));
  });
});

describe('a recording', () => {
  it('needs no more memory than its sound, even with many small pieces', () => {
    const recording = new Recording(1_500_000);
    const before = process.memoryUsage().heapUsed;
    for (let i = 0; i < 1_000_000; i++) recording.append(Buffer.from([i % 251]));
    // This allows about 60 bytes of heap per append.
    expect(process.memoryUsage().heapUsed - before).toBeLessThan(60_000_000);
    const sound = recording.sound();
    expect(sound.length).toBe(1_000_000);
    expect(sound.every((byte, i) => byte === i % 251)).toBe(true);
  });

  it('ends where its file would get too large', () => {
    const recording = new Recording(44 + 5);
    // `abcd` makes 48 bytes with the header, and `ef` would make 50. The `g` alone would still
    // fit, but it is dropped too, or the sound would have a gap.
    for (const piece of ['ab', 'cd', 'ef', 'g']) recording.append(Buffer.from(piece));
    expect(recording.sound().toString()).toBe('abcd');
  });
});
