/** Deletes entries of the files area, and commits the deletions in projects. */

import { basename, dirname, join } from 'node:path';
import type { DeletedFiles } from '@norv/shared/api/files';
import { errorText } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import { removeInside, statInside } from '#base/safe-fs/index.ts';
import { skipDuringOutage } from '#db/outage.ts';
import { extractPath } from '../attachments/extract.ts';
import { byRootProject, saveToHistory, type Unsaved } from './history.ts';
import { foldedNames, isStable, type Located, notFound, readNames, trimSlashes } from './path.ts';
import { Protection } from './protect.ts';
import { ATTACHMENT_ID, type FilesEngine, type Viewer } from './viewer.ts';

/** The largest number of paths in one request. Further ones are ignored. */
export const DELETED_PATHS_MAX = 500;

const HOLDS_FOREIGN = 'Darin liegen Dateien anderer Menschen — lösch deine eigenen einzeln.';
const UNCHECKED =
  'Zu viele Einträge, um zu prüfen, ob darin Dateien anderer Menschen liegen — lösch die Unterordner einzeln.';

/**
 * Deletes the paths for a person. In projects, the history gets the last state first, and an entry that it cannot take
 * stays. On a full disk, where nothing else helps, the entry is deleted without. `viewerNow` returns a new view.
 */
export async function deletePaths(
  viewerNow: () => Viewer,
  given: readonly string[],
  checkMax: number,
): Promise<DeletedFiles> {
  const paths = given.slice(0, DELETED_PATHS_MAX).map(trimSlashes);
  const unsaved = await saveToHistory(viewerNow(), deletable(viewerNow(), paths, checkMax));
  // The commits take time, in which a task may have begun or a right may have ended. So check everything again.
  const viewer = viewerNow();
  const protection = new Protection(viewer);
  const result: DeletedFiles = { deleted: [], error: [] };
  const removed: string[] = [];
  for (const path of paths) {
    try {
      const rel = deleteOne(viewer, protection, path, checkMax, unsaved);
      removed.push(rel);
      result.deleted.push(path);
      if (unsaved.has(rel)) result.withoutHistory = [...(result.withoutHistory ?? []), path];
    } catch (error) {
      result.error.push({
        path,
        reason: errorText(error),
        status: error instanceof HttpError ? error.status : 500,
      });
    }
  }
  removeExtracts(viewer, removed);
  commitDeletions(viewer, removed);
  return result;
}

/** The texts that agents have got of deleted attachments end with them. */
function removeExtracts({ engine, dataDir }: Viewer, removed: readonly string[]): void {
  for (const rel of removed) {
    if (!ATTACHMENT_ID.test(basename(dirname(rel)))) continue;
    removeInside(extractPath(join(dataDir, rel)), dataDir, engine.config.trashDir());
  }
}

/**
 * Moves an entry into the trash and deletes it there, without checking who may do that. Throws `HttpError` if the entry
 * is missing or was swapped. What arrives in the trash in its place is kept.
 */
function deleteChecked({ store, config }: FilesEngine, dataDir: string, abs: string, rel: string): void {
  const result = isStable(dataDir, rel) ? removeInside(abs, dataDir, config.trashDir()) : null;
  if (result?.status === 'removed') return;
  if (result?.status === 'missing') throw notFound();
  if (result?.status === 'kept') {
    skipDuringOutage(() => store.audit('human', 'file.delete_swapped', rel, { kept: result.kept }));
  }
  throw new HttpError(409, 'Der Ordner hat sich gerade geändert (Verknüpfung?) — nichts gelöscht.');
}

/** The paths in projects that the person may delete, with their names as they stand on disk. */
function deletable(viewer: Viewer, paths: readonly string[], checkMax: number): string[] {
  const protection = new Protection(viewer);
  return paths.flatMap((path) => {
    if (foldedNames(path)[0] !== 'projects') return [];
    try {
      return checked(viewer, protection, path, checkMax).rel;
    } catch {
      return [];
    }
  });
}

/** Finds an entry that the person may delete. Throws `HttpError` otherwise. */
function checked(viewer: Viewer, protection: Protection, path: string, checkMax: number): Located {
  const { dataDir } = viewer;
  const found = viewer.locate(path);
  const isFolder = statInside(found.abs, dataDir, dataDir)?.isDirectory();
  const refusal =
    protection.reason(found.rel) ?? (isFolder ? foreignInside(viewer, found.rel, checkMax) : null);
  if (refusal) throw new HttpError(403, refusal);
  return found;
}

/** Returns the path with its names as they stood on disk. */
function deleteOne(
  viewer: Viewer,
  protection: Protection,
  path: string,
  checkMax: number,
  unsaved: ReadonlyMap<string, Unsaved>,
): string {
  const { engine, dataDir } = viewer;
  const { abs, rel } = checked(viewer, protection, path, checkMax);
  const missing = unsaved.get(rel);
  if (missing && !missing.isFull) throw new HttpError(409, missing.reason);
  deleteChecked(engine, dataDir, abs, rel);
  // Do not fail if the log entry cannot be stored: people must be able to delete files when the disk is full.
  skipDuringOutage(() => engine.store.audit('human', 'file.deleted', rel));
  return rel;
}

/** Returns the reason for refusing a folder if it holds, or may hold, something that the person may not see. */
function foreignInside(viewer: Viewer, rel: string, checkMax: number): string | null {
  if (!viewer.engine.store.hasMembers() || viewer.ownerOf(rel)) return null;
  const isInProjects = rel.startsWith('projects/');
  const folders = isInProjects ? runFolderParents(viewer, rel) : [rel];
  let budget = checkMax;
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const name of readNames(viewer.dataDir, folder) ?? []) {
      if (budget-- <= 0) return UNCHECKED;
      const path = `${folder}/${name}`;
      if (!viewer.sees(path)) return HOLDS_FOREIGN;
      if (!isInProjects && !viewer.ownerOf(path)) folders.push(path);
    }
  }
  return null;
}

/** The `.norv/tasks` folders at or below a path. Only they hold private entries, so no project tree is walked. */
function runFolderParents(viewer: Viewer, rel: string): string[] {
  const folded = foldedNames(rel).join('/');
  const below = viewer
    .projects()
    .filter(({ foldedPath }) => `projects/${foldedPath}`.startsWith(`${folded}/`))
    .map(({ place }) => `projects/${place.path}/.norv/tasks`);
  return folded.endsWith('/.norv/tasks') ? [rel, ...below] : below;
}

/** Queues one commit per root project. Does not wait for them. */
function commitDeletions(viewer: Viewer, removed: readonly string[]): void {
  const { engine } = viewer;
  for (const [projectId, { files }] of byRootProject(viewer, removed)) {
    const paths = files.map(({ inRoot }) => inRoot);
    const message = paths.length === 1 ? `Gelöscht: ${paths[0]}` : `${paths.length} Einträge gelöscht`;
    engine.projects
      .commit(projectId, 'human', message, paths)
      .then(() => engine.emitProject(projectId))
      .catch((error) => console.warn('[norvd] Projekt nach dem Löschen melden', error));
  }
}
