/**
 * Older entries: those of people or a webhook for which a list of the page had no more room. They are stored beside the
 * list, under a name that no schema can contain, and people find them in the menu of the page.
 */

import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { HttpError } from '#base/http-error.ts';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { type DataRow, readRows, storeValue } from '../datasets/stored.ts';
import { jsonText } from '../text.ts';
import { OLDER_PREFIX } from './stored.ts';

/** Returns the lists of an artifact that have older entries. */
export function listsWithOlder(store: Store, artifactId: string): string[] {
  const sql = 'SELECT name FROM artifact_data WHERE artifact_id = ? AND substr(name, 1, ?) = ?';
  const keys = valueStatement<string>(store.db, sql).all(artifactId, OLDER_PREFIX.length, OLDER_PREFIX);
  return keys.map((key) => key.slice(OLDER_PREFIX.length));
}

/**
 * Stores the entries that the full list `row` has lost. Call it in the transaction that stores the list. Throws 413 if
 * there is no room for more older entries, so that none is lost unseen.
 */
export function keepOlder(store: Store, artifactId: string, row: DataRow, removed: readonly unknown[]): void {
  if (removed.length === 0 || row.entered_by === null) return;
  const dataset = row.name;
  const [before] = readRows(store, artifactId, [OLDER_PREFIX + dataset]);
  const added = jsonText(removed);
  // Join the JSON texts, because parsing some megabytes with each call would hold up the daemon.
  const value = before ? `${before.value.slice(0, -1)},${added.slice(1)}` : added;
  if (Buffer.byteLength(value) > LIVE_LIMITS.artifactBytes) {
    const place = 'Lösch unter „Live“ bei „Aufbewahrt“, was niemand mehr braucht';
    throw new HttpError(413, `„${dataset}“ ist voll, und ihre älteren Einträge sind es auch. ${place}.`);
  }
  storeValue(store, artifactId, {
    ...row,
    ...{ name: OLDER_PREFIX + dataset, value, rev: (before?.rev ?? 0) + 1, checked_value: null },
  });
}
