/**
 * The vectors of the chunks. `choice.ts` decides which embedding model is used, `models.ts` keeps the models and their
 * states, `pump.ts` makes the vectors in the background, and `query-vectors.ts` embeds the questions of searches.
 *
 * Everything here can fail or be absent without harm: the search then runs on words alone.
 *
 * Keep in mind:
 * - The jobs are kept in memory as they stand in the table, so change them only through `Vectors`.
 * - After each request to an embedding service look again, because the chunk, the model or the owner's choice may be
 *   gone.
 * - `test/fakes/services/embeddings.ts` is an embedding service that knows a few synonyms, and fails on request.
 */

import type { MemoryModel, MemoryStatus } from '@norv/shared/records/memory';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { Memory } from '../index.ts';
import type { ChunkMeta, ChunkPriority, MemoryEngine } from '../types.ts';
import { VectorCache } from './cache.ts';
import { ModelChoice } from './choice.ts';
import { MODEL_CHOICE } from './embedders/index.ts';
import { insertJob, Models } from './models.ts';
import { Pump } from './pump.ts';
import { binarize, blobInt8, rerank } from './quantize.ts';
import { type QueryVector, QueryVectors } from './query-vectors.ts';

/** With more open jobs than this, no facts are taken from chats. */
export const BACKPRESSURE = 5000;
const RATE_SECONDS = 60;

export class Vectors {
  readonly queries: QueryVectors;
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #models: Models;
  readonly #choice: ModelChoice;
  readonly #pump: Pump;
  readonly #cache: VectorCache;
  #isLoaded = false;
  #isStopped = false;

