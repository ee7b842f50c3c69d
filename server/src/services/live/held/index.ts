/**
 * Entries that people made while the page also showed app data. When the app goes, they are held: a person reads them
 * first, because the page's script could have copied app data into them, and then keeps or deletes them. Until then the
 * dataset is empty for everybody, and nobody can write it.
 *
 * Entries are also held while their dataset has a source. Those without app data come back by themselves after it.
 */

import { parseJson } from '@norv/shared/json';
import type { LiveHeldDataset } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { announceRemoval, removeDataset } from '../datasets/write.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { putInto } from './kept.ts';
import { checkLate } from './late.ts';
import { deleteData, HELD_PREFIX, hasHeldData, heldNames, moveData } from './stored.ts';

/** Holds a dataset's value and history. Call it in the transaction that stores the schema. */
export function hold(live: LiveArtifacts, artifactId: string, name: string): void {
  const { store } = live.engine;
  if (hasHeldData(store, artifactId, name)) {
    // While earlier entries are held, only a source can have written the dataset.
    removeDataset(live, artifactId, name);
    return;
  }
  moveData(store, artifactId, name, HELD_PREFIX + name);
  announceRemoval(live, artifactId, name);
}

/** Returns the text with which the chat and the agent learn of held data. */
export function heldText(title: string, names: readonly string[]): string {
  const list = names.map((name) => `„${name}“`).join(', ');
  return `„${title}“: Deine Einträge in ${list} sind noch da. Öffne die Seite und übernimm sie.`;
}

/** Returns the held data with their values. Only people may read them. */
export function heldDatasets(
  { engine: { store } }: LiveArtifacts,
  { id, schema }: LiveArtifact,
): LiveHeldDataset[] {
  const rows = statement<{ value: string; updated: Timestamp }>(
    store.db,
    'SELECT value, updated FROM artifact_data WHERE artifact_id = ? AND name = ?',
  );
  return heldNames(store, id, schema).flatMap((name) => {
    const row = rows.get(id, HELD_PREFIX + name);
    return row ? [{ name, value: parseJson(row.value) ?? null, updated: row.updated }] : [];
  });
}

/**
 * Gives held data back to their dataset, or deletes them with their history. `updated` is the time of the value that
 * the person has read. Returns the data that are still held.
 */
export function decideHeld(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  { accept, updated }: { accept: boolean; updated: string },
  userId: string,
): LiveHeldDataset[] {
  const { store } = live.engine;
  const artifact = live.artifact(artifactId);
  const held = heldDatasets(live, artifact).find((dataset) => dataset.name === name);
  if (!held) throw new HttpError(409, `Über „${name}“ ist schon entschieden.`);
  if (held.updated !== updated) {
    throw new HttpError(409, `„${name}“ wurde inzwischen geändert — sieh es dir neu an.`);
  }
  // The decision itself fires no triggers, because it changes no entries.
  live.quietly(artifactId, () =>
    store.transaction(() => {
      if (accept) putInto(live, artifact, HELD_PREFIX + name, name);
      else deleteData(store, artifactId, HELD_PREFIX + name);
      store.audit('human', accept ? 'artifact.entries_kept' : 'artifact.entries_deleted', artifactId, {
        dataset: name,
        ...(!isOwner(userId) && { user: userId }),
      });
      live.afterCommit(artifactId, () => live.engine.emit({ type: 'artifact.updated', artifact }));
    }),
  );
  checkLate(live, artifactId);
  return heldDatasets(live, artifact);
}
