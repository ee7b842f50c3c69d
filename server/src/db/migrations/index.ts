import type { DB } from '../open.ts';
import { CURRENT } from './current.ts';
import { migrateToEnglish } from './english/index.ts';
import { migrateLegacy } from './legacy.ts';

/** One migration of the schema: an SQL script, or a function for changes that SQL can't express. */
export type Migration =
  | string
  | {
      run: (db: DB) => void;
      /** Disables foreign keys during the migration, for migrations that rebuild tables. */
      foreignKeysOff?: boolean;
      /** Writes a full copy of an existing database first. */
      backup?: boolean;
    };

/**
 * All migrations in order, numbered from 1. A released migration must never change, and must not import code that may
 * change. Add every later change as a new migration at the end.
 */
export const MIGRATIONS: readonly Migration[] = [
  ...Array.from({ length: 30 }, (_, i) => ({ run: (db: DB) => migrateLegacy(db, i + 1) })),
  { run: migrateToEnglish, foreignKeysOff: true, backup: true },
  ...CURRENT,
];
