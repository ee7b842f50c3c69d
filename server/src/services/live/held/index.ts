/**
 * Entries that people made while the page also showed app data. When the app goes, they are held: a person reads them
 * first, because the page's script could have copied app data into them, and then keeps or deletes them. Until then the
 * dataset is empty for everybody, and nobody can write it.
 *
 * Entries are also held while their dataset has a source. Those without app data come back by themselves after it.
 */

import { announceRemoval } from '../datasets/announce.ts';
import { removeDataset } from '../datasets/write.ts';
import type { LiveArtifacts } from '../index.ts';
import { HELD_PREFIX, hasHeldData, moveData } from './stored.ts';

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
