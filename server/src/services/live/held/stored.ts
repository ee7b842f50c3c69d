/**
 * Where held data are stored: beside the others, but under a name that no schema can contain. So whoever reads
 * `artifact_data` by the names of the schema passes over them.
 */

import type { LiveSchema } from '@norv/shared/records/live';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { EnteredBy } from '../datasets/stored.ts';
import type { LiveArtifact } from '../index.ts';
import { ownEntry } from '../schema.ts';

export const HELD_PREFIX = '~held:';

export function hasHeldData(store: Store, artifactId: string, name: string): boolean {
  const sql = 'SELECT 1 FROM artifact_data WHERE artifact_id = ? AND name = ?';
  return valueStatement<number>(store.db, sql).get(artifactId, HELD_PREFIX + name) === 1;
}

/** Whether a schema contains a dataset without a source. A source would replace all entries. */
function takesEntries(schema: LiveSchema | null, name: string): boolean {
  const spec = ownEntry(schema?.datasets, name);
  return spec !== undefined && !spec.source;
}

/** Whether a dataset waits for a person's decision. */
export function isHeld(store: Store, { id, schema }: LiveArtifact, name: string): boolean {
  return takesEntries(schema, name) && hasHeldData(store, id, name);
}

/** Whether the page shows the stored entries of a dataset. */
export function isShown(store: Store, { id, schema }: LiveArtifact, name: string): boolean {
  return takesEntries(schema, name) && !hasHeldData(store, id, name);
}

/** Returns the datasets of a schema that wait for a person's decision. */
export function heldNames(store: Store, artifactId: string, schema: LiveSchema | null): string[] {
  const names = Object.keys(schema?.datasets ?? {});
  return names.filter((name) => takesEntries(schema, name) && hasHeldData(store, artifactId, name));
}

/** Returns where a stored dataset is. `kept.ts` explains the places beside the page. */
export function placeOf(
  schema: LiveSchema,
  { name, held }: Pick<StoredName, 'name' | 'held'>,
): 'page' | 'undecided' | 'kept' {
  if (held) return takesEntries(schema, name) ? 'undecided' : 'kept';
  return ownEntry(schema.datasets, name) ? 'page' : 'kept';
}

/** A stored dataset, without its value. */
export interface StoredName {
  /** The name in the schema. */
  name: string;
  /** The name under which it is stored. */
  key: string;
  held: boolean;
  app_bound: number;
  entered_by: EnteredBy | null;
  /** Whether there is nothing that somebody could miss. */
  isEmpty: boolean;
}

/** Returns all stored datasets of an artifact, also those that its schema does not contain. */
export function storedNames(store: Store, artifactId: string): StoredName[] {
  // Empty values have at most 4 bytes, so the query never reads a long value.
  const rows = statement<{ key: string; app_bound: number; entered_by: EnteredBy | null; empty: number }>(
    store.db,
    `SELECT name AS key, app_bound, entered_by,
       CASE WHEN bytes > 4 THEN 0 ELSE value IN ('null', '[]', '{}') AND NOT EXISTS (
         SELECT 1 FROM artifact_older_entries AS older
         WHERE older.artifact_id = artifact_data.artifact_id AND older.name = artifact_data.name
       ) END AS empty
     FROM artifact_data WHERE artifact_id = ? ORDER BY name`,
  ).all(artifactId);
  return rows.map(({ empty, ...row }) => {
    const held = row.key.startsWith(HELD_PREFIX);
    const name = held ? row.key.slice(HELD_PREFIX.length) : row.key;
    return { ...row, name, held, isEmpty: empty === 1 };
  });
}

/** The tables that hold a dataset's data. */
const DATA_TABLES = ['artifact_data', 'artifact_data_history', 'artifact_older_entries'];

/** Stores a dataset with all its entries and its history under another name. */
export function moveData(store: Store, artifactId: string, from: string, to: string): void {
  for (const table of DATA_TABLES) {
    const sql = `UPDATE ${table} SET name = ? WHERE artifact_id = ? AND name = ?`;
    statement(store.db, sql).run(to, artifactId, from);
  }
}

export function deleteData(store: Store, artifactId: string, name: string): void {
  for (const table of DATA_TABLES) {
    statement(store.db, `DELETE FROM ${table} WHERE artifact_id = ? AND name = ?`).run(artifactId, name);
  }
}
