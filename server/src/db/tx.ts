import type { DB } from './open.ts';
import { writingRows } from './outage.ts';

const open = new WeakSet<DB>();

/**
 * Runs `fn` in one transaction: everything it writes is kept, or nothing. A `tx` inside another one joins
 * it, without a savepoint of its own. `fn` must not wait for anything: other code would write into its
 * transaction meanwhile.
 */
export function tx<T>(db: DB, fn: () => T): T {
  return open.has(db) ? synchronous(fn()) : writingRows(db, () => outermost(db, fn));
}

function outermost<T>(db: DB, fn: () => T): T {
  // Takes the write lock at once: a transaction that reads first and writes later fails without waiting
  // when another process wrote in between.
  db.exec('BEGIN IMMEDIATE');
  open.add(db);
  try {
    const result = synchronous(fn());
    open.delete(db);
    db.exec('COMMIT');
    return result;
  } catch (error) {
    open.delete(db);
    // SQLite may have rolled back already (disk full, for one); a second error would hide the first.
    if (db.inTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

function synchronous<T>(result: T): T {
  if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function') {
    throw new TypeError('tx: the function must not be asynchronous');
  }
  return result;
}
