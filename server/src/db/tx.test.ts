import { beforeEach, expect, test } from 'vitest';
import type { DB } from './open.ts';
import { statement, valueStatement } from './statements.ts';
import { testDb } from './testing.ts';
import { tx } from './tx.ts';

let db: DB;
beforeEach(() => {
  db = testDb();
});

const write = (key: string) =>
  statement(db, "INSERT INTO heartbeat (key, time) VALUES (?, '2026-01-01T00:00:00.000Z')").run(key);
const keys = () => valueStatement<string>(db, 'SELECT key FROM heartbeat ORDER BY key').all();

test('everything is written, or nothing', () => {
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

test('an inner part has no end of its own: a caught error keeps what it wrote', () => {
  tx(db, () => {
    try {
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
      db.exec('ROLLBACK');
      throw new Error('disk full');
    });
  expect(full).toThrow('disk full');
});

test('an asynchronous function is refused, and what it wrote is gone', () => {
  const waiting = async () => {
    write('async');
  };
  expect(() => tx(db, waiting)).toThrow(TypeError);
  expect(keys()).toEqual([]);
});
