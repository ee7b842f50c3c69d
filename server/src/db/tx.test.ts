/*
 * Checks what `tx` leaves in the database after success, errors and refused functions, and when
 * `afterCommit` callbacks run. The tests write keys to `heartbeat` and read them back outside the
 * transaction. Each test gets a new connection, so neither rows nor an open transaction carry
 * over.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { DB } from './open.ts';
import { statement, valueStatement } from './statements.ts';
import { testDb } from './testing.ts';
import { afterCommit, tx } from './tx.ts';

let db: DB;
beforeEach(() => {
  db = testDb();
});

const write = (key: string) =>
  statement(db, "INSERT INTO heartbeat (key, time) VALUES (?, '2026-01-01T00:00:00.000Z')").run(key);
const keys = () => valueStatement<string>(db, 'SELECT key FROM heartbeat ORDER BY key').all();

test('a transaction writes everything or nothing', () => {
  const fail = () =>
    tx(db, () => {
      write('outer');
      tx(db, () => write('inner'));
      throw new Error('stop');
    });
  expect(fail).toThrow('stop');
  expect(keys()).toEqual([]);

  expect(tx(db, () => write('next').changes)).toBe(1);
  expect(keys()).toEqual(['next']);
});

test('a nested transaction has no savepoint: catching its error keeps what it wrote', () => {
  tx(db, () => {
    try {
      // The joined `tx` passes the error on without a rollback, since only the outermost call ends
      // the transaction.
      tx(db, () => {
        write('inner');
        throw new Error('caught');
      });
    } catch {}
    write('outer');
  });
  expect(keys()).toEqual(['inner', 'outer']);
});

test('a commit that fails rolls back and frees the connection', () => {
  const dangling = () =>
    tx(db, () => {
      // Postpones the foreign key check to the commit, so the insert succeeds and `COMMIT` fails.
      // SQLite keeps the transaction open after such a failure, so `tx` has to roll back itself.
      db.pragma('defer_foreign_keys = ON');
      statement(db, "INSERT INTO group_people VALUES ('chat_none', 'usr_owner', '', NULL)").run();
    });
  expect(dangling).toThrow('FOREIGN KEY');
  expect(db.inTransaction).toBe(false);
  tx(db, () => write('next'));
  expect(keys()).toEqual(['next']);
});

test('the first error survives when SQLite has rolled back already', () => {
  const full = () =>
    tx(db, () => {
      // With the transaction already gone, another `ROLLBACK` would throw an error of its own and
      // replace `disk full`.
      db.exec('ROLLBACK');
      throw new Error('disk full');
    });
  expect(full).toThrow('disk full');
});

test('an asynchronous function is refused before it writes anything', async () => {
  // A bound copy keeps the prototype of the async function, so `tx` recognises it by the same tag
  // and does not call it.
  const waiting = async () => {
    write('before');
    await Promise.resolve();
    write('after');
  };
  // @ts-expect-error The type refuses it as well.
  expect(() => tx(db, waiting)).toThrow(TypeError);
  // @ts-expect-error The same holds inside another transaction.
  tx(db, () => expect(() => tx(db, waiting.bind(null))).toThrow(TypeError));
  // @ts-expect-error A plain function that returns a promise is rolled back.
  expect(() => tx(db, () => Promise.resolve(write('plain')))).toThrow(TypeError);
  // Gives a function that was called by mistake the time to reach its second write before the keys
  // are read.
  await new Promise(setImmediate);
  expect(keys()).toEqual([]);
});

test('commit callbacks run after the outermost commit, and never after a rollback', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const calls: string[] = [];
  const note = (name: string) => afterCommit(db, () => calls.push(db.inTransaction ? 'too early' : name));
  const fail = () => {
    throw new Error('stop');
  };
  expect(() =>
    tx(db, () => {
      tx(db, () => note('rolled back'));
      fail();
    }),
  ).toThrow('stop');
  tx(db, () => {
    tx(db, () => note('inner'));
    afterCommit(db, fail);
    // This callback opens a transaction of its own, whose callbacks run at its commit. Its note
    // therefore comes before `outer`, which still waits in the first list. The failing callback
    // before it is logged and does not stop the rest.
    afterCommit(db, () => tx(db, () => note('from a callback')));
    note('outer');
  });
  note('without a transaction');
  expect(calls).toEqual(['inner', 'from a callback', 'outer', 'without a transaction']);
  expect(log).toHaveBeenCalledOnce();
  log.mockRestore();
});
