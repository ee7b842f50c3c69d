import { attempt } from './attempt.ts';
import type { DB } from './open.ts';
import { guardRowWrite } from './outage.ts';

/** Any value except a promise. A generic function that passes a callback on to `tx` needs this constraint too. */
// biome-ignore lint/suspicious/noConfusingVoidType: callbacks without a result must be accepted.
export type NotPromise = void | null | string | number | boolean | bigint | (object & { then?: never });

/** The connections with an open transaction, each with the callbacks that wait for its commit. */
const open = new WeakMap<DB, (() => void)[]>();

/**
 * Runs `fn` in one transaction: everything it writes is kept, or nothing. A `tx` inside another one joins
 * it, without a savepoint of its own. `fn` must be synchronous, because anything it wrote after an `await` would
 * be outside the transaction. An `async` function is refused without being called.
 */
export function tx<T extends NotPromise>(db: DB, fn: () => T): T {
  if (Object.prototype.toString.call(fn) === '[object AsyncFunction]') throw new TypeError(ASYNC_REFUSAL);
  if (open.has(db)) return synchronous(fn());
  const callbacks: (() => void)[] = [];
  const result = guardRowWrite(db, () => outermost(db, fn, callbacks));
  for (const callback of callbacks) runCommitCallback(callback);
  return result;
}

/**
 * Runs `callback` after the outermost transaction has committed, and never after a rollback. Without an open
 * transaction it runs at once. Use it to emit events from code that may be called inside a transaction.
 * Callbacks run in the order of their registration. An error is logged and not thrown, since the data is stored.
 */
export function afterCommit(db: DB, callback: () => void): void {
  const callbacks = open.get(db);
  if (callbacks) callbacks.push(callback);
  else runCommitCallback(callback);
}

/** Identifies the open transaction of a connection; null without one. Each transaction has another identity. */
export function currentTransaction(db: DB): object | null {
  return open.get(db) ?? null;
}

const ASYNC_REFUSAL = 'tx: the function must not be asynchronous';

function outermost<T>(db: DB, fn: () => T, callbacks: (() => void)[]): T {
  // Takes the write lock at once: a transaction that reads first and writes later fails without waiting
  // when another process wrote in between.
  db.exec('BEGIN IMMEDIATE');
  open.set(db, callbacks);
  try {
    const result = synchronous(fn());
    open.delete(db);
    db.exec('COMMIT');
    return result;
  } catch (error) {
    open.delete(db);
    // SQLite may already have rolled back, for example when the disk is full. A second error would then hide the first.
    if (db.inTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

/** Catches a plain function that returns a promise, which cannot be recognised before the call. */
function synchronous<T>(result: T): T {
  if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function') {
    throw new TypeError(ASYNC_REFUSAL);
  }
  return result;
}

function runCommitCallback(callback: () => void): void {
  attempt('Schritt nach dem Speichern', callback);
}
