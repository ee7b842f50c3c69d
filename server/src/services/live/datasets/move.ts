import { listOf } from '@norv/shared/json';
import { HttpError } from '#base/http-error.ts';
import type { LiveArtifact, LiveArtifacts, LiveWriter } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { givenEntries, givenIds, isSingle, withIds } from './lists.ts';
import { entriesInside, merged } from './merge.ts';
import { olderWithIds } from './older.ts';
import { filledBy, storedValue } from './stored.ts';
import { writeDataset } from './write.ts';

/**
 * Moves the entries with the given ids to the end of another list, also from inside a value, such as the cards of a
 * board. Both datasets change in one step, so an agent that is interrupted loses no entry. Fields that are given beside
 * an id change the entry. Throws if an id is missing, or if the other dataset is no list or has a source.
 */
export function moveEntries(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  { from, to }: { from: string; to: string },
  value: unknown,
  writer: LiveWriter,
): void {
  const { store } = live.engine;
  if (from === to) throw new HttpError(400, `Die Einträge stehen schon in „${to}“.`);
  if (ownEntry(artifact.schema.datasets, to)?.source) {
    // The source would soon replace the moved entries.
    throw new HttpError(400, `„${to}“ füllt Norvd selbst — nimm eine Liste ohne Quelle.`);
  }
  if (isSingle(storedValue(store, artifact, to)?.value)) {
    throw new HttpError(400, `„${to}“ ist keine Liste.`);
  }
  const older = olderWithIds(store, artifact.id, from, givenIds(value)).map(({ entry }) => entry);
  const stored = storedValue(store, artifact, from)?.value;
  const list = withIds([...older, ...listOf(stored)], value);
  const entries = merged(
    list.length > 0 ? list : entriesInside(stored, givenIds(value)),
    givenEntries(value),
  );
  const movesEntered = filledBy(store, artifact.id, from) !== null;
  store.transaction(() => {
    writeDataset(live, artifact.id, to, 'append', listOf(entries?.value), {
      ...writer,
      rev: undefined,
      movesEntered,
    });
    writeDataset(live, artifact.id, from, 'remove', value, writer);
  });
}
