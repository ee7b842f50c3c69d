/** Confirms an app source for a person. The daemon then queries the app regularly without asking again. */

import type { LiveDataset } from '@norv/shared/records/live';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { announceState } from '../datasets/announce.ts';
import { checkLate } from '../held/late.ts';
import type { LiveArtifacts } from '../index.ts';
import { appHash, ownEntry } from '../schema.ts';
import { changeSource, currentDataset, secondsToWait } from './fetch.ts';
import { isAppDataset, resolveTool, sourceRows } from './state.ts';
import { queryRecord } from './sync.ts';

/**
 * Confirms an app source, which the daemon then queries regularly. `hash` is the fingerprint of what the person saw.
 * Returns the dataset after the first query.
 */
export async function approveSource(
  live: LiveArtifacts,
  artifactId: string,
  name: string,
  hash: string,
  userId: string,
): Promise<LiveDataset | null> {
  const { store, now } = live.engine;
  const artifact = live.artifact(artifactId);
  const spec = ownEntry(artifact.schema.datasets, name);
  if (!isAppDataset(spec)) throw new HttpError(404, `„${name}“ hat keine App-Quelle.`);
  const row = sourceRows(store, artifactId, name).get(name);
  if (!row) {
    const message = `Die Quelle von „${name}“ ist nicht eingerichtet — schalte das Artefakt wieder live.`;
    throw new HttpError(409, message);
  }
  const found = resolveTool(live, artifact, spec.source.tool);
  if (!found.ok) throw new HttpError(409, `Kann nicht bestätigt werden: ${found.reason}`);
  if (hash !== appHash(found.target, spec.source, spec.every, artifact.version)) {
    const message = `Die Quelle von „${name}“ oder die Seite wurde inzwischen geändert — sieh sie dir neu an.`;
    throw new HttpError(409, message);
  }
  const waitSec = secondsToWait(live, artifactId, name);
  if (waitSec > 0) {
    throw new HttpError(429, `„${name}“ wurde eben erst abgerufen — in ${waitSec} s bestätigen.`);
  }

  const { version } = artifact;
  const { toolId, classifiedBy } = found.target;
  // If the query or the connection has changed, the stored value must not be shown as the last value of the source.
  const isSameQuery =
    row.approved_hash !== null &&
    row.approved_hash === appHash(found.target, spec.source, spec.every, row.approved_version ?? 0);
  changeSource(live, artifact, name, () =>
    store.transaction(() => {
      statement(
        store.db,
        `UPDATE artifact_sources SET approved_hash = ?, approved_by = ?, approved_at = ?, approved_version = ?,
           status = 'ok', last_error = NULL, failures = 0, last_ok = CASE WHEN ? THEN last_ok END
         WHERE artifact_id = ? AND dataset = ?`,
      ).run(hash, userId, now().toISOString(), version, Number(isSameQuery), artifactId, name);
      store.audit('human', 'artifact.source_approved', artifactId, {
        ...{ dataset: name, hash, version, toolId, classifiedBy },
        ...queryRecord(live, artifact, name),
        ...(!isOwner(userId) && { user: userId }),
      });
      // True, because the first query will emit the dataset.
      return true;
    }),
  );
  checkLate(live, artifactId);
  const first = live.appFetches.start(artifactId, name);
  if (first.started) await first.done;
  else announceState(live, artifact, name);
  return currentDataset(live, artifactId, name);
}
