/**
 * Passes on the pending firings of removed triggers. An order often comes while its agent is busy with rebuilding the
 * page, and must reach the agent also if the new schema has another name for its trigger or its dataset.
 */

import { listOf, parseJson } from '@norv/shared/json';
import type { LiveSchema } from '@norv/shared/records/live';
import { readRows } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { noteLate } from '../share/hook-record.ts';
import { readPending } from './pending.ts';

/**
 * Gives each pending firing to a trigger that watches the same dataset. Call it in the transaction that stores the
 * schema, before the state of removed triggers is deleted. `renamed` has the new names of datasets by their earlier
 * ones.
 */
export function passOnFirings(
  live: LiveArtifacts,
  { id, schema }: LiveArtifact,
  previous: LiveSchema | null,
  renamed: ReadonlyMap<string, string>,
): void {
  const { store } = live.engine;
  for (const [name, { when }] of Object.entries(previous?.triggers ?? {})) {
    const pending = ownEntry(schema.triggers, name) ? null : readPending(store, id, name);
    if (!pending || !('changed' in when)) continue;
    const dataset = renamed.get(when.dataset) ?? when.dataset;
    const { base } = pending;
    const heir = Object.entries(schema.triggers ?? {}).find(
      ([, other]) => 'changed' in other.when && other.when.dataset === dataset,
    )?.[0];
    if (heir) {
      live.pendingFirings.queue(id, heir, { reason: `${dataset} hat sich geändert`, base, byAgent: false });
    } else if (!ownEntry(schema.datasets, dataset)) {
      const [row] = readRows(store, id, [dataset]);
      noteLate(store, id, dataset, listOf(base).length, listOf(parseJson(row?.value)).length);
    }
  }
}
