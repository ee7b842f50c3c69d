/**
 * Late changes: orders and other data that came while the page did not show their dataset, or so shortly before that no
 * trigger had fired for them. The value that the triggers know is stored beside the data and moves with them. So the
 * changes reach their agent as soon as the page shows the data again, also under another name or in another list.
 */

import { listOf, parseJson } from '@norv/shared/json';
import { statement, valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { isWithheld } from '../datasets/read.ts';
import { type DataRow, readRows } from '../datasets/stored.ts';
import type { LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { isAppDataset } from '../sources/state.ts';
import { jsonText } from '../text.ts';
import { isShown } from './stored.ts';

/** Returns the value that triggers know, as JSON text. */
export const checkedText = ({ checked_value, value }: DataRow): string => checked_value ?? value;

/**
 * Returns the value that triggers know of a list that loses its oldest entries, so that no agent reads that somebody
 * has deleted them.
 */
export function withoutOldest(checked: string, count: number): string {
  return count === 0 ? checked : jsonText(listOf(parseJson(checked)).slice(count));
}

/** Notes that triggers know only the value `checked` of a dataset, so that they fire once the page shows it again. */
export function keepUnchecked({ db }: Store, artifactId: string, name: string, checked: unknown): void {
  const sql = `UPDATE artifact_data SET checked_value = ?
    WHERE artifact_id = ? AND name = ? AND checked_value IS NULL`;
  statement(db, sql).run(jsonText(checked), artifactId, name);
}

/** Checks the triggers of all pages for late changes, because a restart may have prevented an earlier check. */
export function checkAllLate(live: LiveArtifacts): void {
  const sql = 'SELECT DISTINCT artifact_id FROM artifact_data WHERE checked_value IS NOT NULL';
  for (const id of valueStatement<string>(live.engine.store.db, sql).all()) checkLate(live, id);
}

/**
 * Checks the triggers for late changes. Call it after a change that may have brought a dataset back, and outside of
 * `live.quietly`, which lets no trigger fire.
 */
export function checkLate(live: LiveArtifacts, artifactId: string): void {
  const { store } = live.engine;
  const artifact = live.findLive(artifactId);
  if (!artifact || live.quietNow(artifactId)) return;
  const sql = 'SELECT name FROM artifact_data WHERE artifact_id = ? AND checked_value IS NOT NULL';
  const names = valueStatement<string>(store.db, sql).all(artifactId);
  const shown = names.filter((name) => {
    const isOnPage = isShown(store, artifact, name) || isAppDataset(ownEntry(artifact.schema.datasets, name));
    return isOnPage && !isWithheld(live, artifact, name);
  });
  const known = 'UPDATE artifact_data SET checked_value = NULL WHERE artifact_id = ? AND name = ?';
  for (const row of readRows(store, artifactId, shown)) {
    const [value, checked] = [parseJson(row.value) ?? null, parseJson(checkedText(row)) ?? null];
    store.transaction(() => {
      statement(store.db, known).run(artifactId, row.name);
      const writer = { origin: 'webhook', actor: 'webhook' } as const;
      live.checkDatasetTriggers(artifact, row.name, value, writer, checked);
    });
  }
}
