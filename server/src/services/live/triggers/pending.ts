/**
 * Pending firings: the changes for which a page's triggers will wake an agent in a moment. Each is stored with the
 * write that caused it, so that a restart loses nothing. Timers only say when to look at them.
 */

import { fields, parseJson, textsOf } from '@norv/shared/json';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';

/** The name under which a person's changes of data wait beside the triggers. No trigger can have it. */
export const EDITS = '~edits';

export interface Pending {
  /** Each reason once. */
  reasons: string[];
  /** The dataset's value before the first change. */
  base: unknown;
  /** One text for each call of the webhook, already marked as data from outside. */
  extras: string[];
  /** When the first change was made. */
  since?: string;
}

export interface NewPending {
  reason: string;
  base?: unknown;
  extra?: string | undefined;
}

/** Adds to what the trigger will fire for. Returns whether there was nothing before. */
export function addPending(
  store: Store,
  artifactId: string,
  name: string,
  { reason, base, extra }: NewPending,
  since: string,
): boolean {
  const { db } = store;
  const key = { artifactId, name };
  // Read only the reasons: the value of a large dataset would be parsed with each of many quick changes.
  const sql = `SELECT json_extract(pending, '$.reasons') FROM artifact_triggers
     WHERE artifact_id = @artifactId AND name = @name AND pending IS NOT NULL`;
  const known = valueStatement<string>(db, sql).get(key);
  if (known === undefined) {
    writePending(store, artifactId, name, {
      reasons: [reason],
      base,
      extras: extra === undefined ? [] : [extra],
      since,
    });
    return true;
  }
  const add = (path: string, text: string) =>
    statement(
      db,
      `UPDATE artifact_triggers SET pending = json_insert(pending, @path, @text)
       WHERE artifact_id = @artifactId AND name = @name`,
    ).run({ ...key, path, text });
  if (!textsOf(parseJson(known)).includes(reason)) add('$.reasons[#]', reason);
  if (extra !== undefined) add('$.extras[#]', extra);
  return false;
}

export function readPending(store: Store, artifactId: string, name: string): Pending | null {
  const stored = storedPending(store, artifactId, name);
  if (!stored) return null;
  const { reasons, base, extras, since } = stored;
  return {
    ...{ reasons: textsOf(reasons), base, extras: textsOf(extras) },
    ...(typeof since === 'string' && { since }),
  };
}

/**
 * Returns the stored fields of a trigger's pending firing, or of a person's changes (`EDITS`). Null if nothing waits.
 */
export function storedPending(
  { db }: Store,
  artifactId: string,
  name: string,
): Readonly<Record<string, unknown>> | null {
  const sql = 'SELECT pending FROM artifact_triggers WHERE artifact_id = ? AND name = ?';
  const stored = valueStatement<string | null>(db, sql).get(artifactId, name);
  return stored ? fields(parseJson(stored)) : null;
}

/** Stores a trigger's pending firing, or a person's changes (`EDITS`), in place of what waited before. */
export function writePending({ db }: Store, artifactId: string, name: string, pending: object): void {
  statement(
    db,
    `INSERT INTO artifact_triggers (artifact_id, name, pending) VALUES (?, ?, ?)
     ON CONFLICT (artifact_id, name) DO UPDATE SET pending = excluded.pending`,
  ).run(artifactId, name, JSON.stringify(pending));
}

export function removePending({ db }: Store, artifactId: string, name: string): void {
  const sql = `UPDATE artifact_triggers SET pending = NULL
    WHERE artifact_id = ? AND name = ? AND pending IS NOT NULL`;
  statement(db, sql).run(artifactId, name);
}

export function allPending({ db }: Store): { artifactId: string; name: string }[] {
  return statement<{ artifactId: string; name: string }>(
    db,
    'SELECT artifact_id AS artifactId, name FROM artifact_triggers WHERE pending IS NOT NULL',
  ).all();
}
