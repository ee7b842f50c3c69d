/**
 * Older entries of a list: those of people or a webhook for which the dataset's value has no more room. They are stored
 * one by one and belong to the dataset like its value. So they move with it, can be read and changed like the entries
 * in the value, and come back into the value as soon as it has room again (`refill.ts`).
 */

import { parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import type { LiveDataset } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { HELD_PREFIX } from '../held/stored.ts';
import { jsonText } from '../text.ts';

interface OlderRow {
  nr: number;
  /** The entry as JSON text. */
  value: string;
  bytes: number;
}

export interface OlderEntry {
  nr: number;
  entry: unknown;
}

/** Returns how many older entries each stored dataset has. Reads no entries. */
export function olderCounts({ db }: Store, artifactId: string): Map<string, number> {
  const rows = statement<{ name: string; entries: number }>(
    db,
    'SELECT name, count(*) AS entries FROM artifact_older_entries WHERE artifact_id = ? GROUP BY name',
  ).all(artifactId);
  return new Map(rows.map(({ name, entries }) => [name, entries]));
}

export function hasOlder({ db }: Store, artifactId: string, name: string): boolean {
  const sql = 'SELECT 1 FROM artifact_older_entries WHERE artifact_id = ? AND name = ? LIMIT 1';
  return valueStatement<number>(db, sql).get(artifactId, name) === 1;
}

/** Returns the older entries as JSON texts, the oldest first. */
export function olderTexts({ db }: Store, artifactId: string, name: string): string[] {
  const sql = 'SELECT value FROM artifact_older_entries WHERE artifact_id = ? AND name = ? ORDER BY nr';
  return valueStatement<string>(db, sql).all(artifactId, name);
}

export const readOlder = (store: Store, artifactId: string, name: string): unknown[] =>
  olderTexts(store, artifactId, name).map((text) => parseJson(text) ?? null);

/**
 * Returns the datasets with the older entries in their lists. A page outside of the viewer needs them, because nothing
 * there says that its sums lack some.
 */
export function withOlder(store: Store, artifactId: string, datasets: readonly LiveDataset[]): LiveDataset[] {
  return datasets.map((dataset) => {
    const { name, value, older } = dataset;
    // An unreadable dataset has no list.
    if (!older || !Array.isArray(value)) return dataset;
    return { ...dataset, value: [...readOlder(store, artifactId, name), ...value] };
  });
}

/** Returns when a list last had no more room. Null if it has no older entries. */
export function olderSince({ db }: Store, artifactId: string, name: string): Timestamp | null {
  const sql = 'SELECT max(moved) FROM artifact_older_entries WHERE artifact_id = ? AND name = ?';
  return valueStatement<Timestamp | null>(db, sql).get(artifactId, name) ?? null;
}

/**
 * Stores the entries that a full list has lost. Call it in the transaction that stores the list. Throws 413 before it
 * writes anything if there is no room for more older entries, so that none is lost unseen.
 */
export function addOlder(
  { db }: Store,
  artifactId: string,
  name: string,
  removed: readonly unknown[],
  time: Timestamp,
): void {
  if (removed.length === 0) return;
  const sql = 'SELECT sum(bytes) FROM artifact_older_entries WHERE artifact_id = ? AND name = ?';
  const texts = removed.map(jsonText);
  refuseTooManyOlder(name, texts, valueStatement<number | null>(db, sql).get(artifactId, name) ?? 0);
  const insert = statement(
    db,
    'INSERT INTO artifact_older_entries (artifact_id, name, value, bytes, moved) VALUES (?, ?, ?, ?, ?)',
  );
  for (const text of texts) insert.run(artifactId, name, text, Buffer.byteLength(text), time);
}

/** Throws 413 if a dataset can't have these older entries in addition to `stored` bytes of others. */
export function refuseTooManyOlder(name: string, texts: readonly string[], stored = 0): void {
  const bytes = texts.reduce((sum, text) => sum + Buffer.byteLength(text), stored);
  if (bytes <= LIVE_LIMITS.artifactBytes) return;
  const list = name.replace(HELD_PREFIX, '');
  throw new HttpError(
    413,
    `„${list}“ ist voll, und ihre älteren Einträge sind es auch. Lösch unter „Live“ bei „Aufbewahrt“, was niemand mehr braucht.`,
  );
}

/** Removes the newest of the older entries that fit into the given room, and returns them in their order. */
export function takeNewestOlder(
  { db }: Store,
  artifactId: string,
  name: string,
  room: { entries: number; bytes: number },
): unknown[] {
  const rows = statement<OlderRow>(
    db,
    `SELECT nr, value, bytes FROM artifact_older_entries WHERE artifact_id = ? AND name = ?
     ORDER BY nr DESC LIMIT ?`,
  ).all(artifactId, name, Math.max(0, room.entries));
  // Add one byte for the comma after each entry.
  let left = room.bytes;
  const tooLong = rows.findIndex(({ bytes }) => {
    left -= bytes + 1;
    return left < 0;
  });
  const taken = tooLong < 0 ? rows : rows.slice(0, tooLong);
  for (const { nr } of taken) statement(db, DELETE_ONE).run(nr);
  return taken.reverse().map(({ value }) => parseJson(value) ?? null);
}

/** Returns the older entries with one of the given ids. */
export function olderWithIds(
  { db }: Store,
  artifactId: string,
  name: string,
  ids: readonly string[],
): OlderEntry[] {
  const rows = statement<Pick<OlderRow, 'nr' | 'value'>>(
    db,
    `SELECT nr, value FROM artifact_older_entries
     WHERE artifact_id = ? AND name = ? AND CAST(value ->> '$.id' AS TEXT) IN (SELECT value FROM json_each(?))
     ORDER BY nr`,
  ).all(artifactId, name, JSON.stringify(ids));
  return rows.map(({ nr, value }) => ({ nr, entry: parseJson(value) ?? null }));
}

/** Replaces older entries with their changed versions, in the same order. Deletes those without a changed version. */
export function replaceOlder({ db }: Store, older: readonly OlderEntry[], changed: readonly unknown[]): void {
  const update = statement(db, 'UPDATE artifact_older_entries SET value = ?, bytes = ? WHERE nr = ?');
  for (const [place, { nr }] of older.entries()) {
    const text = place < changed.length ? jsonText(changed[place]) : null;
    if (text === null) statement(db, DELETE_ONE).run(nr);
    else update.run(text, Buffer.byteLength(text), nr);
  }
}

const DELETE_ONE = 'DELETE FROM artifact_older_entries WHERE nr = ?';

export function deleteAllOlder({ db }: Store, artifactId: string, name: string): void {
  statement(db, 'DELETE FROM artifact_older_entries WHERE artifact_id = ? AND name = ?').run(
    artifactId,
    name,
  );
}
