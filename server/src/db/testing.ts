import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { MIGRATIONS } from './migrations/index.ts';
import { type DB, openDb } from './open.ts';

let newest: Buffer | undefined;

/** A fresh database in memory with the newest schema. It contains only the owner. */
export function testDb(): DB {
  newest ??= image(openDb(':memory:'));
  const db = new Database(newest);
  db.pragma('foreign_keys = ON');
  return db;
}

/** Writes a database file as a release with this schema version left it. `fill` inserts its rows. */
export function writeOldDb(path: string, version: number, fill: (db: DB) => void = () => {}): void {
  mkdirSync(dirname(path), { recursive: true });
  const db = new Database(path);
  db.pragma('foreign_keys = OFF');
  const [table, time] = version <= 30 ? ['_migrationen', 'zeit'] : ['_migrations', 'time'];
  db.exec(`CREATE TABLE ${table} (version INTEGER PRIMARY KEY, ${time} TEXT NOT NULL)`);
  for (const [i, migration] of MIGRATIONS.slice(0, version).entries()) {
    if (typeof migration === 'string') db.exec(migration);
    else migration.run(db);
    db.prepare(`INSERT INTO ${table} VALUES (?, ?)`).run(i + 1, '2025-01-01T00:00:00.000Z');
  }
  fill(db);
  db.close();
}

function image(db: DB): Buffer {
  const bytes = db.serialize();
  db.close();
  return bytes;
}
