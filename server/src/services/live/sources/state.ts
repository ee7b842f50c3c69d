import { LIVE_LIMITS } from '@norv/shared/live/limits';
import type { LiveAppSourceState } from '@norv/shared/records/live';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { LiveArtifact } from '../index.ts';
import { appHash, ownEntry } from '../schema.ts';

/** The stored state of a dataset's source. */
export interface SourceRow {
  dataset: string;
  kind: 'norv' | 'app';
  status: 'ok' | 'error';
  last_error: string | null;
  last_run: Timestamp | null;
  /** The last successful query of an app. */
  last_ok: Timestamp | null;
}

/** The sources of an artifact by dataset; only that of `dataset` when given. */
export function sourceRows(
  store: Store,
  artifactId: string,
  dataset: string | null = null,
): Map<string, SourceRow> {
  const rows = statement<SourceRow>(
    store.db,
    `SELECT dataset, kind, status, last_error, last_run, last_ok FROM artifact_sources
     WHERE artifact_id = @artifactId AND (@dataset IS NULL OR dataset = @dataset)`,
  ).all({ artifactId, dataset });
  return new Map(rows.map((row) => [row.dataset, row]));
}

/** An app source as the viewer shows it. It waits for an approval, which this version cannot take yet. */
export function pendingAppView(artifact: LiveArtifact, name: string, row: SourceRow): LiveAppSourceState {
  const { source, every = null } = ownEntry(artifact.schema.datasets, name) ?? {};
  if (source?.kind !== 'app') throw new Error(`The dataset ${name} has no app source`);
  return {
    state: 'pending',
    tool: source.tool,
    toolTitle: null,
    connection: null,
    classifiedBy: null,
    input: source.input,
    pick: source.pick ?? null,
    every,
    hash: appHash(null, source, every, artifact.version),
    approvedAt: null,
    lastRun: row.last_run,
    today: 0,
    maxPerDay: LIVE_LIMITS.appPerDay,
  };
}
