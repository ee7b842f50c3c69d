/**
 * Determines how up to date the data of a live artifact are. Uses only times and the states of sources, never values.
 */

import { expectedInterval, freshSince, staleAt } from '@norv/shared/live/rules';
import type { Artifact } from '@norv/shared/records/artifact';
import type { LiveDatasetSpec, LiveFreshness, LiveSchema, LiveSummary } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { hasOlder } from './datasets/older.ts';
import type { LiveArtifact, LiveArtifacts } from './index.ts';
import { isActive } from './team.ts';

/** When a dataset was written, and the state of its source. */
interface DatasetState {
  /** Missing if the dataset was never written. */
  updated?: Timestamp;
  rev?: number;
  source?: { kind: string; status: string; last_ok: Timestamp | null };
}

const WORST_LAST: readonly LiveFreshness[] = ['empty', 'fresh', 'overdue', 'error'];

/** Returns the time from which the value is overdue, in epoch milliseconds. Null if it is never overdue. */
function overdueFrom(schema: LiveSchema, name: string, { updated, source }: DatasetState): number | null {
  const spec = specOf(schema, name);
  const interval = expectedInterval(schema, name);
  // The daemon's own figures change only when something happens, but older schemas may still contain an interval for
  // them.
  if (!updated || !interval || spec.source?.kind === 'norv') return null;
  const checked = spec.source && source?.kind === 'app' ? source.last_ok : null;
  return staleAt(freshSince({ updated, checked }) || updated, interval);
}

export function freshnessOf(schema: LiveSchema, name: string, state: DatasetState, now: Date): LiveFreshness {
  if (specOf(schema, name).source && state.source?.status === 'error') return 'error';
  if (!state.updated) return 'empty';
  const overdue = overdueFrom(schema, name, state);
  return overdue !== null && now.getTime() > overdue ? 'overdue' : 'fresh';
}

export function liveSummary(live: LiveArtifacts, artifact: Artifact): LiveSummary {
  const states = readStates(live.engine.store, artifact.id).get(artifact.id);
  return toSummary(live, artifact, states ?? new Map());
}

/** Returns the summaries of all live artifacts, except those whose agents are all archived. */
export function allSummaries(live: LiveArtifacts): LiveSummary[] {
  const { store } = live.engine;
  const artifacts = store.liveArtifacts();
  if (artifacts.length === 0) return [];
  const states = readStates(store, null);
  return artifacts
    .map((artifact) => toSummary(live, artifact, states.get(artifact.id) ?? new Map()))
    .filter(({ agentId }) => isActive(store, agentId));
}

function toSummary(
  live: LiveArtifacts,
  artifact: Artifact,
  states: ReadonlyMap<string, DatasetState>,
): LiveSummary {
  const schema = artifact.schema ?? { datasets: {} };
  const now = live.engine.now();
  let worst = 0;
  let firstOverdue = Number.POSITIVE_INFINITY;
  let updated: Timestamp | null = null;
  // Ignore stored datasets that the schema does not contain. They are only kept for a later schema.
  for (const name of Object.keys(schema.datasets)) {
    const state = states.get(name) ?? {};
    const freshness = freshnessOf(schema, name, state, now);
    worst = Math.max(worst, WORST_LAST.indexOf(freshness));
    if (freshness === 'fresh')
      firstOverdue = Math.min(firstOverdue, overdueFrom(schema, name, state) ?? firstOverdue);
    if (state.updated && (updated === null || state.updated > updated)) updated = state.updated;
  }
  return {
    artifactId: artifact.id,
    chatId: artifact.chatId,
    title: artifact.title,
    agentId: live.maintainer(artifact),
    pinned: artifact.pinned === true,
    freshness: WORST_LAST[worst] ?? 'empty',
    updated,
    staleAt: Number.isFinite(firstOverdue) ? new Date(firstOverdue).toISOString() : null,
  };
}

/** Returns how up to date each dataset of the schema is. Reads no values. */
export function freshnessByDataset(
  live: LiveArtifacts,
  { id, schema }: LiveArtifact,
): Map<string, LiveFreshness> {
  const now = live.engine.now();
  const states = readStates(live.engine.store, id).get(id);
  return new Map(
    Object.keys(schema.datasets).map((name) => [
      name,
      freshnessOf(schema, name, states?.get(name) ?? {}, now),
    ]),
  );
}

/** Returns a text that changes whenever readers of these datasets would see something new. Reads no values. */
export function stateKey(live: LiveArtifacts, artifact: LiveArtifact, names: readonly string[]): string {
  const now = live.engine.now();
  const states = readStates(live.engine.store, artifact.id).get(artifact.id);
  const entries = names.map((name) => {
    const state = states?.get(name) ?? {};
    const isPartial = hasOlder(live.engine.store, artifact.id, name);
    return [
      name,
      state.rev ?? 0,
      state.updated ?? '',
      freshnessOf(artifact.schema, name, state, now),
      isPartial,
    ];
  });
  return JSON.stringify([artifact.version, entries]);
}

const specOf = ({ datasets }: LiveSchema, name: string): LiveDatasetSpec =>
  (Object.hasOwn(datasets, name) ? datasets[name] : undefined) ?? {};

/** Returns the states by artifact and dataset, for one artifact or for all live ones. */
function readStates(store: Store, artifactId: string | null): Map<string, Map<string, DatasetState>> {
  const states = new Map<string, Map<string, DatasetState>>();
  const stateAt = (artifact: string, name: string): DatasetState => {
    const datasets = states.get(artifact) ?? new Map<string, DatasetState>();
    states.set(artifact, datasets);
    const state = datasets.get(name) ?? {};
    datasets.set(name, state);
    return state;
  };

  const which = artifactId === null ? ALL_LIVE : '= @artifactId';
  const written = statement<{ artifact: string; name: string; updated: Timestamp; rev: number }>(
    store.db,
    `SELECT artifact_id AS artifact, name, updated, rev FROM artifact_data WHERE artifact_id ${which}`,
  );
  const sources = statement<{
    artifact: string;
    name: string;
    kind: string;
    status: string;
    last_ok: Timestamp | null;
  }>(
    store.db,
    `SELECT artifact_id AS artifact, dataset AS name, kind, status, last_ok FROM artifact_sources
     WHERE artifact_id ${which}`,
  );
  for (const { artifact, name, updated, rev } of written.all({ artifactId })) {
    Object.assign(stateAt(artifact, name), { updated, rev });
  }
  for (const { artifact, name, ...source } of sources.all({ artifactId }))
    stateAt(artifact, name).source = source;
  return states;
}

const ALL_LIVE = 'IN (SELECT id FROM artifacts WHERE live = 1 AND deleted IS NULL)';
