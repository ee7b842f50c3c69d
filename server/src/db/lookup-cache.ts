import type { DB } from './open.ts';
import { valueStatement } from './statements.ts';
import { currentTransaction } from './tx.ts';
import { type WatchedTable, watchTable } from './watch-table.ts';

/** A lookup whose result for a key stays the same until a row of that key changes in one of its tables. */
export interface Lookup<Value> extends WatchedTable {
  /** The tables from which `read` takes its result, besides the lookup's own. */
  others?: readonly WatchedTable[];
  /** Must return plain values that nobody changes: all callers share them. */
  read: (db: DB, key: string) => Value;
}

/** Clear the cache above this size; nothing else evicts entries. */
const MAX_ENTRIES = 5000;

/**
 * Caches the results of a lookup that each turn and each event repeats many times, such as an agent or a setting.
 *
 * Triggers of this connection drop an entry as soon as its row changes, so code that writes need not know about the
 * cache. Writes of other connections are noticed at the next synchronous step. Inside a transaction nothing is added to
 * the cache, because a rollback could undo what was read.
 */
export class LookupCache<Value> {
  readonly #db: DB;
  readonly #lookup: Lookup<Value>;
  readonly #values = new Map<string, Value>();
  #isWatching = false;
  #version = 0;

  constructor(db: DB, lookup: Lookup<Value>) {
    this.#db = db;
    this.#lookup = lookup;
  }

  get(key: string): Value {
    const { inTransaction } = this.#db;
    if (!this.#isWatching) {
      // The triggers are not created in a transaction, because its rollback would remove them.
      if (inTransaction) return this.#lookup.read(this.#db, key);
      for (const watched of [this.#lookup, ...(this.#lookup.others ?? [])]) {
        watchTable(this.#db, watched, (changed) => void this.#values.delete(changed));
      }
      this.#isWatching = true;
    }
    const version = dataVersion(this.#db);
    if (version !== this.#version) this.#values.clear();
    this.#version = version;

    const known = this.#values.get(key);
    if (known !== undefined) return known;
    const value = this.#lookup.read(this.#db, key);
    if (!inTransaction) {
      if (this.#values.size >= MAX_ENTRIES) this.#values.clear();
      this.#values.set(key, value);
    }
    return value;
  }
}

/**
 * The `data_version` of each connection, with the synchronous step and the transaction in which it was last queried.
 */
const versionQueries = new WeakMap<DB, { step: object; transaction: object | null; version: number }>();

let currentStep: object | null = null;

/**
 * A number that changes when another connection has committed. It is queried once per synchronous step, so between two
 * `await`s the changes of other connections stay unseen, as if they had been written a moment later. Each transaction
 * queries it anew, because its decisions must be based on the stored rows.
 */
function dataVersion(db: DB): number {
  if (!currentStep) {
    currentStep = {};
    queueMicrotask(() => {
      currentStep = null;
    });
  }
  const transaction = currentTransaction(db);
  const last = versionQueries.get(db);
  if (last?.step === currentStep && last.transaction === transaction) return last.version;
  const version = valueStatement<number>(db, 'PRAGMA data_version').get() ?? 0;
  versionQueries.set(db, { step: currentStep, transaction, version });
  return version;
}
