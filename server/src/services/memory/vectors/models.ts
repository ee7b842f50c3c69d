/**
 * The embedding models and their states. At most one is `active`: its vectors serve searches. A newly chosen model is
 * `building` until all chunks have its vectors, and then becomes active. The previous model stays `old` for a week, so
 * that switching back needs no new vectors.
 *
 * Vectors and jobs of models in use are kept in memory. They are loaded, queued and deleted in slices, since there may
 * be a hundred thousand of them.
 */

import { setImmediate } from 'node:timers/promises';
import type { MemoryModel } from '@norv/shared/records/memory';
import { Slices } from '#base/async/slices.ts';
import { retryUntilStored, skipDuringOutage } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Memory } from '../index.ts';
import type { ChunkPriority, MemoryEngine } from '../types.ts';
import type { Embedder } from './embedder.ts';
import { embedderOf } from './embedders/index.ts';
import { Model, type ModelRow, ModelWork } from './model.ts';
import { blobBin } from './quantize.ts';

const PAGE = 500;
const PAUSE_MS = 30_000;
const OLD_MS = 7 * 86_400_000;
/** A new model may take over although this share of the texts was permanently refused by its service. */
const REFUSED_SHARE = 0.01;
/**
 * The stored time of change of a discarded model. It is long past, so that the clean-up deletes the model even after a
 * restart.
 */
const DISCARDED = new Date(0).toISOString();

const BACKFILL: ChunkPriority = 3;

export class Models {
  /** Called when a model has new jobs. */
  onJobs: () => void = () => {};
  /** Called when another model becomes active. */
  onSwitch: () => void = () => {};

  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  /** By id, the oldest first. */
  readonly #models = new Map<string, Model>();
  /** Models whose service was unreachable, by id. An expired pause keeps its hint. */
  readonly #pauses = new Map<string, { untilMs: number; hint: string }>();
  readonly #deleting = new Set<string>();
  #isStopped = false;

  constructor(engine: MemoryEngine, memory: Memory) {
    this.#engine = engine;
    this.#memory = memory;
  }

  get active(): Model | null {
    return this.inUse().find(({ status }) => status === 'active') ?? null;
  }

  get building(): Model | null {
    return this.inUse().find(({ status }) => status === 'building') ?? null;
  }

