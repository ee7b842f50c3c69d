/** Keeps the last state of a project's entries in its git history before they are deleted. */

import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { freeBytes, spareBytes } from '#base/files/free-space.ts';
import { GitConfigRefused, gitConfigWarning } from '#base/git/index.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { toStorageError } from '#db/outage.ts';
import { repositoryPlace } from '#services/projects/paths.ts';
import type { FilesEngine, Viewer } from './viewer.ts';

/**
 * Why an entry is not in the history, as a German sentence. `isFull` means that only room on the disk is missing: messages
 * need the last of it.
 */
export interface Unsaved {
  reason: string;
  isFull: boolean;
}

/** With less free space than this, a commit fails for want of room. Not every message of git says so. */
const COMMIT_MIN_BYTES = 1_000_000;

const FULL: Unsaved = { reason: 'Der Speicher ist voll.', isFull: true };

/** The root project of each path in the files area that lies in one, with the paths relative to its folder. */
export function byRootProject(
  viewer: Viewer,
  paths: readonly string[],
): Map<string, { slug: string; files: { rel: string; inRoot: string }[] }> {
  const roots = new Map<string, { slug: string; files: { rel: string; inRoot: string }[] }>();
  for (const rel of paths) {
    const project = viewer.projectToPath(rel);
    const slug = project && repositoryPlace(project.place.path).rootSlug;
    const root = slug ? viewer.projectToPath(`projects/${slug}`) : null;
    if (!slug || !root) continue;
    const { files } = roots.get(root.place.id) ?? { files: [] };
    roots.set(root.place.id, { slug, files: [...files, { rel, inRoot: rel.split('/').slice(2).join('/') }] });
  }
  return roots;
}

/**
 * Commits the current state of the entries. Returns those for which that failed. Entries outside of projects, and those
 * that `.gitignore` excludes, have no history.
 */
export async function saveToHistory(
  viewer: Viewer,
  paths: readonly string[],
): Promise<ReadonlyMap<string, Unsaved>> {
  const unsaved = new Map<string, Unsaved>();
  for (const { slug, files } of byRootProject(viewer, paths).values()) {
    const all = files.map(({ inRoot }) => inRoot);
    if ((await commit(viewer.engine, slug, all)) === null) continue;
    // One entry may be the reason, such as a folder with a repository of its own. The others can still be saved.
    for (const { rel, inRoot } of files) {
      const failure = await commit(viewer.engine, slug, [inRoot]);
      if (failure) unsaved.set(rel, failure);
    }
  }
  return unsaved;
}

/** Returns null if the history has the files' current state. */
async function commit(
  { projects }: FilesEngine,
  rootSlug: string,
  files: readonly string[],
): Promise<Unsaved | null> {
  const what = files.length === 1 ? files[0] : `${files.length} Einträge`;
  const folder = join(projects.root, rootSlug);
  try {
    const done = await projects.repositories.use(rootSlug, async (git) => {
      const isFull = bytesToSave(folder, await git.changed(files)) > spareBytes(folder);
      if (!isFull) await git.commit('editor', `Stand vor dem Löschen: ${what}`, files);
      return { isFull };
    });
    if (done?.isFull) return FULL;
    return done ? null : failed('git fehlt auf diesem Rechner');
  } catch (error) {
    const text = errorText(error);
    console.warn('[norvd] Vor dem Löschen nicht versioniert', rootSlug, text);
    if (error instanceof GitConfigRefused) return failed(gitConfigWarning(error.keys));
    const isFull =
      toStorageError(error)?.fault.kind === 'full' ||
      /no space left|quota exceeded/i.test(text) ||
      freeBytes(folder) < COMMIT_MIN_BYTES;
    return isFull ? FULL : failed(text);
  }
}

/** How much room the files may take in the history, of which there are two copies. */
function bytesToSave(folder: string, changed: readonly string[]): number {
  const sizes = changed.map((path) => Number(statusOf(join(folder, path))?.size ?? 0));
  return 2 * sizes.reduce((total, size) => total + size, 0);
}

function failed(reason: string): Unsaved {
  return {
    reason: `Nicht gelöscht, weil der Git-Verlauf den letzten Stand nicht aufnimmt: ${reason}`,
    isFull: false,
  };
}
