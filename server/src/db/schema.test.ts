/*
 * Checks the schema against real SQLite databases: a new one must equal a migrated one, the audit
 * tables must refuse changes, and the full-text indexes must follow their source table. For the
 * comparison, `shape` and `rows` turn each database into a plain object keyed by name, so a
 * mismatch shows up as a readable diff.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { type DB, openDb } from './open.ts';
import { testDb, writeOldDb } from './testing.ts';

test('a new database, made from schema/, is the same as one that went through all migrations', () => {
  const folder = mkdtempSync(join(tmpdir(), 'norv-schema-'));
  writeOldDb(join(folder, 'norv.db'), 0);
  const migrated = openDb(join(folder, 'norv.db'));
  onTestFinished(() => {
    // The connection is closed first, because some platforms refuse to delete a file that is still
    // open.
    migrated.close();
    rmSync(folder, { recursive: true });
  });
  const written = testDb();
  expect(shape(written)).toEqual(shape(migrated));
  expect(rows(written)).toEqual(rows(migrated));
});

test.each(['audit', 'secret_accesses'])('%s is append-only', (table) => {
  const db = testDb();
  // Both tables need a row: SQLite runs triggers once per affected row, so on an empty table
  // DELETE and UPDATE would pass without an error.
  db.exec(`
    INSERT INTO audit VALUES ('aud_1', 'human', 'test', NULL, '', NULL);
    INSERT INTO secret_accesses (id, workspace_id, actor_type, consumer_type, consumer_id, result, time)
      VALUES ('sac_1', 'ws_1', 'agent', 'test', '', 'ok', '');
  `);
  expect(() => db.exec(`DELETE FROM ${table}`)).toThrow(`${table} ist append-only`);
  expect(() => db.exec(`UPDATE ${table} SET time = 'x'`)).toThrow(`${table} ist append-only`);
});

test('full-text search ignores umlaut dots, finds parts of compound words, and forgets deleted text', () => {
  const db = testDb();
  db.exec(`INSERT INTO chunks (id, workspace_id, source_type, source_id, heading, text, hash, time)
    VALUES ('chk_1', 'ws_1', 'message', 'msg_1', 'Küche', 'Die Spülmaschinenreparatur ist bezahlt.', 'h', '')`);
  // The first query must match the heading without its dots, the second a piece from the middle of
  // "Spülmaschinenreparatur".
  const found = () => [
    db.prepare("SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH 'kuche'").all().length,
    db.prepare("SELECT rowid FROM chunks_tri WHERE chunks_tri MATCH 'maschinen'").all().length,
  ];
  expect(found()).toEqual([1, 1]);
  db.exec('DELETE FROM chunks');
  expect(found()).toEqual([0, 0]);
});

/**
 * Describes a schema without its SQL text, which changes when a table is renamed. Only checks and the expressions of
 * indexes and triggers are compared as text, because SQLite reports them nowhere else.
 */
function shape(db: DB): object {
  const objects = db
    .prepare<[], { type: string; name: string; tbl_name: string; sql: string | null }>(
      "SELECT type, name, tbl_name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
    )
    .all();
  return Object.fromEntries(
    objects.map(({ type, name, tbl_name, sql }) => {
      // Evens out quotes and spacing, so that `CHECK ( "a"  IN (1, 2) )` becomes `CHECK(a
      // IN(1,2))`. The pattern for `checks` below relies on this, as it expects no space before
      // the bracket.
      const text = (sql ?? '').replace(/["\s]+/g, ' ').replace(/\s*([(),;])\s*/g, '$1');
      if (type !== 'table' || text.includes('VIRTUAL')) return [name, { table: tbl_name, text }];
      // Indexes with origin `c` come from CREATE INDEX and are compared as objects of their own.
      // The others belong to UNIQUE or PRIMARY KEY, and their automatic names serve only to look
      // up the columns.
      const indexes = db.pragma(`index_list(${name})`) as { name: string; unique: 0 | 1; origin: string }[];
      return [
        name,
        {
          columns: db.pragma(`table_xinfo(${name})`),
          references: db.pragma(`foreign_key_list(${name})`),
          constraints: indexes
            .filter(({ origin }) => origin !== 'c')
            .map((index) => [index.unique, index.origin, db.pragma(`index_xinfo(${index.name})`)]),
          checks: text.match(/CHECK\((?:\([^()]*(?:\([^()]*\)[^()]*)*\)|[^()])*\)/g)?.sort(),
        },
      ];
    }),
  );
}

/** The rows of all tables, except times and the internal data of the full-text indexes. */
function rows(db: DB): object {
  // The type leaves out the full-text indexes: SQLite lists them as `virtual` and the tables
  // behind them as `shadow`.
  const tables = db
    .prepare<[], string>(
      "SELECT name FROM pragma_table_list WHERE type = 'table' AND name NOT LIKE 'sqlite%'",
    )
    .pluck()
    .all();
  const content = (table: string) => JSON.stringify(db.prepare(`SELECT * FROM ${table}`).all());
  // Cuts out ISO timestamps, because the two databases are filled at different moments.
  return Object.fromEntries(tables.map((table) => [table, content(table).replace(/\d{4}-[\d:.T-]+Z/g, '')]));
}
