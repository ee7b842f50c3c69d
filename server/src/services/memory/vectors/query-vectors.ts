import type { Memory } from '../index.ts';
import type { Model } from './model.ts';
import type { Models } from './models.ts';
import type { RamIndex } from './ram-index.ts';

/** The embedded question of a search. */
export interface QueryVector {
  modelId: string;
  vector: Float32Array;
  /** The cosine from which a hit counts as relevant. */
  threshold: number;
  /** The vectors to compare with. A search keeps using them even if another model becomes active meanwhile. */
  index: RamIndex;
}

const TIMEOUT_MS = 1500;
const CACHE_MAX = 1000;
const TIMES_MAX = 500;
/** The most characters of a question that are embedded. No model reads more. */
const QUESTION_MAX = 8000;

/** Embeds the questions of searches within a time limit. */
export class QueryVectors {
  /** The durations of the last successful requests in milliseconds. */
  readonly times: number[] = [];
  timeouts = 0;
  readonly timeoutMs: number;
  readonly #models: Models;
  /** By model and question, the least recently used first. */
  readonly #cache = new Map<string, Float32Array>();

  constructor(memory: Memory, models: Models) {
    this.#models = models;
    this.timeoutMs = memory.config.requestTimeoutMs ?? TIMEOUT_MS;
  }

  /**
   * Returns the vector of a question. Null without a model, while its vectors are being loaded, or if its service fails
   * or takes too long. Never rejects.
   */
  async request(question: string): Promise<QueryVector | null> {
    const model = this.#models.active;
    if (!model?.embedder || !model.work?.hasVectors) return null;
    const text = question.slice(0, QUESTION_MAX);
    const key = `${model.id}|${text}`;
    const { index } = model.work;
    const vector = this.#cache.get(key) ?? (await this.#embed(model, text));
    if (!vector) return null;
    this.#cache.delete(key);
    this.#cache.set(key, vector);
    for (const oldest of this.#cache.keys()) {
      if (this.#cache.size <= CACHE_MAX) break;
      this.#cache.delete(oldest);
    }
    return { modelId: model.id, vector, threshold: model.embedder.threshold, index };
  }

  /** Call when another model becomes active. */
  clear(): void {
    this.#cache.clear();
  }

  async #embed({ id, embedder }: Model, question: string): Promise<Float32Array | null> {
    if (this.#models.pausedHint(id) !== null) return null;
    const timeLimit = AbortSignal.timeout(this.timeoutMs);
    const start = performance.now();
    try {
      const [vector] = (await embedder?.embed([question], 'query', timeLimit)) ?? [];
      this.times.push(performance.now() - start);
      if (this.times.length > TIMES_MAX) this.times.shift();
      return vector ?? null;
    } catch {
      if (timeLimit.aborted) this.timeouts++;
      return null;
    }
  }
}
