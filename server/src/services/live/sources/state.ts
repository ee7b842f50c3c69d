/**
 * The stored state of sources, and whether an app source may run and who can see its values. The state of an app source
 * is determined at each use, because connections and permissions can change at any time.
 *
 * Keep in mind:
 * - The daemon's own figures are computed once per person and window of 500 ms; add an event to `NORV_TRIGGERS` if it
 *   changes them.
 * - Wrap each change of a source's row in `changeSource`: while one app source isn't confirmed, the page's own app data
 *   are hidden too, and viewers have to hear when that changes.
 */

import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { appBound, expectedInterval, isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveAppSource, LiveAppSourceState, LiveDatasetSpec } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { berlinDay } from '#base/time/berlin-time.ts';
import { statement } from '#db/statements.ts';
import { dayCount, setDayCount } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { appDayKey } from '#db/store/live-artifact-keys.ts';
import type { SourceLookup } from '#services/apps/gateway/sources.ts';
import { appDatum } from '../datasets/stored.ts';
import type { LiveArtifact, LiveArtifacts } from '../index.ts';
import { pageAuthor } from '../members.ts';
import { appHash, appTools, ownEntry } from '../schema.ts';

/** The stored state of a dataset's source. */
export interface SourceRow {
  dataset: string;
  kind: 'norv' | 'app';
  /** The source as text, in the format of `sourceConfig`. */
  config: string;
  every_sec: number | null;
  status: 'ok' | 'error';
  last_error: string | null;
  /** The number of failures since the last success. */
  failures: number;
  last_run: Timestamp | null;
  /** The last successful query of an app. Null as long as the stored value is from an earlier query or connection. */
  last_ok: Timestamp | null;
  /** The fingerprint of what the person has confirmed. */
  approved_hash: string | null;
  approved_at: Timestamp | null;
  approved_version: number | null;
}

/** Returns the sources of an artifact by dataset. With `dataset`, returns only that one. */
export function sourceRows(
  store: Store,
  artifactId: string,
  dataset: string | null = null,
): Map<string, SourceRow> {
  const rows = statement<SourceRow>(
    store.db,
    `SELECT dataset, kind, config, every_sec, status, last_error, failures, last_run, last_ok, approved_hash,
       approved_at, approved_version
     FROM artifact_sources WHERE artifact_id = @artifactId AND (@dataset IS NULL OR dataset = @dataset)`,
  ).all({ artifactId, dataset });
  return new Map(rows.map((row) => [row.dataset, row]));
}

/** A dataset that gets its data from an app. */
export type AppDatasetSpec = LiveDatasetSpec & { source: LiveAppSource };

export function isAppDataset(spec: LiveDatasetSpec | undefined): spec is AppDatasetSpec {
  return spec?.source?.kind === 'app';
}

/** Returns the tool of a source if the page's maintainer may use it now, else the reason why not. */
export function resolveTool(live: LiveArtifacts, artifact: LiveArtifact, tool: string): SourceLookup {
  return toolFor(live, artifact, tool, live.maintainer(artifact));
}

function toolFor(
  { engine }: LiveArtifacts,
  { chatId }: LiveArtifact,
  tool: string,
  agentId: string,
): SourceLookup {
  return engine.apps.sourceTarget(agentId, engine.chatAppsPrincipal(chatId), tool);
}

/**
 * Returns the state of an app source. A confirmation is valid only for the confirmed page version, query, connection
 * and tool, and only while the page's people may see the connection. A tool that is merely unavailable doesn't end it.
 */
export function appState(
  artifact: LiveArtifact,
  { source, every }: AppDatasetSpec,
  row: SourceRow,
  found: SourceLookup,
): LiveAppSourceState['state'] {
  if (row.approved_hash === null) return 'pending';
  if (artifact.version > (row.approved_version ?? 0)) return 'paused';
  const isConfirmed = found.ok
    ? appHash(found.target, source, every, artifact.version) === row.approved_hash
    : !found.isPrivate;
  return isConfirmed ? row.status : 'pending';
}

