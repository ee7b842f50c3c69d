import { listOf, parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { statement } from '#db/statements.ts';
import { isShown } from '../held/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { fillerOf, readHook } from '../share/hook-record.ts';
import { jsonText } from '../text.ts';
import { announceKept, announceStored } from './announce.ts';
import { fillText, isSingle, maxEntries, NEARLY } from './lists.ts';
import { hasOlder, takeNewestOlder } from './older.ts';
import { bytesOfOthers, readRows, storeValue } from './stored.ts';

/**
 * Brings older entries back into a list that is no longer nearly full. Call it after each change that can shorten a
 * list. The list then gets another revision, because a writer who goes on from the list that it has just stored does
 * not know the returned entries, and must not overwrite them.
 */
export function refill(live: LiveArtifacts, artifact: LiveArtifact, name: string): void {
  const { store } = live.engine;
  const { id } = artifact;
  const [row] = hasOlder(store, id, name) ? readRows(store, id, [name]) : [];
  const value = row ? parseJson(row.value) : null;
  const bytes = Buffer.byteLength(row?.value ?? '');
  const filler = row ? fillerOf(store, id, name, row.entered_by) : null;
  if (!row || isSingle(value) || fillText(value, bytes, filler) !== null) return;
  const hook = readHook(store, id);
  // Each call of such a webhook brings the whole list, and would delete the returned entries.
  if (hook?.dataset === name && hook.mode === 'set') return;

  const list = listOf(value);
  const { datasetBytes, artifactBytes } = LIVE_LIMITS;
  // Leave room, because people must be able to add entries, and other datasets to grow.
  const free =
    Math.min(datasetBytes * NEARLY, artifactBytes * NEARLY - bytesOfOthers(store, artifact, name)) - bytes;
  const entries = maxEntries(list, filler) - list.length;
  const isChanged = store.transaction(() => {
    const back = takeNewestOlder(store, id, name, { entries, bytes: free });
    if (back.length === 0) return false;
    const withBack = (text: string) => jsonText([...back, ...listOf(parseJson(text))]);
    const { checked_value: checked } = row;
    const stored = { ...row, value: withBack(row.value), checked_value: checked && withBack(checked) };
    storeValue(store, id, { ...stored, rev: row.rev + 1 });
    // No agent must take the returned entries for new ones, but the conditions that watch the list get their new state.
    live.changeFirings(id, name, (base) => [...back, ...base]);
    const writer = { origin: row.origin, actor: row.actor };
    live.quietly(id, () => live.checkDatasetTriggers(artifact, name, [...back, ...list], writer, null));
    return true;
  });
  if (!isChanged) return;
  live.afterCommit(id, () => announceStored(live, artifact, name));
  announceKept(live, artifact);
}

/**
 * Refills the lists of all pages, because the daemon may have been killed before it did, or another dataset may have
 * taken the room.
 */
export function refillAll(live: LiveArtifacts): void {
  const { db } = live.engine.store;
  const sql = 'SELECT DISTINCT artifact_id AS id, name FROM artifact_older_entries';
  for (const { id, name } of statement<{ id: string; name: string }>(db, sql).all()) {
    const artifact = live.findLive(id);
    if (artifact && isShown(live.engine.store, artifact, name)) refill(live, artifact, name);
  }
}
