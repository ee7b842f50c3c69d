import { readdirSync, readFileSync } from 'node:fs';
import Database from 'better-sqlite3';
import type { DB } from './open.ts';

const schemaFolder = new URL('./schema/', import.meta.url);

/** A fresh database in memory with the newest schema, for tests. The owner is in it, and nobody else. */
export function testDb(): DB {
  const db = new Database(':memory:');
  db.exec(finalSchema());
  db.pragma('foreign_keys = ON');
  db.prepare("INSERT INTO users (id, role, created) VALUES ('usr_owner', 'owner', ?)").run(
    new Date().toISOString(),
  );
  return db;
}

/** The newest schema as it is written out in `schema/`: the migrations have to end there. */
export function finalSchema(): string {
  return readdirSync(schemaFolder)
    .map((file) => readFileSync(new URL(file, schemaFolder), 'utf8'))
    .join('\n');
}
