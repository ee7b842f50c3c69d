import type { DB } from '../open.ts';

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

/** All steps in order. A step's number is its place, counted from 1; what has shipped never changes. */
export const MIGRATIONS: readonly Migration[] = [];
