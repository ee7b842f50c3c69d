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
}

export interface NewPending {
  reason: string;
  base?: unknown;
  extra?: string | undefined;
}

/** Adds to what the trigger will fire for. Returns whether there was nothing before. */
export function addPending(
  { db }: Store,
  artifactId: string,
  name: string,
  { reason, base, extra }: NewPending,
): boolean {
  const key = { artifactId, name };
  // Read only the reasons: the value of a large dataset would be parsed with each of many quick changes.
  const sql = `SELECT json_extract(pending, '$.reasons') FROM artifact_triggers
     WHERE artifact_id = @artifactId AND name = @name AND pending IS NOT NULL`;
  const known = valueStatement<string>(db, sql).get(key);
  if (known === undefined) {
    statement(
      db,
      `INSERT INTO artifact_triggers (artifact_id, name, pending) VALUES (@artifactId, @name, @pending)
       ON CONFLICT (artifact_id, name) DO UPDATE SET pending = excluded.pending`,
    ).run({
      ...key,
      pending: JSON.stringify({ reasons: [reason], base, extras: extra === undefined ? [] : [extra] }),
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

export function readPending({ db }: Store, artifactId: string, name: string): Pending | null {
  const sql = 'SELECT pending FROM artifact_triggers WHERE artifact_id = ? AND name = ?';
  const stored = valueStatement<string | null>(db, sql).get(artifactId, name);
  if (!stored) return null;
  const { reasons, base, extras } = fields(parseJson(stored));
  return { reasons: textsOf(reasons), base, extras: textsOf(extras) };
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
