/** Reads, renames and deletes artifacts, and moves their files when their creator is archived. */

import { basename, join } from 'node:path';
import type { Done } from '@norv/shared/api/answers';
import type { Artifact } from '@norv/shared/records/artifact';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { readVersion, sharedFolder, writePlainly } from './files.ts';
import { normalizeTitle } from './save-rules.ts';
import type { ArtifactsEngine } from './types.ts';

const NO_ARTIFACT = 'Artefakt nicht gefunden';

export interface ArtifactContent {
  /**
   * The current record. Its `version` can differ from the one below when an older version was
   * requested.
   */
  artifact: Artifact;
  version: number;
  path: string;
  content: string;
}

export function readArtifact(
  engine: ArtifactsEngine,
  artifactId: string,
  wantedVersion?: number,
): ArtifactContent {
  const { store } = engine;
  const artifact = mustExist(engine, artifactId);
  // Anything but a positive safe integer selects the current version: undefined, 0 and 2.5 all do,
  // while 3 asks for version 3.
  const isGiven = Number.isSafeInteger(wantedVersion) && Number(wantedVersion) > 0;
  const version = isGiven ? Number(wantedVersion) : artifact.version;
  const path = store.artifactPath(artifactId, version);
  // A version without a path and a file that yields nothing both end in the same 404.
  const file = path && readVersion(engine, path);
  if (!file) throw new HttpError(404, `Version ${version} nicht gefunden`);
  return { artifact, version, path, content: file.toString('utf8') };
}

/**
 * Checks the title before it looks up the artifact, so an empty title gives 400 even for an
 * unknown id. The event and the memory index follow only after the transaction has returned a
 * renamed artifact.
 */
export function renameArtifact(engine: ArtifactsEngine, artifactId: string, newTitle: string): Artifact {
  const { store, memory } = engine;
  const title = normalizeTitle(newTitle);
  if (title === '') throw new HttpError(400, 'Titel fehlt');
  mustExist(engine, artifactId);
  // The audit entry and the new title belong to one transaction, so that neither is stored without
  // the other.
  const artifact = store.transaction(() => {
    store.audit('human', 'artifact.renamed', artifactId, { title });
    return store.renameArtifact(artifactId, title);
  });
  if (!artifact) throw new HttpError(404, NO_ARTIFACT);
  engine.emit({ type: 'artifact.updated', artifact });
  attempt('Artefakt ins Gedächtnis aufnehmen', () => memory.indexArtifact(artifactId));
  return artifact;
}

/** Deletes an artifact. Its cards stay in the chats and say so. The files and version rows are kept. */
export function removeArtifact(engine: ArtifactsEngine, artifactId: string): Done {
  const { store, memory } = engine;
  // Reads the title before the deletion, because the audit entry still needs it afterwards.
  const { title } = mustExist(engine, artifactId);
  store.transaction(() => {
    store.deleteArtifact(artifactId);
    store.audit('human', 'artifact.deleted', artifactId, { title });
  });
  attempt('Artefakt aus dem Gedächtnis entfernen', () => memory.removeSource('artifact', artifactId));
  engine.emit({ type: 'artifact.removed', artifactId });
  return { ok: true };
}

/**
 * Copies each version into the shared folder and points its row there. The old files are not
 * deleted here. A version that already lies at its target is skipped, so a repeated run does not
 * write it again.
 */
export function moveToShared(engine: ArtifactsEngine, artifactId: string): void {
  const { store } = engine;
  const folder = sharedFolder(engine, artifactId);
  for (const { version, path } of store.artifactVersionPaths(artifactId)) {
    const target = join(folder, basename(path));
    const file = path === target ? null : readVersion(engine, path);
    // A version whose file yields nothing keeps its old path, and the loop goes on with the next
    // one.
    if (!file) continue;
    // The file is written before the row changes. If writing throws, the row still points to the
    // old file.
    writePlainly(folder, target, file);
    store.setArtifactVersionPath(artifactId, version, target);
  }
}

/**
 * Turns a missing artifact into a 404, so callers can use the result without a check of their own.
 */
function mustExist({ store }: ArtifactsEngine, artifactId: string): Artifact {
  const artifact = store.artifact(artifactId);
  if (!artifact) throw new HttpError(404, NO_ARTIFACT);
  return artifact;
}
