/**
 * Makes the vectors of chunks in the background, one request at a time. Identical texts get theirs from a cache. While a
 * service is unreachable its model pauses, and no attempt is spent.
 */

import { setImmediate } from 'node:timers/promises';
import { errorText } from '@norv/shared/errors';
import { truncate } from '@norv/shared/text';
import { retryUntilStored } from '#db/outage.ts';
import { statement } from '#db/statements.ts';
import type { Memory } from '../index.ts';
import { tokens } from '../text.ts';
import type { MemoryEngine } from '../types.ts';
import { Unreachable } from './embedder.ts';
import type { Job } from './job-list.ts';
import type { Model, ModelWork } from './model.ts';
import type { Models } from './models.ts';
import { binBlob, blobBin, blobInt8, int8Blob, type Quantized, quantize } from './quantize.ts';

const BATCH = 64;
const BATCH_TOKENS = 16_000;
/** The number of jobs from which the shortest texts are chosen for a batch. */
const CANDIDATES = 2 * BATCH;
const MAX_ATTEMPTS = 6;
const RETRY_MS = 10_000;
const BACKFILL_AFTER_MS = 10_000;
const ERROR_MAX = 300;
const RECORDS_MAX = 200;

export class Pump {
  /** The time and size of the last batches, for the rate in the status. */
  readonly batches: { timeMs: number; count: number }[] = [];
  lastError: string | null = null;
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #models: Models;
  readonly #stop = new AbortController();
  #run: Promise<void> | null = null;
  #hasNewWork = false;
  #lastFreshMs = 0;
  /** Whether the last request failed for another reason than an unreachable service. */
  #hasFailed = false;

  constructor(engine: MemoryEngine, memory: Memory, models: Models) {
    this.#engine = engine;
    this.#memory = memory;
    this.#models = models;
  }

