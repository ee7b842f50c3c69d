/** Reads datasets as their readers see them: without the app data of a page whose sources are not confirmed. */

import { parseJson } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { appBound, isUnconfirmed } from '@norv/shared/live/rules';
import type { LiveAppSourceState, LiveDataset, LiveOrigin } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import type { HistoryRecord, LiveArtifact, LiveArtifacts } from '../index.ts';
import { ownEntry } from '../schema.ts';
import { fillerOf } from '../share/hook-record.ts';
import { appView, type SourceRow, sourceRows } from '../sources/state.ts';
import { freshnessOf } from '../summary.ts';
import { fillText } from './lists.ts';
import { olderCounts } from './older.ts';
import { type DataRow, readRows } from './stored.ts';

/** Returns the datasets of a live artifact in the order of its schema. With `names`, returns only those. */
export function readDatasets(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  names: readonly string[] = Object.keys(artifact.schema.datasets),
): LiveDataset[] {
  const { store } = live.engine;
  const only = names.length === 1 ? (names[0] ?? null) : null;
  const sources = sourceRows(store, artifact.id, only);
  const rows = new Map(readRows(store, artifact.id, names).map((row) => [row.name, row]));
  const state = pageState(live, artifact);
  return names.map((name) => toDataset(live, artifact, name, rows.get(name), sources.get(name), state));
}

export function readDataset(live: LiveArtifacts, artifact: LiveArtifact, name: string): LiveDataset {
  const [dataset] = ownEntry(artifact.schema.datasets, name) ? readDatasets(live, artifact, [name]) : [];
  if (!dataset) throw new HttpError(404, `Datensatz „${name}“ gibt es nicht.`);
  return dataset;
}

/** Converts a row that was just written to a dataset. */
export function datasetOf(live: LiveArtifacts, artifact: LiveArtifact, row: DataRow): LiveDataset {
  const source = sourceRows(live.engine.store, artifact.id, row.name).get(row.name);
  return toDataset(live, artifact, row.name, row, source, pageState(live, artifact));
}

/** The facts about a page that concern several of its datasets. */
interface PageState {
  allConfirmed: () => boolean;
  /** How many older entries each list has. */
  older: ReadonlyMap<string, number>;
}

function pageState(live: LiveArtifacts, artifact: LiveArtifact): PageState {
  let known: boolean | undefined;
  const allConfirmed = () => {
    known ??= live.appAllConfirmed(artifact);
    return known;
  };
  return { allConfirmed, older: olderCounts(live.engine.store, artifact.id) };
}

function toDataset(
  live: LiveArtifacts,
  artifact: LiveArtifact,
  name: string,
  row: DataRow | undefined,
  source: SourceRow | undefined,
  { allConfirmed, older }: PageState,
): LiveDataset {
  const spec = ownEntry(artifact.schema.datasets, name) ?? {};
  const isApp = spec.source?.kind === 'app';
  const app = isApp && source?.kind === 'app' ? appView(live, artifact, name, source) : undefined;
  const isBound = appBound(artifact.schema, name);
  const hidden = isApp ? !showsValue(source, app) : isBound && !allConfirmed();
  const value = row && !hidden ? (parseJson(row.value) ?? null) : null;
  const filler = row?.entered_by && fillerOf(live.engine.store, artifact.id, name, row.entered_by);
  const filling = filler && fillText(value, Buffer.byteLength(row.value), filler);
  return {
    name,
    value,
    rev: row?.rev ?? 0,
    origin: row?.origin ?? 'agent',
    actor: row?.actor ?? null,
    updated: row?.updated ?? '',
    freshness: freshnessOf(artifact.schema, name, { updated: row?.updated, source }, live.engine.now()),
    ...(spec.source && source?.last_error && { error: source.last_error }),
    ...(app && { checked: source?.last_ok ?? null, app }),
    ...((isBound || row?.app_bound === 1) && { bound: true }),
    ...(filling && { filling }),
    ...(older.has(name) && { older: older.get(name) }),
  };
}

/** Whether readers see the stored value of an app source, which stays while the app fails. */
function showsValue(row: SourceRow | undefined, app: LiveAppSourceState | undefined): boolean {
  return app !== undefined && !isUnconfirmed(app) && row?.last_ok !== null;
}

/**
 * Whether readers get null instead of the stored value. This applies to the app data of a page while one of the sources
 * that they depend on is unconfirmed. Reads no value.
 */
export function isWithheld(live: LiveArtifacts, artifact: LiveArtifact, name: string): boolean {
  if (!appBound(artifact.schema, name)) return false;
  const { source } = ownEntry(artifact.schema.datasets, name) ?? {};
  if (source?.kind !== 'app') return !live.appAllConfirmed(artifact);
  const row = sourceRows(live.engine.store, artifact.id, name).get(name);
  return row?.kind !== 'app' || !showsValue(row, appView(live, artifact, name, row));
}

/**
 * Returns a dataset's history, newest first, without what apps have filled in. What people and agents have entered on a
 * page that shows app data is included, so check first who may read it. Empty for a dataset that is not in the schema.
 */
export function datasetHistory(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  limit = 100,
): HistoryRecord[] {
  const { store } = live.engine;
  if (!ownEntry(store.artifact(artifactId)?.schema?.datasets, name)) return [];
  return statement<{ value: string; origin: LiveOrigin; actor: string | null; updated: Timestamp }>(
    store.db,
    `SELECT value, origin, actor, updated FROM artifact_data_history
     WHERE artifact_id = ? AND name = ? AND origin <> 'app' ORDER BY updated DESC, rowid DESC LIMIT ?`,
  )
    .all(artifactId, name, Math.min(Math.max(Math.trunc(limit), 1), LIVE_LIMITS.history))
    .map((entry) => ({ ...entry, value: parseJson(entry.value) ?? null }));
}
