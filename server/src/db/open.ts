import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import Database from 'better-sqlite3';
import { flushFile } from '#base/files/durable-file.ts';
import { MIGRATIONS, type Migration } from './migrations/index.ts';
import { LOCK_WAIT_MS } from './outage.ts';
import { tx } from './tx.ts';

/** An open database. The caller of `openDb` has to close it. */
export type DB = Database.Database;

/**
 * Opens a database file (or `:memory:`) and brings it to the newest schema. Throws when a step fails: the
 * file then stays at the last step that was finished, and the next opening tries again from there.
 */
export function openDb(path: string): DB {
  if (path !== ':memory:') mkdirSync(dirname(path), { recursive: true });
  const db = new Database(path);
  try {
    db.pragma('journal_mode = WAL');
    db.pragma('foreign_keys = ON');
    db.pragma(`busy_timeout = ${LOCK_WAIT_MS}`);
    if (isEmpty(db)) create(db);
    else migrate(db, path);
    return db;
  } catch (error) {
    // The caller may move the folder away now, and must not do so under an open file.
    db.close();
    throw error;
  }
}

/** The SQL files of the newest schema. The build copies the folder to the daemon's output. */
const SCHEMA = new URL('./schema/', import.meta.url);

const VERSIONS = 'CREATE TABLE IF NOT EXISTS _migrations (version INTEGER PRIMARY KEY, time TEXT NOT NULL)';

/**
 * Creates the newest schema directly instead of running all migrations. `schema.test.ts` checks that both give the same
 * result.
 */
function create(db: DB): void {
  const time = new Date().toISOString();
  tx(db, () => {
    const files = readdirSync(SCHEMA).filter((name) => name.endsWith('.sql'));
    for (const file of files) db.exec(readFileSync(new URL(file, SCHEMA), 'utf8'));
    db.exec(VERSIONS);
    const done = db.prepare('INSERT INTO _migrations (version, time) VALUES (?, ?)');
    for (let version = 1; version <= MIGRATIONS.length; version++) done.run(version, time);
    db.prepare("INSERT INTO users (id, role, created) VALUES (?, 'owner', ?)").run(OWNER_ID, time);
  });
}

function isEmpty(db: DB): boolean {
  return db.prepare('SELECT 1 FROM sqlite_master').get() === undefined;
}

function migrate(db: DB, path: string): void {
  const legacy = tableExists(db, '_migrationen') && !tableExists(db, '_migrations');
  const current = currentVersion(db, legacy ? '_migrationen' : '_migrations');
  const pending = MIGRATIONS.map((migration, i) => ({ migration, version: i + 1 })).slice(current);

  // Back up before the first migration, so that an older release can still use the copy.
  if (current > 0 && path !== ':memory:') {
    for (const { migration, version } of pending) {
      if (typeof migration === 'object' && migration.backup) backUp(db, path, version);
    }
  }

  if (legacy) {
    tx(db, () => {
      db.exec('ALTER TABLE _migrationen RENAME TO _migrations');
      db.exec('ALTER TABLE _migrations RENAME COLUMN zeit TO time');
    });
  }
  db.exec(VERSIONS);

  for (const { migration, version } of pending) apply(db, migration, version);
}

function currentVersion(db: DB, table: string): number {
  if (!tableExists(db, table)) return 0;
  const highest = db.prepare(`SELECT max(version) FROM ${table}`).pluck().get() as number | null;
  return highest ?? 0;
}

function apply(db: DB, migration: Migration, version: number): void {
  const { run, foreignKeysOff = false } =
    typeof migration === 'string' ? { run: () => db.exec(migration) } : migration;

  // SQLite ignores this pragma inside a transaction.
  if (foreignKeysOff) db.pragma('foreign_keys = OFF');
  try {
    tx(db, () => {
      run(db);
      if (foreignKeysOff) warnOfDangling(db, version);
      db.prepare('INSERT INTO _migrations (version, time) VALUES (?, ?)').run(
        version,
        new Date().toISOString(),
      );
    });
  } finally {
    if (foreignKeysOff) db.pragma('foreign_keys = ON');
  }
}

function warnOfDangling(db: DB, version: number): void {
  const { length } = db.pragma('foreign_key_check') as unknown[];
  if (length === 0) return;
  console.warn(
    `[db] Migration ${version}: ${length} Verweise ohne Ziel (waren schon vorher da, bleiben erhalten)`,
  );
}

/**
 * Copies the database before a migration. An existing copy is kept: it is from an interrupted earlier attempt and holds
 * the database before any change.
 */
function backUp(db: DB, path: string, version: number): void {
  const copy = `${path}.pre-${version}.bak`;
  if (existsSync(copy)) return;
  const unfinished = `${copy}.tmp`;
  rmSync(unfinished, { force: true });
  db.prepare('VACUUM INTO ?').run(unfinished);
  // A power cut could otherwise leave the copy's name without its content.
  flushFile(unfinished);
  renameSync(unfinished, copy);
  console.log(`[db] Sicherung vor Migration ${version}: ${copy}`);
}

function tableExists(db: DB, name: string): boolean {
  return db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined;
}