/** Returns the state of a dataset's app source for the viewer. `row` is the stored state. */
export function appView(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  row: SourceRow,
): LiveAppSourceState {
  const spec = ownEntry(artifact.schema.datasets, name);
  if (!isAppDataset(spec)) throw new Error(`The dataset ${name} has no app source`);
  const { source, every = null } = spec;
  const found = resolveTool(live, artifact, source.tool);
  const target = found.ok ? found.target : null;
  const state = appState(artifact, spec, row, found);
  const pageChanged =
    state === 'paused'
      ? { version: artifact.version, by: live.agentName(pageAuthor(live.engine.store, artifact)) }
      : undefined;
  const problem = found.ok ? pageChanged && pausedText(pageChanged) : found.reason;
  return {
    state,
    ...(pageChanged && { pageChanged }),
    tool: source.tool,
    toolTitle: target?.title ?? null,
    connection: target?.connection ?? null,
    classifiedBy: target?.classifiedBy ?? null,
    input: source.input,
    pick: source.pick ?? null,
    every: expectedInterval(artifact.schema, name),
    hash: appHash(target, source, every, artifact.version),
    approvedAt: row.approved_at,
    lastRun: row.last_run,
    today: queriesToday(live, artifact.id, source.tool, found),
    maxPerDay: LIVE_LIMITS.appPerDay,
    ...(problem && { problem }),
  };
}

const pausedText = ({ version, by }: { version: number; by: string }): string =>
  `Seite geändert (v${version} von ${by}) — bestätige die Quelle neu, damit sie weiterläuft.`;

export function appAllConfirmed(live: LiveArtifacts, artifact: LiveArtifact): boolean {
  const apps = Object.entries(artifact.schema.datasets).flatMap(([name, spec]) =>
    isAppDataset(spec) ? [{ name, spec }] : [],
  );
  if (apps.length === 0) return true;
  const rows = sourceRows(live.engine.store, artifact.id);
  return apps.every(({ name, spec }) => {
    const row = rows.get(name);
    return (
      row?.kind === 'app' &&
      !isUnconfirmed({ state: appState(artifact, spec, row, resolveTool(live, artifact, spec.source.tool)) })
    );
  });
}

/**
 * Whether an agent may read a dataset's value. App data can be read by agents that may use the tool themselves. What
 * the page writes beside app sources can be read by agents that may use all tools of the page.
 */
export function appReadable(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  agentId: string | null,
): boolean {
  const { schema, id } = artifact;
  // A value that was stored for an earlier source does not tell from which connection it came.
  if (!appBound(schema, name)) return !appDatum(live.engine.store, id, name);
  if (agentId === null) return false;
  const spec = ownEntry(schema.datasets, name);
  const tools = isAppDataset(spec) ? [spec.source.tool] : [...appTools(schema)];
  return tools.every((tool) => toolFor(live, artifact, tool, agentId).ok);
}

// The daily limit applies to each tool of a connection, regardless of how many datasets use it.

function queriesKey(artifactId: string, tool: string, found: SourceLookup): string {
  return found.ok
    ? appDayKey(artifactId, found.target.connectionId, found.target.toolId)
    : appDayKey(artifactId, '-', tool);
}

export function queriesToday(
  { engine: { store, now } }: LiveArtifacts,
  artifactId: string,
  tool: string,
  found: SourceLookup,
): number {
  return dayCount(store, queriesKey(artifactId, tool, found), berlinDay(now()));
}

export function countQuery(live: LiveArtifacts, artifactId: string, tool: string, found: SourceLookup): void {
  const { store, now } = live.engine;
  const count = queriesToday(live, artifactId, tool, found) + 1;
  setDayCount(store, queriesKey(artifactId, tool, found), berlinDay(now()), count);
}
