import { setImmediate } from 'node:timers/promises';
import { retryUntilStored } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Memory } from '../index.ts';
import type { MemoryEngine } from '../types.ts';

const ROWS_MIN = 1000;
const ROWS_PER_CHUNK = 2;
const PAGE = 500;
/** Counting the rows takes some milliseconds, so not every tick does it. */
const TICKS_PER_COUNT = 12;

/** Limits the size of the stored cache of vectors. The cache avoids embedding the same text twice. */
export class VectorCache {
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  #ticks = 0;
  #isCleaning = false;
  #isStopped = false;

  constructor(engine: MemoryEngine, memory: Memory) {
    this.#engine = engine;
    this.#memory = memory;
  }

  /** Removes the rows that were not used for longest, in the background. */
  cleanUp(): void {
    if (this.#ticks++ % TICKS_PER_COUNT !== 0 || this.#isCleaning) return;
    const { db } = this.#engine.store;
    const rows = valueStatement<number>(db, 'SELECT count(*) FROM embedding_cache').get() ?? 0;
    const wanted = ROWS_PER_CHUNK * this.#memory.chunks.size;
    if (rows <= Math.max(ROWS_MIN, wanted)) return;
    this.#isCleaning = true;
    const work = this.#remove(rows - wanted).finally(() => {
      this.#isCleaning = false;
    });
    void this.#memory.inBackground(work);
  }

  stop(): void {
    this.#isStopped = true;
  }

  async #remove(count: number): Promise<void> {
    const { db } = this.#engine.store;
    for (let left = count; left > 0 && !this.#isStopped; left -= PAGE) {
      const sql = `DELETE FROM embedding_cache
        WHERE rowid IN (SELECT rowid FROM embedding_cache ORDER BY last_used LIMIT ?)`;
      await retryUntilStored(() => statement(db, sql).run(Math.min(PAGE, left)));
      await setImmediate();
    }
  }
}