  constructor(engine: MemoryEngine, memory: Memory) {
    this.#engine = engine;
    this.#memory = memory;
    this.#models = new Models(engine, memory);
    this.#choice = new ModelChoice(engine, memory, this.#models);
    this.#pump = new Pump(engine, memory, this.#models);
    this.#cache = new VectorCache(engine, memory);
    this.queries = new QueryVectors(memory, this.#models);
    this.#models.onJobs = () => this.#pump.trigger();
    this.#models.onSwitch = () => this.queries.clear();
  }

  /** Call once per start, when all chunks are in the map. Resolves when searches can use the vectors. */
  async load(): Promise<void> {
    await this.#models.load(this.#memory.config.embedder ?? null);
    if (this.#isStopped) return;
    this.#isLoaded = true;
    this.#choice.maintain();
  }

  /** Whether searches can use the vectors. */
  get isLoaded(): boolean {
    return this.#isLoaded;
  }

  /** Call every five seconds. Does nothing until the models are loaded. */
  tick(): void {
    if (!this.#isLoaded) return;
    this.#models.cleanUp();
    this.#cache.cleanUp();
    this.#choice.maintain();
    this.#pump.trigger();
  }

  /** Throws 400 for a choice that names no model. Call it before `choose`. */
  assertChoice(choice: string): void {
    const isOffered = choice === 'auto' || MODEL_CHOICE.some((option) => option.choice === choice);
    if (!isOffered && !/^(?:ollama|openai):[\w.:/-]+$/.test(choice)) {
      throw new HttpError(400, 'Unbekanntes Einbettungsmodell');
    }
  }

  /** Applies the choice of a model, or of "auto", that the owner has made. The caller has already stored it. */
  choose(choice: string): void {
    if (this.#isLoaded) {
      this.#choice.choose(choice);
      return;
    }
    const later = async () => {
      await this.#memory.loaded();
      if (this.#isLoaded && this.#memory.choice === choice) this.#choice.choose(choice);
    };
    void this.#memory.inBackground(later());
  }

  /** Queues the jobs for new chunks. Call it in the transaction that writes them. */
  queueJobs(chunks: readonly ChunkMeta[], priority: ChunkPriority): void {
    const { store, now } = this.#engine;
    for (const { id } of this.#models.inUse()) {
      for (const chunk of chunks) if (chunk.embed) insertJob(store.db, chunk.id, id, priority, now());
    }
  }

  /** Call after the commit, when the chunks are in the map. */
  written(chunks: readonly ChunkMeta[], priority: ChunkPriority): void {
    if (priority === 1) this.#pump.noteFreshChunk();
    for (const { work } of this.#models.inUse()) {
      for (const { id, embed } of chunks) {
        if (embed) work?.jobs.add({ chunkId: id, priority, attempts: 0, dueMs: 0 });
      }
    }
    this.#pump.trigger();
  }

  /** Call after the commit, when the chunks are no longer in the map. Their rows may be deleted a little later. */
  removed(ids: readonly string[]): void {
    for (const { work } of this.#models.inUse()) {
      for (const id of ids) {
        work?.index.remove(id);
        work?.jobs.remove(id);
      }
    }
  }

  /** Makes every job due again; with `deadOnly` only those that were given up. */
  revive({ deadOnly = false } = {}): void {
    statement(
      this.#engine.store.db,
      `UPDATE embedding_jobs SET dead = 0, attempts = 0, next_attempt = ?, error = NULL
       WHERE dead = 1 OR (attempts > 0 AND ? = 0)`,
    ).run(this.#engine.now().toISOString(), deadOnly ? 1 : 0);
    for (const { work } of this.#models.inUse()) work?.jobs.revive({ deadOnly });
    this.#pump.trigger();
  }

  /** Immediately retries the jobs that were given up and the services that were unreachable. */
  retry(): void {
    this.#choice.hint = null;
    this.#models.endPauses();
    this.revive({ deadOnly: true });
  }

  /** Whether so many jobs are waiting that the harvest of chats should not add more. */
  backpressure(): boolean {
    return this.#count('open') > BACKPRESSURE;
  }

  /** Works until no job is due. */
  async idle(): Promise<void> {
    await this.#choice.idle();
    await this.#pump.idle();
  }

  /** Whether a job is due, or a model is being chosen. */
  busy(): boolean {
    return this.#choice.isChoosing || this.#pump.isDue();
  }

  stop(): void {
    this.#isStopped = true;
    this.#choice.stop();
    this.#models.stop();
    this.#cache.stop();
    this.#pump.stop();
  }

  /** The vector of a question. Null if there is no model, or if it doesn't answer in time. Never rejects. */
  requestVector(question: string): Promise<QueryVector | null> {
    return this.queries.request(question);
  }

  /** The `count` allowed chunks that are nearest to the question, the most similar first. */
  nearest(
    { modelId, vector, index }: QueryVector,
    count: number,
    allowed: (chunkId: string) => boolean,
  ): { chunkId: string; cosine: number }[] {
    const found = index.search(binarize(vector), count, allowed);
    return statement<{ chunkId: string; int8: Buffer; scale: number }>(
      this.#engine.store.db,
      `SELECT chunk_id AS chunkId, int8, scale FROM chunk_vectors
       WHERE model_id = ? AND chunk_id IN (SELECT value FROM json_each(?))`,
    )
      .all(modelId, JSON.stringify(found.map(({ chunkId }) => chunkId)))
      .map(({ chunkId, int8, scale }) => ({ chunkId, cosine: rerank(vector, blobInt8(int8), scale) }))
      .sort((a, b) => b.cosine - a.cosine);
  }

  /** The part of the status that concerns models, jobs and vectors. Answers from memory. */
  status(): VectorStatus {
    const { active } = this.#models;
    const nowMs = this.#engine.now().getTime();
    const recent = this.#pump.batches.filter(({ timeMs }) => timeMs > nowMs - RATE_SECONDS * 1000);
    const perSecond = recent.reduce((sum, { count }) => sum + count, 0) / RATE_SECONDS;
    const open = this.#count('open');
    const pausedHint = active && this.#models.pausedHint(active.id);
    return {
      options: MODEL_CHOICE,
      models: this.#models.list(),
      embedder: active
        ? { ok: pausedHint === null, hint: pausedHint }
        : { ok: false, hint: this.#choice.hint },
      loading: this.#choice.loading,
      vectors: active ? this.#models.vectorCount(active) : 0,
      queue: {
        open,
        dead: this.#count('dead'),
        remainingMin: open > 0 && perSecond > 0 ? Math.ceil(open / perSecond / 60) : null,
        lastError: this.#pump.lastError,
      },
      embeddingsPerSec: Math.round(perSecond * 10) / 10,
      indexBytes: this.#models.inUse().reduce((sum, { work }) => sum + (work?.index.bytes ?? 0), 0),
    };
  }

  #count(kind: 'open' | 'dead'): number {
    return this.#models.inUse().reduce((sum, { work }) => sum + (work?.jobs[kind] ?? 0), 0);
  }
}

export interface VectorStatus
  extends Pick<MemoryStatus, 'options' | 'embedder' | 'loading' | 'vectors' | 'queue' | 'embeddingsPerSec'> {
  models: MemoryModel[];
  indexBytes: number;
}
