import { listOf } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { givenEntries, givenIds, isSingle, withIds } from './lists.ts';
import { merged } from './merge.ts';
import { olderWithIds } from './older.ts';
import { partAt, splitName } from './part.ts';
import { filledBy, storedValue } from './stored.ts';
import { changedPart, writeDataset } from './write.ts';

/**
 * Moves the entries with the given ids to the end of another list, in the same dataset or another one. Both lists change in
 * one step, so an agent that is interrupted loses no entry. Fields that are given beside an id change the entry. Returns
 * the moved entries. Throws if an id is missing, or if the other part is no list or has a source.
 */
export function moveEntries(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { from, to }: { from: string; to: string },
  value: unknown,
  writer: LiveWriter,
): unknown[] {
  const { store } = live.engine;
  if (from === to) throw new HttpError(400, `Die Einträge stehen schon in „${to}“.`);
  const [source, target] = [splitName(from), splitName(to)];
  if (ownEntry(artifact.schema.datasets, target.dataset)?.source) {
    // The source would soon replace the moved entries.
    throw new HttpError(400, `„${to}“ füllt Norvd selbst — nimm eine Liste ohne Quelle.`);
  }
  const older = source.path
    ? []
    : olderWithIds(store, artifact.id, from, givenIds(value)).map(({ entry }) => entry);
  const part = partAt(storedValue(store, artifact, source.dataset)?.value, source.path);
  const list = [...older, ...listOf(part.value)];
  const left = changedPart(from, 'remove', isSingle(part.value) ? part.value : list, value, null);
  const moved = listOf(merged(from, withIds(list, value), givenEntries(value)).value);
  if (source.dataset === target.dataset) {
    const other = partAt(part.replacedBy(left.value), target.path);
    const longer = changedPart(to, 'append', other.value, moved, null);
    writeDataset(live, artifact.id, source.dataset, 'set', other.replacedBy(longer.value), writer);
    return moved;
  }
  const movesEntered = filledBy(store, artifact.id, source.dataset) !== null;
  store.transaction(() => {
    writeDataset(live, artifact.id, to, 'append', moved, { ...writer, movesEntered });
    writeDataset(live, artifact.id, from, 'remove', value, writer);
  });
  return moved;
}
