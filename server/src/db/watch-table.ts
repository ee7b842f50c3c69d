import type { DB } from './open.ts';

/** The SQL for the key that a changed row belongs to. */
export type KeyOf = (changed: 'old' | 'new') => string;

export interface WatchedTable {
  /** Part of the triggers' names. */
  name: string;
  table: string;
  keyOf: KeyOf;
  /** Updates count only for these columns; missing: for all. */
  columns?: readonly string[] | undefined;
}

const CHANGES = { INSERT: ['new'], UPDATE: ['old', 'new'], DELETE: ['old'] } as const;

/** Several stores may share a connection. */
let watchers = 0;

/**
 * Calls `forget` with the key of every row that this connection changes, through triggers that live only in it. So a cache
 * stays right without any help of those who write. Changes of other connections are not seen: `data_version` tells of them.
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
