import { isRecord, listOf } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { readHook } from '../share/hook-record.ts';
import { givenIds } from './lists.ts';
import { olderWithIds } from './older.ts';
import { filledBy, storedValue } from './stored.ts';

/**
 * Names the orders among the given ids that a list of the page already has, such as the one to which an agent moves
 * those that are done. A shop sends an order again when it changes, and no agent must carry it out twice. People may
 * be able to write to the list of done ones, too. Leaves out the list `except`.
 */
export function sentAgain(
  store: Store,
  artifact: LiveArtifact,
  ids: readonly string[],
  except?: string,
): string[] {
  const { id, schema } = artifact;
  if (ids.length === 0) return [];
  const target = readHook(store, id)?.dataset;
  return Object.keys(schema.datasets).flatMap((name) => {
    const hasOrders = name === target || filledBy(store, id, name) !== null;
    if (name === except || !hasOrders) return [];
    const again = knownIds(store, artifact, name, ids).join(', ');
    return again ? [`Mit gleicher id schon in „${name}“, vielleicht noch einmal geschickt: ${again}`] : [];
  });
}

/** Returns those of the given ids that a list has, also among its older entries. */
export function knownIds(
  store: Store,
  artifact: LiveArtifact,
  name: string,
  ids: readonly string[],
): string[] {
  if (ids.length === 0) return [];
  const older = olderWithIds(store, artifact.id, name, ids).map(({ entry }) => entry);
  const entries = [...older, ...listOf(storedValue(store, artifact, name)?.value)].filter(isRecord);
  const known = new Set(givenIds(entries));
  return [...new Set(ids)].filter((id) => known.has(id));
}
