/**
 * Reads and stores the rows of datasets, whoever may see them.
 *
 * Data that people or a webhook entered stay stored when a schema leaves them out, or when a person still has to decide
 * about them (`held/`), so read `artifact_data` only by the names in the schema.
 */

import { parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { appBound } from '@norv/shared/live/rules';
import type { LiveOrigin } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { ownEntry } from '../schema.ts';

const DAY_MS = 86_400_000;

/**
 * The source of entries that no agent can make again. If both people and a webhook have entered some, people count,
 * because the dataset must stay writable for them.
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
  /**
   * The source of the dataset's entries. It stays the same when an agent changes them, such as the state of an order.
   */
  entered_by: EnteredBy | null;
  /**
   * The value for which triggers were last checked, as JSON text, if the dataset has changed since. That happens only
   * while the page cannot show it. Null if triggers know the current value.
   */
  checked_value: string | null;
}

export function readRows(store: Store, artifactId: string, names: readonly string[]): DataRow[] {
  return statement<DataRow>(
    store.db,
    `SELECT name, value, rev, origin, actor, updated, app_bound, entered_by, checked_value FROM artifact_data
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

/**
 * Returns who has filled a dataset. Null if it is empty, or if only agents or sources have. An agent must have read the
 * entries of people or a webhook before it replaces them.
 */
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

/** Returns the size of all datasets of a page except one. */
export function bytesOfOthers({ db }: Store, { id, schema }: LiveArtifact, name: string): number {
  const others = Object.keys(schema.datasets).filter((other) => other !== name);
  const sum = valueStatement<number>(
    db,
    `SELECT coalesce(sum(bytes), 0) FROM artifact_data
     WHERE artifact_id = ? AND name IN (SELECT value FROM json_each(?))`,
  ).get(id, JSON.stringify(others));
  return sum ?? 0;
}

/** Stores a value, and `entry` in its history. Without an entry, the history stays as it is. */
export function storeValue(store: Store, artifactId: string, row: DataRow, entry?: string): void {
  statement(
    store.db,
    `INSERT INTO artifact_data
       (artifact_id, name, value, bytes, rev, origin, actor, updated, app_bound, entered_by, checked_value)
     VALUES
       (@artifactId, @name, @value, @bytes, @rev, @origin, @actor, @updated, @app_bound, @entered_by, @checked_value)
     ON CONFLICT (artifact_id, name) DO UPDATE SET value = excluded.value, bytes = excluded.bytes,
       rev = excluded.rev, origin = excluded.origin, actor = excluded.actor, updated = excluded.updated,
       app_bound = excluded.app_bound, entered_by = excluded.entered_by, checked_value = excluded.checked_value`,
  ).run({ ...row, artifactId, bytes: Buffer.byteLength(row.value) });
  if (entry !== undefined) addHistory(store, artifactId, { ...row, value: entry });
}

/** The author of a webhook's call whose history entry has the whole list instead of only the new entries. */
export const WHOLE_LIST = 'webhook-list';

/**
 * Stores the whole list with the webhook's last call, before somebody changes it. The calls that brought its entries may
 * have left the history, and what is deleted now could not be told from them.
 */
export function keepListOfCalls(
  { db }: Store,
  artifactId: string,
  { name, value, app_bound }: DataRow,
): void {
  statement(
    db,
    `UPDATE artifact_data_history SET value = @value, app_bound = @app_bound, actor = @actor
     WHERE origin = 'webhook' AND rowid = (
       SELECT rowid FROM artifact_data_history WHERE artifact_id = @artifactId AND name = @name
       ORDER BY updated DESC, rowid DESC LIMIT 1
     )`,
  ).run({ artifactId, name, value, app_bound, actor: WHOLE_LIST });
}

/**
 * Adds an entry to the history, and deletes entries beyond the limits of number, age and total size. The newest is
 * always kept. The age of an entry counts from its replacement: who deletes something from a list that nobody has changed
 * for months must be able to get it back.
 */
function addHistory(store: Store, artifactId: string, row: DataRow): void {
  const { name, updated } = row;
  statement(
    store.db,
    `INSERT INTO artifact_data_history (artifact_id, name, value, origin, actor, updated, app_bound)
     VALUES (@artifactId, @name, @value, @origin, @actor, @updated, @app_bound)`,
  ).run({ ...row, artifactId });
  // `octet_length` reads the size from the row's header, while `length` would read each value.
  statement(
    store.db,
    `DELETE FROM artifact_data_history WHERE rowid IN (
       SELECT entry FROM (
         SELECT rowid AS entry, lag(updated) OVER newest AS replaced, row_number() OVER newest AS position,
           sum(octet_length(value)) OVER newest AS bytes
         FROM artifact_data_history WHERE artifact_id = @artifactId AND name = @name
         WINDOW newest AS (ORDER BY updated DESC, rowid DESC ROWS UNBOUNDED PRECEDING)
       )
       WHERE position > 1 AND (position > @entries OR bytes > @bytes OR replaced < @oldest)
     )`,
  ).run({
    ...{ artifactId, name },
    entries: LIVE_LIMITS.history,
    bytes: LIVE_LIMITS.historyBytes,
    oldest: new Date(Date.parse(updated) - LIVE_LIMITS.historyDays * DAY_MS).toISOString(),
  });
}
