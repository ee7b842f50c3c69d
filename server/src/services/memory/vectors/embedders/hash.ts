import { hash } from 'node:crypto';
import { Slices } from '#base/async/slices.ts';
import { words } from '../../text.ts';
import { DEFAULT_DIM, type Embedder, modelId, Unreachable } from '../embedder.ts';
import { normalizeVector } from '../quantize.ts';

const TRIGRAM_WEIGHT = 0.35;

/**
 * Derives vectors from the words and trigrams of a text, with the same result on every machine. It finds only similar
 * spellings, which is enough for tests and the mock runtime.
 */
export class HashEmbedder implements Embedder {
  readonly id: string;
  readonly provider = 'test';
  readonly name = 'hash';
  readonly dim: number;
  readonly queryPrefix = '';
  readonly documentPrefix = '';
  readonly threshold = 0.2;
  /** How often `embed` was called. */
  calls = 0;
  /** Makes the following calls fail. */
  outage: 'none' | 'unreachable' | 'error' = 'none';

  constructor(dim = DEFAULT_DIM) {
    this.dim = dim;
    this.id = modelId(this);
  }

  async embed(texts: string[]): Promise<Float32Array[]> {
    this.calls++;
    if (this.outage === 'unreachable') throw new Unreachable('Test: nicht erreichbar');
    if (this.outage === 'error') throw new Error('Test: Fehler');
    const slices = new Slices();
    const vectors: Float32Array[] = [];
    for (const text of texts) {
      vectors.push(this.#vector(text));
      await slices.pause();
    }
    return vectors;
  }

  async check(): Promise<{ ok: boolean; hint: string | null }> {
    return { ok: this.outage === 'none', hint: null };
  }

  #vector(text: string): Float32Array {
    const vector = new Float64Array(this.dim);
    for (const word of words(text)) {
      bump(vector, `w:${word}`, 1);
      const padded = ` ${word} `;
      for (let i = 0; i + 3 <= padded.length; i++) {
        bump(vector, `t:${padded.slice(i, i + 3)}`, TRIGRAM_WEIGHT);
      }
    }
    return normalizeVector(vector);
  }
}

/** Adds a feature to the vector. The digest of the feature decides the position and the sign. */
function bump(vector: Float64Array, feature: string, weight: number): void {
  const digest = hash('md5', feature, 'buffer');
  const place = digest.readUInt32LE(0) % vector.length;
  const isPositive = (digest.readUInt8(4) & 1) === 1;
  vector[place] = (vector[place] ?? 0) + (isPositive ? weight : -weight);
}
