/*
 * Checks the vector code from arithmetic up to network services: quantising and the stored byte
 * format, the index against a brute-force comparison, and the embedders against fixed values or a
 * fake HTTP service. The index test draws from a seeded generator, so that each run repeats the
 * same operations. The embedder test runs in a strict order, because its later steps rely on the
 * request log, status and shutdown of the one fake it shares.
 */
import { expect, test } from 'vitest';
import { FakeEmbeddings } from '../../../../../test/fakes/services/embeddings.ts';
import { Unreachable } from './embedder.ts';
import { HashEmbedder } from './embedders/hash.ts';
import { embedderFrom } from './embedders/index.ts';
import { OllamaEmbedder } from './embedders/ollama.ts';
import { OpenAiEmbedder } from './embedders/openai.ts';
import {
  binBlob,
  blobBin,
  blobInt8,
  hamming,
  int8Blob,
  normalizeVector,
  quantize,
  rerank,
} from './quantize.ts';
import { RamIndex } from './ram-index.ts';

test('quantised vectors keep their direction, and are stored in the same format on every machine', () => {
  // The list has 34 values, so the limit of 33 drops the 9. Had it stayed, it would be the largest
  // component and change the scale.
  const vector = normalizeVector([3, -4, 0, 0.01, ...Array(29).fill(0), 9], 33);
  const { int8, scale, bin } = quantize(vector);
  // The largest component, 4 before normalising, maps to 127, so 3 becomes 95.25 and rounds to 95,
  // while 0.01 becomes 0.32 and rounds to 0.
  expect([...int8.slice(0, 4)]).toEqual([95, -127, 0, 0]);
  expect(rerank(vector, int8, scale)).toBeCloseTo(1, 2);
  // The bits come from the floats, not from the rounded bytes: component 3 sets its bit although
  // its byte is 0. The 33rd dimension needs a second word.
  expect([...bin]).toEqual([0b1001, 0]);
  expect([...binBlob(Uint32Array.of(0x01020304))]).toEqual([4, 3, 2, 1]);
  // Five bytes fill one word and start another, whose missing bytes count as 0.
  expect([...blobBin(Buffer.from([1, 0, 0, 0, 5]))]).toEqual([1, 5]);
  expect(blobInt8(int8Blob(int8))).toEqual(int8);
  expect(quantize(new Float32Array(3))).toEqual({
    int8: new Int8Array(3),
    scale: 1,
    bin: new Uint32Array(1),
  });
  // A vector that is too short is filled with zeros.
  expect([...normalizeVector([2], 3)]).toEqual([1, 0, 0]);
});

test('the index finds the same as a full comparison while chunks are added and removed', () => {
  // Starting with 4 rows forces the matrix to grow several times.
  const index = new RamIndex(96, 4);
  const vectors = new Map<string, Uint32Array>();
  let seed = 1;
  const random = () => {
    // The product stays below 2 ** 53, so the arithmetic is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed;
  };
  for (let step = 0; step < 3000; step++) {
    const chunkId = `c${random() % 900}`;
    if (random() % 3 === 0) {
      index.remove(chunkId);
      vectors.delete(chunkId);
    } else {
      // Doubling spreads the 31-bit numbers over the 32-bit range, with the lowest bit always 0.
      const vector = Uint32Array.from({ length: 3 }, () => random() * 2);
      index.add(chunkId, vector);
      vectors.set(chunkId, vector);
    }
  }
  const query = Uint32Array.from({ length: 3 }, () => random() * 2);
  const allowed = (chunkId: string) => chunkId.endsWith('7');
  const distances = [...vectors]
    .filter(([chunkId]) => allowed(chunkId))
    .map(([, vector]) => hamming(vector, query))
    .sort((a, b) => a - b);
  expect(index.size).toBe(vectors.size);
  expect(index.search(query, 20, allowed).map(({ distance }) => distance)).toEqual(distances.slice(0, 20));
  // With `k` above the size the heap never fills, so no row is cut off by distance and a tombstone
  // that slipped through would show as a surplus.
  expect(index.search(query, 5000)).toHaveLength(vectors.size);
  // Fails if growing or compacting separates a row from its chunk id.
  for (const [chunkId, vector] of vectors) expect(index.vector(chunkId)).toEqual(vector);
});

test('the hashing embedder gives the same vectors on every machine', async () => {
  const [vector] = await new HashEmbedder().embed(['abc']);
  const places = [...vector!].flatMap((value, i) => (value === 0 ? [] : [[i, Number(value.toFixed(4))]]));
  expect(places).toEqual([
    [179, 0.2993],
    [713, -0.2993],
    [725, -0.8551],
    [732, -0.2993],
  ]);
});

test('embedders distinguish an unreachable service from a refused text, and never reveal the API key', async () => {
  const fake = await new FakeEmbeddings().start();
  const key = 'sk-0123456789abcdefghijklmnop';
  const access = { baseUrl: fake.openAiUrl, openAiKey: () => key, status: () => ({ ready: true }) };
  const ollama = new OllamaEmbedder({ url: fake.url });
  const openAi = new OpenAiEmbedder({ access });
  const failure = (embedder: OllamaEmbedder | OpenAiEmbedder) =>
    embedder.embed(['a'], 'document').then(
      () => 'none',
      (error: Error) => [error instanceof Unreachable, error.message],
    );

  const [car, house] = await openAi.embed(['Auto', 'Haus'], 'document');
  const [wagon] = await ollama.embed(['Wagen'], 'query');
  expect(rerank(wagon!, ...quantized(car!))).toBeCloseTo(1, 1);
  expect(rerank(wagon!, ...quantized(house!))).toBeLessThan(0.5);
  // Index 1 is the Ollama request, the second one sent. Only the question gets an instruction, as
  // the kind is `query`.
  expect(fake.requests[1]?.texts[0]).toMatch(/^Instruct: .+\nQuery: Wagen$/);

  expect(await failure(new OllamaEmbedder({ url: fake.url, name: 'fehlt:1b' }))).toEqual([
    true,
    'Modell fehlt:1b fehlt in Ollama — `ollama pull fehlt:1b`',
  ]);
  // Unreachable errors pause the model in the pump, while a 400 costs the jobs an attempt.
  for (const [status, unreachable] of [
    [401, true],
    [429, true],
    [503, true],
    [400, false],
  ] as const) {
    fake.status = status;
    expect(await failure(openAi)).toEqual([unreachable, expect.stringMatching(`^OpenAI ${status}`)]);
  }
  // The fake still answers 400, the last status of the loop.
  expect(await failure(openAi)).toEqual([false, 'OpenAI 400: {"error":"refused for Bearer •••"}']);
  expect(await failure(ollama)).toEqual([false, 'Ollama 400: {"error":"refused"}']);
  await fake.stop();
  expect(await failure(ollama)).toEqual([true, `Ollama nicht erreichbar (${fake.url})`]);
  expect(await failure(openAi)).toEqual([true, 'OpenAI nicht erreichbar']);
  expect(await ollama.check()).toEqual({ ok: false, hint: `Ollama läuft nicht (${fake.url})` });
  expect(embedderFrom('foo:bar', { openAi: access })).toBeNull();
  expect(embedderFrom('ollama:', { openAi: access })?.id).toBe('ollama:qwen3-embedding:0.6b@768');
});

/**
 * Returns a tuple in the order of the last two parameters of `rerank`, to be spread into the call.
 */
function quantized(vector: Float32Array): [Int8Array, number] {
  const { int8, scale } = quantize(vector);
  return [int8, scale];
}
