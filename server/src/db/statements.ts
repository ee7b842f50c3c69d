import type { Statement } from 'better-sqlite3';
import type { DB } from './open.ts';
import { guardRowWrite } from './outage.ts';

/**
 * The types of values that SQLite stores. Write flags as 0 and 1. `undefined` is excluded, because it would silently
 * become NULL.
 */
export type SqlValue = string | number | bigint | Buffer | null;

/** Values in the order of their `?`, or one object for names like `@id`. */
export type SqlParams = (SqlValue | Readonly<Record<string, SqlValue>>)[];

type Cache = WeakMap<DB, Map<string, Statement<SqlParams>>>;

const rowStatements: Cache = new WeakMap();
const valueStatements: Cache = new WeakMap();
const arrayStatements: Cache = new WeakMap();

/**
 * Returns the prepared statement for an SQL text, which is compiled once per connection. All callers with the same text
 * share it, so don't change its modes (`pluck`, `raw`, `safeIntegers`). The cache never evicts statements: pass lists
 * of varying length as one parameter, `IN (SELECT value FROM json_each(?))`.
 *
 * Write a limit that is fixed in the code into the text. SQLite compiles a statement with `LIMIT ?` anew for each call,
 * because its plan depends on the number, and that takes longer than most queries.
 */
export function statement<Row = unknown>(db: DB, sql: string): Statement<SqlParams, Row> {
  return cached(rowStatements, db, sql, () => db.prepare<SqlParams>(sql)) as Statement<SqlParams, Row>;
}

/** Like `statement`, but returns the first column instead of rows, for example a count or a list of ids. */
export function valueStatement<Value = unknown>(db: DB, sql: string): Statement<SqlParams, Value> {
  return cached(valueStatements, db, sql, () => db.prepare<SqlParams>(sql).pluck()) as Statement<
    SqlParams,
    Value
  >;
}

/**
 * Like `statement`, but returns rows as arrays. They are read twice as fast, which matters for long lists of wide rows.
 */
export function arrayStatement<Row extends unknown[]>(db: DB, sql: string): Statement<SqlParams, Row> {
  return cached(arrayStatements, db, sql, () => db.prepare<SqlParams>(sql).raw()) as Statement<
    SqlParams,
    Row
  >;
}

function cached(
  cache: Cache,
  db: DB,
  sql: string,
  prepare: () => Statement<SqlParams>,
): Statement<SqlParams> {
  let statements = cache.get(db);
  if (!statements) {
    statements = new Map();
    cache.set(db, statements);
  }
  let found = statements.get(sql);
  if (!found) {
    found = prepare();
    if (!found.readonly) watch(db, found);
    statements.set(sql, found);
  }
  return found;
}

/** Makes a write outside of a transaction report storage outages in the same way as a transaction does. */
function watch(db: DB, write: Statement<SqlParams>): void {
  const watched =
    <T>(call: (...params: SqlParams) => T) =>
    (...params: SqlParams): T =>
      db.inTransaction ? call(...params) : guardRowWrite(db, () => call(...params));
  const get = write.get.bind(write);
  // SQLite commits after the only row that `get` reads, and an error at that point would be lost.
  const getAndCommit = db.transaction(get);
  write.run = watched(write.run.bind(write));
  write.get = watched((...params) => (db.inTransaction ? get(...params) : getAndCommit(...params)));
  write.all = watched(write.all.bind(write));
}
