import { readdirSync, readFileSync } from 'node:fs';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import type { DB } from './open.ts';
import { testDb } from './testing.ts';

const folder = new URL('./schema/', import.meta.url);

test('the migrations end at the schema that is written out in schema/', () => {
  const written = new Database(':memory:');
  for (const file of readdirSync(folder)) written.exec(readFileSync(new URL(file, folder), 'utf8'));
  const migrated = testDb();
  migrated.exec('DROP TABLE _migrations');
  expect(shape(migrated)).toEqual(shape(written));
});

test.each(['audit', 'secret_accesses'])('%s is append-only', (table) => {
  const db = testDb();
  db.exec(`
    INSERT INTO audit VALUES ('aud_1', 'human', 'test', NULL, '', NULL);
    INSERT INTO secret_accesses (id, workspace_id, actor_type, consumer_type, consumer_id, result, time)
      VALUES ('sac_1', 'ws_1', 'agent', 'test', '', 'ok', '');
  `);
  expect(() => db.exec(`DELETE FROM ${table}`)).toThrow(`${table} ist append-only`);
  expect(() => db.exec(`UPDATE ${table} SET time = 'x'`)).toThrow(`${table} ist append-only`);
});

test('a piece of text is found without umlaut dots and inside compounds, until it is deleted', () => {
  const db = testDb();
  db.exec(`INSERT INTO chunks (id, workspace_id, source_type, source_id, heading, text, hash, time)
    VALUES ('chk_1', 'ws_1', 'message', 'msg_1', 'Küche', 'Die Spülmaschinenreparatur ist bezahlt.', 'h', '')`);
  const found = () => [
    db.prepare("SELECT rowid FROM chunks_fts WHERE chunks_fts MATCH 'kuche'").all().length,
    db.prepare("SELECT rowid FROM chunks_tri WHERE chunks_tri MATCH 'maschinen'").all().length,
  ];
  expect(found()).toEqual([1, 1]);
  db.exec('DELETE FROM chunks');
  expect(found()).toEqual([0, 0]);
});

/**
 * What a schema does, whatever its text looks like: renaming a table rewrites the text. Only checks and the
 * expressions of indexes and triggers stand nowhere else.
 */
function shape(db: DB): object {
  const objects = db
    .prepare<[], { type: string; name: string; tbl_name: string; sql: string | null }>(
      "SELECT type, name, tbl_name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite\\_%' ESCAPE '\\'",
    )
    .all();
  return Object.fromEntries(
    objects.map(({ type, name, tbl_name, sql }) => {
      const text = (sql ?? '').replace(/["\s]+/g, ' ').replace(/\s*([(),;])\s*/g, '$1');
      if (type !== 'table' || text.includes('VIRTUAL')) return [name, { table: tbl_name, text }];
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
