import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { isPackedArchive } from '#services/config/top-entries.ts';

/**
 * Reads the database of the data that an import has replaced. Null if there was none or it can't be read: damaged data are
 * the usual reason for a restore.
 */
export function readFormerDatabase<T>(archive: string, read: (db: Database.Database) => T): T | null {
  const file = join(archive, 'norv.db');
  if (!existsSync(file)) return null;
  const created = [`${file}-wal`, `${file}-shm`].filter((path) => !existsSync(path));
  try {
    const db = new Database(file, { readonly: true });
    try {
      return read(db);
    } finally {
      db.close();
    }
  } catch {
    return null;
  } finally {
    // SQLite leaves these files behind without content, because a reader may not remove them.
    for (const path of created) rmSync(path, { force: true });
  }
}

/**
 * The folders with all states that imports have replaced, the oldest one first and `archive` last. People try several
 * backups, and one that is too old knows nothing of what has happened since.
 */
export function replacedStates(archive: string): string[] {
  const folder = dirname(archive);
  if (!existsSync(folder)) return [];
  const earlier = readdirSync(folder).filter((name) => !isPackedArchive(name));
  return [...new Set([...earlier.sort().map((name) => join(folder, name)), archive])];
}
