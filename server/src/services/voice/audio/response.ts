/** Reads a provider's HTTP answer as mono PCM at `RATE`, whatever format the provider sends. */

import { isRecord, parseJson } from '@norv/shared/json';
import { truncate } from '@norv/shared/text';
import { failWithReason, withoutKey } from '#base/http-client/requests.ts';
import { headText } from '#base/http-client/response-body.ts';
import { Mp3Stream } from './mp3.ts';
import { asBuffer, asSamples, PcmCollector, RATE, resample, toMono } from './pcm.ts';
import { readWav } from './wav.ts';

/**
 * The format of a provider's sound. With `auto`, the first bytes determine it, and `rate` applies to raw PCM whose
 * rate is not stated.
 */
export type ResponseFormat =
  { kind: 'pcm'; rate: number } | { kind: 'wav' } | { kind: 'auto'; rate?: number };

type Kind = 'pcm' | 'wav' | 'mp3';

/** The largest answer, which is enough for any sentence in any format. */
const SOUND_MAX_BYTES = 64_000_000;
/** Sound below this rate is unusable, and converting it would multiply its size. */
const LOWEST_RATE = 4_000;
const ERROR_BODY_MAX_BYTES = 64_000;
const ERROR_MAX = 200;

/** The number of bytes from which a format is recognised. */
const HEAD_BYTES = 4;

/**
 * Yields the sound as it arrives; a WAV file comes in one piece at its end. If the provider refused, throws an error
 * with a message for people, from which the given key is removed. If the caller stops reading, the request is
 * cancelled.
 */
export async function* pcmFromResponse(
  response: Response,
  format: ResponseFormat,
  key?: string | null,
): AsyncGenerator<Buffer> {
  if (!response.ok) throw new Error(await refusalText(response, key));
  const contentType = response.headers.get('content-type') ?? '';
  const rate = rateOf(format, contentType);

  let converter: Converter | null = null;
  let hasSound = false;
  try {
    for await (const chunk of wholeHeads(bodyOf(response))) {
      const kind = format.kind === 'auto' ? detectFormat(chunk, contentType) : format.kind;
      converter ??= await CONVERTERS[kind](rate);
      const pcm = converter.push(chunk);
      hasSound ||= pcm.length > 0;
      if (pcm.length > 0) yield pcm;
    }
    const rest = converter?.end?.(hasSound);
    if (rest) yield rest;
  } finally {
    converter?.free?.();
  }
}

/** Recognises a sound format. The bytes decide before the content type, because providers often send a wrong one. */
export function detectFormat(head: Uint8Array, contentType: string): Kind {
  const text = Buffer.from(head.subarray(0, HEAD_BYTES)).toString('latin1');
  if (text === 'RIFF') return 'wav';
  if (text.startsWith('ID3')) return 'mp3';
  // The start of an MPEG frame of layer III. Quiet PCM often begins with -1, which looks like the start of a frame too.
  if (head[0] === 0xff && ((head[1] ?? 0) & 0xe6) === 0xe2) return 'mp3';
  if (/mpeg|mp3/i.test(contentType)) return 'mp3';
  if (/wav/i.test(contentType)) return 'wav';
  return 'pcm';
}

interface Converter {
  push(chunk: Uint8Array): Buffer;
  /** Returns the remaining sound after the last chunk. Throws if the sound could not be read. */
  end?(hasSound: boolean): Buffer | null;
  free?(): void;
}

const NOTHING = Buffer.alloc(0);

const CONVERTERS: Record<Kind, (rate: number) => Converter | Promise<Converter>> = {
  pcm: (rate) => {
    const collector = new PcmCollector();
    return { push: (chunk) => asBuffer(resample(asSamples(collector.push(chunk)), rate)) };
  },
  wav: () => {
    const chunks: Uint8Array[] = [];
    return {
      push: (chunk) => {
        chunks.push(chunk);
        return NOTHING;
      },
      end: () => {
        const wav = readWav(Buffer.concat(chunks));
        if (!wav || wav.rate < LOWEST_RATE) throw new Error('Antwort ist kein PCM16-WAV');
        return asBuffer(resample(toMono(wav.samples, wav.channels), wav.rate));
      },
    };
  },
  mp3: async () => {
    const stream = await Mp3Stream.open();
    return {
      push: (chunk) => stream.push(chunk),
      end: (hasSound) => {
        if (!hasSound) throw new Error('Antwort ist kein lesbares MP3');
        return null;
      },
      free: () => stream.free(),
    };
  },
};

function rateOf(format: ResponseFormat, contentType: string): number {
  const stated = format.kind === 'pcm' ? format.rate : Number(/rate=(\d+)/.exec(contentType)?.[1]);
  const usable = [stated, format.kind === 'auto' ? format.rate : undefined].find(
    (rate) => rate !== undefined && rate >= LOWEST_RATE && Number.isFinite(rate),
  );
  return usable ?? RATE;
}

/**
 * Yields the body's chunks, but joins the first ones until they have `HEAD_BYTES`, so that the format can be
 * recognised.
 */
async function* wholeHeads(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let head: Uint8Array | null = NOTHING;
  for await (const chunk of chunks) {
    if (head === null) yield chunk;
    else {
      head = Buffer.concat([head, chunk]);
      if (head.length < HEAD_BYTES) continue;
      yield head;
      head = null;
    }
  }
  if (head && head.length > 0) yield head;
}

async function* bodyOf(response: Response): AsyncGenerator<Uint8Array> {
  const reader = response.body?.getReader();
  if (!reader) return;
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read().catch(failWithReason);
      if (done) return;
      size += value.length;
      if (size > SOUND_MAX_BYTES) throw new Error('Antwort ist zu lang für einen Satz');
      yield value;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
}

async function refusalText(response: Response, key?: string | null): Promise<string> {
  const body = await headText(response, ERROR_BODY_MAX_BYTES).catch(() => '');
  const detail = withoutKey(errorDetail(body) || response.statusText, key);
  return `${response.status} ${truncate(detail, ERROR_MAX)}`;
}

/** The message in an error body of one of the usual shapes, otherwise the body itself. */
function errorDetail(body: string): string {
  const answer = parseJson(body);
  if (!isRecord(answer)) return body;
  const { error, detail, message } = answer;
  const found = [isRecord(error) && error.message, isRecord(detail) && detail.message, detail, message].find(
    (value) => value !== undefined && value !== null && value !== false,
  );
  return typeof found === 'string' || typeof found === 'number' ? String(found) : body;
}