  /** Starts the work, or makes a running pass look for new jobs again. Returns at once. */
  trigger(): void {
    this.#hasNewWork = true;
    this.#run ??= this.#work()
      .catch((error) => {
        if (!this.#stop.signal.aborted) console.warn('[norvd] Gedächtnis-Arbeiter', errorText(error));
      })
      .finally(() => {
        this.#run = null;
      });
  }

  /** Pauses the back-fill for a while, so that new chunks never wait for it. */
  noteFreshChunk(): void {
    this.#lastFreshMs = this.#engine.now().getTime();
  }

  /** Whether a job could be done now. */
  isDue(): boolean {
    return this.#next() !== null;
  }

  async idle(): Promise<void> {
    this.trigger();
    while (this.#run) await this.#run;
  }

  stop(): void {
    this.#stop.abort();
  }

  async #work(): Promise<void> {
    while (this.#hasNewWork && !this.#stop.signal.aborted) {
      this.#hasNewWork = false;
      let next = this.#next();
      while (next && !this.#stop.signal.aborted) {
        const failedBefore = this.#hasFailed;
        await this.#batch(next.model, next.work, next.jobs);
        // If all vectors came from the cache, nothing above has yielded to the event loop.
        await setImmediate();
        // After two failures in a row, wait for the next tick instead of repeating requests without a pause.
        if (failedBefore && this.#hasFailed) return;
        next = this.#next();
      }
    }
  }

  #next(): { model: Model; work: ModelWork; jobs: Job[] } | null {
    const nowMs = this.#engine.now().getTime();
    const backfillAfterMs = this.#memory.config.backfillAfterMs ?? BACKFILL_AFTER_MS;
    const withBackfill = nowMs - this.#lastFreshMs >= backfillAfterMs;
    for (const model of this.#models.inUse()) {
      const { work, embedder } = model;
      if (!work?.isComplete || !embedder || this.#models.pausedHint(model.id) !== null) continue;
      const jobs = work.jobs.next(nowMs, CANDIDATES, { withBackfill });
      if (jobs.length > 0) return { model, work, jobs };
    }
    return null;
  }

  async #batch(model: Model, work: ModelWork, jobs: readonly Job[]): Promise<void> {
    const texts = chooseBatch(this.#texts(work, jobs));
    const cached = this.#cached(model.id, texts);
    const pending = texts.filter(({ hash }) => !cached.has(hash));
    const found: Found[] = texts.flatMap((text) => {
      const vector = cached.get(text.hash);
      return vector ? [{ ...text, vector, isNew: false }] : [];
    });
    if (pending.length > 0) {
      const result = await this.#embed(model, pending);
      if (result === 'unreachable') return;
      // The model may have been replaced or discarded during the request.
      if (model.work !== work) return;
      this.#hasFailed = result instanceof Error;
      if (result instanceof Error) await this.#storeFailure(model, work, pending, result);
      else found.push(...result);
    }
    await this.#store(model, work, found);
    const count = found.filter(({ isNew }) => isNew).length;
    this.batches.push({ timeMs: this.#engine.now().getTime(), count });
    if (this.batches.length > RECORDS_MAX) this.batches.shift();
    this.#models.checkBuild();
  }

  /** Embeds the texts. A returned error counts as a failed attempt of these jobs, unlike `unreachable`. */
  async #embed(model: Model, pending: readonly ChunkText[]): Promise<Found[] | Error | 'unreachable'> {
    try {
      // Mask again, because values may have come into the vault after the texts were archived.
      const { store } = this.#engine;
      const texts = pending.map(({ heading, text }) => store.mask(`${heading}\n${text}`, null));
      const vectors = await model.embedder?.embed(texts, 'document', this.#stop.signal);
      this.#models.endPause(model.id);
      return pending.map((text, i) => {
        const vector = vectors?.[i];
        if (!vector) throw new Error('Ein Vektor fehlt');
        return { ...text, vector: quantize(vector), isNew: true };
      });
    } catch (error) {
      this.#stop.signal.throwIfAborted();
      this.lastError = truncate(errorText(error), ERROR_MAX);
      if (!(error instanceof Unreachable))
        return error instanceof Error ? error : new Error(errorText(error));
      this.#models.pause(model.id, error.message);
      return 'unreachable';
    }
  }

  /** Reads the texts of jobs. Jobs whose chunk was deleted are dropped. */
  #texts({ jobs: list }: ModelWork, jobs: readonly Job[]): ChunkText[] {
    const rows = statement<Omit<ChunkText, 'job'>>(
      this.#engine.store.db,
      'SELECT id, heading, text, hash FROM chunks WHERE id IN (SELECT value FROM json_each(?))',
    ).all(JSON.stringify(jobs.map(({ chunkId }) => chunkId)));
    const rowById = new Map(rows.map((row) => [row.id, row]));
    return jobs.flatMap((job) => {
      const row = rowById.get(job.chunkId);
      if (row && this.#memory.chunks.get(job.chunkId)) return [{ ...row, job }];
      list.remove(job.chunkId);
      return [];
    });
  }

  #cached(modelId: string, texts: readonly ChunkText[]): Map<string, Quantized> {
    const rows = statement<{ hash: string; int8: Buffer; scale: number; bin: Buffer }>(
      this.#engine.store.db,
      `SELECT text_hash AS hash, int8, scale, bin FROM embedding_cache
       WHERE model_id = ? AND text_hash IN (SELECT value FROM json_each(?))`,
    ).all(modelId, JSON.stringify(texts.map(({ hash }) => hash)));
    return new Map(
      rows.map(({ hash, int8, scale, bin }) => [hash, { int8: blobInt8(int8), scale, bin: blobBin(bin) }]),
    );
  }

  /**
   * Stores the vectors. Repeats this while the disk is full, because the same texts would otherwise be paid for again.
   */
  async #store(model: Model, work: ModelWork, found: readonly Found[]): Promise<void> {
    const { store, now } = this.#engine;
    const isCurrent = ({ id }: Found) => this.#memory.chunks.get(id) !== undefined;
    await retryUntilStored(() => {
      if (model.work !== work || this.#stop.signal.aborted) return;
      const time = now().toISOString();
      const current = found.filter(isCurrent);
      store.transaction(() => {
        for (const { id, hash, vector } of current) {
          const values = { id, hash, modelId: model.id, time, scale: vector.scale };
          const blobs = { int8: int8Blob(vector.int8), bin: binBlob(vector.bin) };
          statement(store.db, STORE_VECTOR).run({ ...values, ...blobs });
          statement(store.db, STORE_CACHED).run({ ...values, ...blobs });
          statement(store.db, DELETE_JOB).run(id, model.id);
        }
      });
      for (const { id, vector } of current) work.index.add(id, vector.bin);
      for (const { id } of found) work.jobs.remove(id);
    });
  }

  async #storeFailure(
    model: Model,
    work: ModelWork,
    failed: readonly ChunkText[],
    error: Error,
  ): Promise<void> {
    const { store, now } = this.#engine;
    const nowMs = now().getTime();
    const jobs = failed.map(({ job }) => {
      const attempts = job.attempts + 1;
      return { ...job, attempts, dueMs: nowMs + 2 ** attempts * RETRY_MS };
    });
    await retryUntilStored(() => {
      if (model.work !== work) return;
      store.transaction(() => {
        for (const { chunkId, attempts, dueMs } of jobs) {
          statement(store.db, STORE_FAILURE).run({
            chunkId,
            modelId: model.id,
            attempts,
            due: new Date(dueMs).toISOString(),
            error: truncate(error.message, ERROR_MAX),
            dead: attempts >= MAX_ATTEMPTS ? 1 : 0,
          });
        }
      });
      for (const job of jobs) {
        // Chunks that were removed during the request have no job any more.
        if (!this.#memory.chunks.get(job.chunkId)) work.jobs.remove(job.chunkId);
        else if (job.attempts >= MAX_ATTEMPTS) work.jobs.giveUp(job);
        else work.jobs.add(job);
      }
    });
  }
}

interface ChunkText {
  id: string;
  heading: string;
  text: string;
  hash: string;
  job: Job;
}

interface Found extends ChunkText {
  vector: Quantized;
  /** Whether the vector was computed now instead of taken from the cache. */
  isNew: boolean;
}

/**
 * Chooses the texts for one request: new ones first, then short ones. The first text is always included, even if it is
 * too long.
 */
function chooseBatch(texts: readonly ChunkText[]): ChunkText[] {
  const sorted = texts.toSorted((a, b) => a.job.priority - b.job.priority || a.text.length - b.text.length);
  let sum = 0;
  const end = sorted.findIndex(({ heading, text }, i) => {
    sum += tokens(heading + text);
    return i > 0 && sum > BATCH_TOKENS;
  });
  return sorted.slice(0, Math.min(BATCH, end < 0 ? BATCH : end));
}

const STORE_VECTOR = `INSERT INTO chunk_vectors (chunk_id, model_id, int8, scale, bin)
  VALUES (@id, @modelId, @int8, @scale, @bin)
  ON CONFLICT (chunk_id, model_id) DO UPDATE SET int8 = @int8, scale = @scale, bin = @bin`;

const STORE_CACHED = `INSERT INTO embedding_cache (text_hash, model_id, int8, scale, bin, last_used)
  VALUES (@hash, @modelId, @int8, @scale, @bin, @time)
  ON CONFLICT (text_hash, model_id) DO UPDATE SET last_used = @time`;

const DELETE_JOB = 'DELETE FROM embedding_jobs WHERE chunk_id = ? AND model_id = ?';

const STORE_FAILURE = `UPDATE embedding_jobs SET attempts = @attempts, next_attempt = @due, error = @error, dead = @dead
  WHERE chunk_id = @chunkId AND model_id = @modelId`;