  /** The models that get vectors for new chunks, the active one first. */
  inUse(): Model[] {
    return [...this.#models.values()]
      .filter(({ status }) => status !== 'old')
      .sort((a, b) => Number(b.status === 'active') - Number(a.status === 'active'));
  }

  /** All models for the status, the oldest first. */
  list(): MemoryModel[] {
    return [...this.#models.values()]
      .filter(({ changed }) => changed !== DISCARDED)
      .map((model) => ({
        id: model.id,
        provider: model.provider,
        name: model.name,
        dim: model.dim,
        status: model.status,
        coverage: this.#coverage(model),
        hint: this.pausedHint(model.id),
      }));
  }

  vectorCount(model: Model): number {
    if (model.work) return model.work.index.size;
    const sql = 'SELECT count(*) FROM chunk_vectors WHERE model_id = ?';
    model.storedVectors ??= valueStatement<number>(this.#engine.store.db, sql).get(model.id) ?? 0;
    return model.storedVectors;
  }

  // Pauses

  pause(modelId: string, hint: string): void {
    this.#pauses.set(modelId, { untilMs: this.#engine.now().getTime() + PAUSE_MS, hint });
  }

  endPause(modelId: string): void {
    this.#pauses.delete(modelId);
  }

  endPauses(): void {
    this.#pauses.clear();
  }

  /** Why the model's jobs are held back; null if they are not. */
  pausedHint(modelId: string): string | null {
    const pause = this.#pauses.get(modelId);
    return pause && pause.untilMs > this.#engine.now().getTime() ? pause.hint : null;
  }

  /** Why the model's service was unreachable last, even if the pause is over. */
  lastHint(modelId: string): string | null {
    return this.#pauses.get(modelId)?.hint ?? null;
  }

  // Start and changes of state

  /**
   * Reads the models, and loads the vectors of those in use. `fixed` is the embedder from the configuration, used for
   * the model with its id. The hashing model of the mock runtime finds texts that have nothing to do with a question, so
   * it is discarded once there is a real runtime.
   */
  async load(fixed: Embedder | null): Promise<void> {
    const rows = statement<ModelRow>(
      this.#engine.store.db,
      'SELECT id, provider, name, dim, status, changed FROM embedding_models ORDER BY created, rowid',
    ).all();
    for (const row of rows) {
      const embedder = fixed?.id === row.id ? fixed : embedderOf(row, this.services);
      this.#models.set(row.id, new Model(row, embedder));
    }
    const isMock = this.#engine.runtime.name === 'mock';
    for (const model of this.inUse()) {
      if (model.provider === 'test' && !isMock && model.id !== fixed?.id) this.#discard(model);
    }
    for (const model of this.inUse()) await this.#startWork(model);
  }

  /**
   * Starts using a model. It becomes active if there is no active one or with `immediate`, and is otherwise built
   * beside the active one. Any other model that is being built is discarded.
   */
  deploy(embedder: Embedder, { immediate = false } = {}): void {
    const { store, now } = this.#engine;
    const previous = this.active;
    this.dismissBuild(embedder.id);
    const known = this.#models.get(embedder.id);
    if (known) known.embedder = embedder;
    if (previous?.id === embedder.id) return;

    const status = !previous || immediate ? 'active' : 'building';
    const retired = status === 'active' ? previous : null;
    const time = now().toISOString();
    const { id, provider, name, dim, queryPrefix, documentPrefix } = embedder;
    store.transaction(() => {
      if (retired) this.#storeStatus(retired.id, 'old', time);
      statement(
        store.db,
        `INSERT INTO embedding_models (id, provider, name, dim, query_prefix, document_prefix, status, created)
         VALUES (@id, @provider, @name, @dim, @queryPrefix, @documentPrefix, @status, @time)
         ON CONFLICT (id) DO UPDATE SET status = @status, changed = @time`,
      ).run({ id, provider, name, dim, queryPrefix, documentPrefix, status, time });
      store.audit('norv', 'memory.model_deployed', id, { status });
    });
    const changed = known ? time : null;
    const model = known ?? new Model({ id, provider, name, dim, status, changed }, embedder);
    this.#models.set(id, model);
    if (retired) retire(retired, time);
    Object.assign(model, { status, changed });
    if (status === 'active') this.onSwitch();
    if (!model.work) void this.#memory.inBackground(this.#startWork(model));
  }

  /** Stops using the active model at once. Until another one is deployed, searches run on words alone. */
  retireActive(): void {
    const { active } = this;
    if (!active) return;
    const time = this.#engine.now().toISOString();
    retire(active, time);
    this.onSwitch();
    skipDuringOutage(() => this.#storeStatus(active.id, 'old', time));
  }

  /** Discards the model that is being built, unless it has this id. */
  dismissBuild(exceptId?: string): void {
    const { building } = this;
    if (!building || building.id === exceptId) return;
    this.#discard(building);
    this.endPause(building.id);
    void this.#memory.inBackground(this.#delete(building));
  }

  /**
   * Call after each batch. Makes the new model active once all chunks have its vectors. A few may be missing, because
   * texts that its service always refuses must not block the switch.
   */
  checkBuild(): void {
    const { active, building } = this;
    if (!building?.work?.isComplete) return;
    const { index, jobs } = building.work;
    const total = this.#memory.chunks.embedCount;
    const lacking = total - index.size;
    if (lacking > 0 && (jobs.open > 0 || lacking > Math.max(1, total * REFUSED_SHARE))) return;
    const { store, now } = this.#engine;
    const time = now().toISOString();
    store.transaction(() => {
      if (active) this.#storeStatus(active.id, 'old', time);
      this.#storeStatus(building.id, 'active', time);
      store.audit('norv', 'memory.model_switched', building.id, { previous: active?.id ?? null });
    });
    if (active) retire(active, time);
    Object.assign(building, { status: 'active', changed: time });
    this.onSwitch();
    console.log(`[norvd] Gedächtnis: Modell gewechselt auf ${building.id}`);
    this.#memory.changed();
  }

  /** Removes the models that have not been used for a week. */
  cleanUp(): void {
    const limit = this.#engine.now().getTime() - OLD_MS;
    for (const model of this.#models.values()) {
      const isOutdated = model.status === 'old' && Date.parse(model.changed ?? '') < limit;
      if (isOutdated && !this.#deleting.has(model.id)) void this.#memory.inBackground(this.#delete(model));
    }
  }

  /** Stops loading and deleting at the next step. */
  stop(): void {
    this.#isStopped = true;
  }

  get services() {
    return { ollamaUrl: this.#engine.daemonOptions.ollamaUrl, openAi: this.#engine.speech };
  }

  /** Stops using a model. The clean-up deletes it. */
  #discard(model: Model): void {
    const { store } = this.#engine;
    store.transaction(() => {
      this.#storeStatus(model.id, 'old', DISCARDED);
      store.audit('norv', 'memory.build_discarded', model.id, {});
    });
    retire(model, DISCARDED);
  }

  #coverage(model: Model): number {
    const total = this.#memory.chunks.embedCount;
    return total === 0 ? 1 : Math.min(1, this.vectorCount(model) / total);
  }

  #storeStatus(modelId: string, status: Model['status'], time: string): void {
    statement(this.#engine.store.db, 'UPDATE embedding_models SET status = ?, changed = ? WHERE id = ?').run(
      status,
      time,
      modelId,
    );
  }

  /**
   * Loads the vectors of a model. Resolves when searches can use them. The jobs are loaded afterwards in the
   * background.
   */
  async #startWork(model: Model): Promise<void> {
    // Growing a large index copies it, which would hold the event loop. Leave room for new chunks.
    const expected = Math.ceil(this.#memory.chunks.embedCount * 1.1) + 1000;
    const work = new ModelWork(model.dim, expected);
    model.work = work;
    /** False once the model is no longer in use or the daemon stops. Loading then ends. */
    const isCurrent = () => model.work === work && !this.#isStopped;
    await this.#eachPage<{ rowid: number; chunkId: string; bin: Buffer }>(
      `SELECT rowid, chunk_id AS chunkId, bin FROM chunk_vectors
       WHERE model_id = ? AND rowid > ? ORDER BY rowid LIMIT ${PAGE}`,
      model.id,
      isCurrent,
      ({ chunkId, bin }) => {
        if (this.#memory.chunks.get(chunkId)) work.index.add(chunkId, blobBin(bin));
      },
    );
    work.hasVectors = true;
    void this.#memory.inBackground(this.#loadJobs(model, work, isCurrent));
  }

  /** Loads the jobs, and queues the chunks that have neither vector nor job. */
  async #loadJobs(model: Model, work: ModelWork, isCurrent: () => boolean): Promise<void> {
    await this.#eachPage<JobRow>(
      `SELECT rowid, chunk_id AS chunkId, priority, attempts, next_attempt AS due, dead FROM embedding_jobs
       WHERE model_id = ? AND rowid > ? ORDER BY rowid LIMIT ${PAGE}`,
      model.id,
      isCurrent,
      ({ chunkId, priority, attempts, due, dead }) => {
        if (!this.#memory.chunks.get(chunkId) || work.jobs.has(chunkId)) return;
        const job = { chunkId, priority, attempts, dueMs: Date.parse(due) };
        if (dead) work.jobs.giveUp(job);
        else work.jobs.add(job);
      },
    );
    await this.#queueMissing(model, work, isCurrent);
    if (!isCurrent()) return;
    work.isComplete = true;
    this.onJobs();
  }

  async #eachPage<Row extends { rowid: number }>(
    sql: string,
    modelId: string,
    isCurrent: () => boolean,
    use: (row: Row) => void,
  ): Promise<void> {
    for (let last = 0; isCurrent(); ) {
      const rows = statement<Row>(this.#engine.store.db, sql).all(modelId, last);
      for (const row of rows) use(row);
      if (rows.length < PAGE) return;
      last = rows.at(-1)?.rowid ?? last;
      await setImmediate();
    }
  }

  async #queueMissing(model: Model, { index, jobs }: ModelWork, isCurrent: () => boolean): Promise<void> {
    const { store, now } = this.#engine;
    const { chunks } = this.#memory;
    const isMissing = (id: string) => chunks.get(id)?.embed === true && !index.has(id) && !jobs.has(id);
    const missing: string[] = [];
    const slices = new Slices();
    for (const { id } of chunks.all()) {
      if (isMissing(id)) missing.push(id);
      await slices.pause();
    }
    for (let start = 0; start < missing.length && isCurrent(); start += PAGE) {
      await retryUntilStored(() => {
        if (!isCurrent()) return;
        const page = missing.slice(start, start + PAGE).filter(isMissing);
        const due = now();
        store.transaction(() => {
          for (const chunkId of page) insertJob(store.db, chunkId, model.id, BACKFILL, due);
        });
        for (const chunkId of page) {
          jobs.add({ chunkId, priority: BACKFILL, attempts: 0, dueMs: due.getTime() });
        }
      });
      await setImmediate();
    }
  }

  /** Deletes a model with its vectors and jobs, unless it is used again in the meantime. */
  async #delete(model: Model): Promise<void> {
    const { db } = this.#engine.store;
    const { id, changed } = model;
    const isDiscarded = changed === DISCARDED;
    const isOld = () => model.status === 'old' && model.changed === changed && !this.#isStopped;
    this.#deleting.add(id);
    try {
      const tables = ['chunk_vectors', 'embedding_jobs', ...(isDiscarded ? [] : ['embedding_cache'])];
      for (const table of tables) {
        const lastRow = valueStatement<number | null>(db, `SELECT max(rowid) FROM ${table}`).get() ?? 0;
        for (let first = 1; first <= lastRow && isOld(); first += PAGE) {
          const sql = `DELETE FROM ${table} WHERE rowid BETWEEN ? AND ? AND model_id = ?`;
          await retryUntilStored(() => isOld() && statement(db, sql).run(first, first + PAGE - 1, id));
          await setImmediate();
        }
      }
      if (!isOld()) return;
      await retryUntilStored(() => {
        if (!isOld()) return;
        statement(db, 'DELETE FROM embedding_models WHERE id = ?').run(id);
        this.#models.delete(id);
      });
    } finally {
      this.#deleting.delete(id);
    }
  }
}

interface JobRow {
  rowid: number;
  chunkId: string;
  priority: ChunkPriority;
  attempts: number;
  due: string;
  dead: number;
}

/** Adds a job for a chunk. An existing job stays unchanged. */
export function insertJob(
  db: MemoryEngine['store']['db'],
  chunkId: string,
  modelId: string,
  priority: ChunkPriority,
  due: Date,
): void {
  statement(
    db,
    `INSERT INTO embedding_jobs (chunk_id, model_id, priority, next_attempt) VALUES (?, ?, ?, ?)
     ON CONFLICT DO NOTHING`,
  ).run(chunkId, modelId, priority, due.toISOString());
}

function retire(model: Model, time: string): void {
  const storedVectors = model.work?.index.size ?? null;
  Object.assign(model, { status: 'old', changed: time, work: null, storedVectors });
}
