import type { DB } from './open.ts';
import { valueStatement } from './statements.ts';
import { type KeyOf, watchTable } from './watch-table.ts';

/** Where the rows of a list come from. */
export interface RowSource<Row> {
  /** Names its triggers. */
  name: string;
  read(db: DB, ids: readonly string[]): Row[];
  idOf(row: Row): string;
  /** Every table that `read` looks into, with the SQL for the id that a changed row of it belongs to. */
  tables: Record<string, KeyOf>;
}

/** With more, all are forgotten: lists move on, and nothing else would take out what they left behind. */
const MOST_ROWS = 5000;

/**
 * The rows of a long list that are costly to put together, kept for as long as nothing changes that they are made of.
 * SQLite itself tells of each change, through triggers that live only in this connection: whoever writes has nothing
 * to think of. The rows are shared, so records are made from them anew.
 */
export class KeptRows<Row> {
  readonly #db: DB;
  readonly #source: RowSource<Row>;
  readonly #rows = new Map<string, Row>();
  /** Counts what other connections have written, of which no trigger here knows. Null before the first row. */
  #dataVersion: number | null = null;

  constructor(db: DB, source: RowSource<Row>) {
    this.#db = db;
    this.#source = source;
  }

  /** The rows in the order of the ids. */
  of(ids: readonly string[]): Row[] {
    // What a transaction shows may be rolled back.
    const rows = this.#db.inTransaction ? new Map<string, Row>() : this.#current();
    const missing = ids.filter((id) => !rows.has(id));
    const read = missing.length > 0 ? this.#source.read(this.#db, missing) : [];
    for (const row of read) rows.set(this.#source.idOf(row), row);
    const found = ids.map((id) => rows.get(id)).filter((row) => row !== undefined);
    if (rows.size > MOST_ROWS) rows.clear();
    return found;
  }

  /** Those of the ids that would have to be read. */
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
