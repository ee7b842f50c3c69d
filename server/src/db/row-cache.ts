import type { DB } from './open.ts';
import { valueStatement } from './statements.ts';
import { type KeyOf, watchTable } from './watch-table.ts';

/** Describes how the rows of a list are read, and which tables they depend on. */
export interface RowSource<Row> {
  /** Part of the triggers' names. */
  name: string;
  read(db: DB, ids: readonly string[]): Row[];
  idOf(row: Row): string;
  /**
   * Every table that `read` uses, each with the SQL that finds out which cached row to drop when a row of the table
   * changes.
   */
  tables: Record<string, KeyOf>;
}

/** Up to this many rows are kept, even if they are no longer listed. */
const ALWAYS_KEPT = 5000;
/** Above that, each row is kept for this long after it was last asked for. */
const KEPT_MS = 3_600_000;

interface Entry<Row> {
  row: Row;
  /** In the milliseconds of `performance.now()`. */
  askedAt: number;
}

/**
 * Caches the rows of a long list that are expensive to read.
 *
 * Triggers of this connection drop a row as soon as one of the tables that it depends on changes, so code that writes
 * need not know about the cache. All callers share the rows: build new records from them and never change them.
 *
 * The cache has no fixed size: one that is smaller than the lists of all people together would read everything again for
 * each of them. Rows that are no longer listed are dropped after a while.
 */
export class RowCache<Row> {
  readonly #db: DB;
  readonly #source: RowSource<Row>;
  readonly #rows = new Map<string, Entry<Row>>();
  /** When unlisted rows were dropped last. */
  #droppedAt = 0;
  /**
   * SQLite's `data_version`, which changes when another connection commits: triggers see only this connection's
   * changes. Null until the first use.
   */
  #dataVersion: number | null = null;

  constructor(db: DB, source: RowSource<Row>) {
    this.#db = db;
    this.#source = source;
  }

  /** Returns the rows in the order of `ids`, without ids that have no row. Reads those that are not cached. */
  get(ids: readonly string[]): Row[] {
    // Rows read inside a transaction may be rolled back, so they bypass the cache.
    const rows = this.#db.inTransaction ? new Map<string, Entry<Row>>() : this.#current();
    const missing = ids.filter((id) => !rows.has(id));
    const read = missing.length > 0 ? this.#source.read(this.#db, missing) : [];
    for (const row of read) rows.set(this.#source.idOf(row), { row, askedAt: 0 });
    const found = askFor(rows, ids);
    this.#dropUnlisted();
    return found.map(({ row }) => row);
  }

  /** Returns those of the ids whose rows are not cached. The others stay cached until the caller gets them all. */
  missing(ids: readonly string[]): string[] {
    askFor(this.#rows, ids);
    return ids.filter((id) => !this.#rows.has(id));
  }

  #dropUnlisted(): void {
    const now = performance.now();
    if (this.#rows.size <= ALWAYS_KEPT || now - this.#droppedAt < KEPT_MS) return;
    this.#droppedAt = now;
    for (const [id, { askedAt }] of this.#rows) if (now - askedAt > KEPT_MS) this.#rows.delete(id);
  }

  #current(): Map<string, Entry<Row>> {
    if (this.#dataVersion === null) this.#watch();
    const version = valueStatement<number>(this.#db, 'SELECT * FROM pragma_data_version').get() ?? 0;
    if (version !== this.#dataVersion) this.#rows.clear();
    this.#dataVersion = version;
    return this.#rows;
  }

  #watch(): void {
    const { name, tables } = this.#source;
    for (const [table, keyOf] of Object.entries(tables)) {
      watchTable(this.#db, { name: `${name}_${table}`, table, keyOf }, (id) => void this.#rows.delete(id));
    }
  }
}

/** Returns the entries of the ids that have one, and notes that they are still listed. */
function askFor<Row>(rows: ReadonlyMap<string, Entry<Row>>, ids: readonly string[]): Entry<Row>[] {
  const askedAt = performance.now();
  return ids.flatMap((id) => {
    const entry = rows.get(id);
    if (!entry) return [];
    entry.askedAt = askedAt;
    return entry;
  });
}
