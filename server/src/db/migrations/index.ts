import type { DB } from '../open.ts';
import { CURRENT } from './current.ts';
import { migrateToEnglish } from './english/index.ts';
import { LEGACY } from './legacy.ts';

/** One step of the schema: an SQL script, or a function where SQL does not reach. */
export type Migration =
  | string
  | {
      run: (db: DB) => void;
      /** Tables are rebuilt: references are not enforced meanwhile. */
      foreignKeysOff?: boolean;
      /** A full copy of an existing database is written first. */
      backup?: boolean;
    };

/**
 * All steps in order. A step's number is its place, counted from 1. What has shipped never changes and
 * imports nothing that does: every later change is a new step at the end.
 */
export const MIGRATIONS: readonly Migration[] = [
  ...LEGACY,
  { run: migrateToEnglish, foreignKeysOff: true, backup: true },
  ...CURRENT,
];
