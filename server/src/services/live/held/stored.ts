/**
 * Where held data are stored: beside the others, but under a name that no schema can contain. So whoever reads
 * `artifact_data` by the names of the schema passes over them.
 */

import type { LiveSchema } from '@norv/shared/records/live';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { ownEntry } from '../schema.ts';

export const HELD_PREFIX = '~held:';

export function hasHeldData(store: Store, artifactId: string, name: string): boolean {
  const sql = 'SELECT 1 FROM artifact_data WHERE artifact_id = ? AND name = ?';
  return valueStatement<number>(store.db, sql).get(artifactId, HELD_PREFIX + name) === 1;
}

/**
 * Whether a dataset waits for a person's decision. A dataset with a source does not, because the source would replace
 * the entries; they wait until a schema contains the dataset without one.
 */
export function isHeld(store: Store, { id, schema }: LiveArtifact, name: string): boolean {
  const spec = ownEntry(schema.datasets, name);
  return spec !== undefined && !spec.source && hasHeldData(store, id, name);
}

/** Returns the datasets of a schema that wait for a person's decision. */
export function heldNames(store: Store, artifactId: string, schema: LiveSchema | null): string[] {
  const names = Object.entries(schema?.datasets ?? {}).flatMap(([name, { source }]) =>
    source ? [] : [name],
  );
  return names.filter((name) => hasHeldData(store, artifactId, name));
}

/** Stores a dataset's value and history under another name. */
export function moveData(store: Store, artifactId: string, from: string, to: string): void {
  for (const table of ['artifact_data', 'artifact_data_history']) {
    const sql = `UPDATE ${table} SET name = ? WHERE artifact_id = ? AND name = ?`;
    statement(store.db, sql).run(to, artifactId, from);
  }
}

export function deleteData(store: Store, artifactId: string, name: string): void {
  for (const table of ['artifact_data', 'artifact_data_history']) {
    statement(store.db, `DELETE FROM ${table} WHERE artifact_id = ? AND name = ?`).run(artifactId, name);
  }
}
