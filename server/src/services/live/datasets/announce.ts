/** Informs the viewers of a page about changes of its datasets. */

import type { ServerEventOf } from '@norv/shared/events';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import type { LiveDataset } from '@norv/shared/records/live';
import { valueStatement } from '#db/statements.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { liveSummary } from '../summary.ts';
import { isActive } from '../team.ts';
import { readDataset } from './read.ts';

export function announce(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  dataset: LiveDataset,
  bytes: number,
  { same, by }: Pick<ServerEventOf<'artifact.data'>, 'same' | 'by'> = {},
): void {
  const isLarge = bytes > LIVE_LIMITS.eventValueBytes;
  const summary = liveSummary(live, artifact);
  live.engine.emit({
    type: 'artifact.data',
    artifactId: artifact.id,
    name: dataset.name,
    dataset: isLarge ? { ...dataset, value: null, large: true } : dataset,
    // Lists hide a page whose agents are all archived, so send no summary that would make the page appear again.
    ...(isActive(live.engine.store, summary.agentId) && { summary }),
    ...(same && { same }),
    ...(by && { by }),
  });
}

/** Informs the viewers that other entries than before are kept beside the page. */
export function announceKept(live: LiveArtifacts, artifact: LiveArtifact): void {
  live.afterCommit(artifact.id, () => live.engine.emit({ type: 'artifact.updated', artifact }));
}

/** Informs the viewers that the state of a dataset's source has changed, which may also change what they can see. */
export function announceState(live: LiveArtifacts, artifact: LiveArtifact, name: string): void {
  announceStored(live, artifact, name, true);
}

/** Sends the stored state of a dataset to the viewers. `same` means that its value has not changed. */
export function announceStored(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  same?: true,
): LiveDataset {
  const dataset = readDataset(live, artifact, name);
  const sql = 'SELECT bytes FROM artifact_data WHERE artifact_id = ? AND name = ?';
  const bytes = valueStatement<number>(live.engine.store.db, sql).get(artifact.id, name) ?? 0;
  announce(live, artifact, dataset, dataset.value === null ? 0 : bytes, { same });
  return dataset;
}

/**
 * Informs the viewers that they can no longer see a dataset, because it was deleted or is missing in the new schema.
 */
export function announceRemoval(live: LiveArtifacts, artifactId: string, name: string): void {
  live.afterCommit(artifactId, () =>
    live.engine.emit({ type: 'artifact.data', artifactId, name, dataset: null }),
  );
}
