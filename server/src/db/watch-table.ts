import type { DB } from './open.ts';

/** Builds the SQL that yields the cache key for a changed row, from its old or its new values. */
export type KeyOf = (changed: 'old' | 'new') => string;

export interface WatchedTable {
  /** Part of the triggers' names. */
  name: string;
  table: string;
  keyOf: KeyOf;
  /** Only updates of these columns count; missing: updates of any column. */
  columns?: readonly string[] | undefined;
}

const CHANGES = { INSERT: ['new'], UPDATE: ['old', 'new'], DELETE: ['old'] } as const;

/** Makes trigger names unique, because several stores may share a connection. */
let watchers = 0;

/**
 * Calls `forget` with the key of every row that this connection changes, so that caches need no help from the code that
 * writes. The triggers are temporary and belong to this connection. To notice changes of other connections, check
 * `data_version`.
 */
export function watchTable(
  db: DB,
  { name, table, keyOf, columns }: WatchedTable,
  forget: (key: string) => void,
): void {
  const call = `forget_${name}_${++watchers}`;
  db.function(call, (key) => forget(String(key)));
  const updateOf = columns ? ` OF ${columns.join(', ')}` : '';
  const triggers = Object.entries(CHANGES).map(
    ([change, rows]) =>
      `CREATE TEMP TRIGGER ${call}_${change} AFTER ${change}${change === 'UPDATE' ? updateOf : ''} ON main.${table}
       BEGIN SELECT ${rows.map((row) => `${call}(${keyOf(row)})`).join(', ')}; END;`,
  );
  db.exec(triggers.join('\n'));
}
