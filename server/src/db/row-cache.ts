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

/** Clear the cache above this size; nothing else evicts rows that are no longer listed. */
const MAX_ROWS = 5000;

/**
 * Caches the rows of a long list that are expensive to read.
 *
 * Triggers of this connection drop a row as soon as one of the tables that it depends on changes, so code that writes
 * need not know about the cache. All callers share the rows: build new records from them and never change them.
 */
export class RowCache<Row> {
  readonly #db: DB;
  readonly #source: RowSource<Row>;
  readonly #rows = new Map<string, Row>();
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
    const rows = this.#db.inTransaction ? new Map<string, Row>() : this.#current();
    const missing = ids.filter((id) => !rows.has(id));
    const read = missing.length > 0 ? this.#source.read(this.#db, missing) : [];
    for (const row of read) rows.set(this.#source.idOf(row), row);
    const found = ids.map((id) => rows.get(id)).filter((row) => row !== undefined);
    if (rows.size > MAX_ROWS) rows.clear();
    return found;
  }

  /** Returns those of the ids whose rows are not cached. */
  missing(ids: readonly string[]): string[] {
    return ids.filter((id) => !this.#rows.has(id));
  }

  #current(): Map<string, Row> {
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
