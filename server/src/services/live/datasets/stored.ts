/**
 * Reads the stored rows of datasets, whoever may see them.
 *
 * Data that people or a webhook entered stay stored when a schema leaves them out, or when a person still has to decide
 * about them (`held/`), so read `artifact_data` only by the names in the schema.
 */

import { parseJson } from '@norv/shared/json';
import { appBound } from '@norv/shared/live/rules';
import type { LiveOrigin } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { ownEntry } from '../schema.ts';

/**
 * Who has filled a dataset with what no agent can make again. People count before a webhook, because their datasets stay
 * writable for them.
 */
export type EnteredBy = 'people' | 'webhook';

export interface DataRow {
  name: string;
  /** The value as JSON text. */
  value: string;
  rev: number;
  origin: LiveOrigin;
  actor: string | null;
  updated: Timestamp;
  /**
   * Whether the value was written while the dataset contained app data. It is protected as app data until a person
   * clears it.
   */
  app_bound: number;
  /** Stays when an agent changes the data, for example to mark an order as done. */
  entered_by: EnteredBy | null;
}

export function readRows(store: Store, artifactId: string, names: readonly string[]): DataRow[] {
  return statement<DataRow>(
    store.db,
    `SELECT name, value, rev, origin, actor, updated, app_bound, entered_by FROM artifact_data
     WHERE artifact_id = ? AND name IN (SELECT value FROM json_each(?))`,
  ).all(artifactId, JSON.stringify(names));
}

/**
 * Returns a dataset's stored value, even if it is currently hidden from readers. Null if the schema does not contain
 * the dataset.
 */
export function storedValue(
  store: Store,
  { id, schema }: LiveArtifact,
  name: string,
): { value: unknown; origin: LiveOrigin } | null {
  const [row] = ownEntry(schema.datasets, name) ? readRows(store, id, [name]) : [];
  return row ? { value: parseJson(row.value) ?? null, origin: row.origin } : null;
}

/** Returns who has filled a dataset that is not empty now. An agent must have read such data before it replaces them. */
export function filledBy(store: Store, artifactId: string, name: string): EnteredBy | null {
  const sql = `SELECT entered_by FROM artifact_data WHERE artifact_id = ? AND name = ? AND value <> 'null'`;
  return valueStatement<EnteredBy | null>(store.db, sql).get(artifactId, name) ?? null;
}

/** Whether a dataset contains app data or is fed by an app. Read-only links must not show such data. */
export function appDatum(store: Store, artifactId: string, name: string): boolean {
  const sql = 'SELECT app_bound FROM artifact_data WHERE artifact_id = ? AND name = ?';
  return (
    appBound(store.artifact(artifactId)?.schema, name) ||
    valueStatement<number>(store.db, sql).get(artifactId, name) === 1
  );
}

/** Returns the names of the datasets that contain app data or are fed by an app. Reads no values. */
export function appDataNames(store: Store, { id, schema }: LiveArtifact): Set<string> {
  const sql = 'SELECT name FROM artifact_data WHERE artifact_id = ? AND app_bound = 1';
  const marked = valueStatement<string>(store.db, sql).all(id);
  return new Set([...marked, ...Object.keys(schema.datasets).filter((name) => appBound(schema, name))]);
}
