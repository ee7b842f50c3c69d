/**
 * Where the three kinds of project keep their files.
 *
 * | kind        | project folder                | meta folder (`PROJECT.md`, `MEMORY.md`) |
 * |-------------|-------------------------------|-----------------------------------------|
 * | data folder | `projects/<path>`             | the project folder                      |
 * | own folder  | the absolute path             | `.norv` in it                           |
 * | device      | `device-projects/<id>/mirror` | `device-projects/<id>`                  |
 *
 * Everybody's agents read and write the project folders, so nothing private may lie there. The run folders of tasks are
 * therefore in the work folders of their people. Older versions kept them in the projects (`tasksFolder`).
 */

import { lstatSync, mkdirSync, opendirSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { tryTo } from '#base/safe-fs/handles.ts';
import { foldName } from '#base/safe-fs/index.ts';
import type { ProjectPlace } from '#db/store/projects.ts';
import { isWithin } from '#services/approval/policy/paths.ts';
import type { Projects } from './index.ts';

export const PROJECT_MD = 'PROJECT.md';
export const MEMORY_MD = 'MEMORY.md';

export const META_FILES = [PROJECT_MD, MEMORY_MD] as const;
export type MetaFileName = (typeof META_FILES)[number];

/** Folder names that are never sub-projects. */
export const NO_SUBPROJECTS: readonly string[] = ['files', 'results', 'node_modules'];

type Roots = Pick<Projects, 'root' | 'deviceRoot'>;

export function isOnDevice(place: ProjectPlace): place is ProjectPlace & { deviceId: string } {
  return place.location === 'external' && Boolean(place.deviceId);
}

export function folder(roots: Roots, place: ProjectPlace): string {
  if (isOnDevice(place)) return join(roots.deviceRoot, place.id, 'mirror');
  return place.location === 'external' ? place.path : join(roots.root, place.path);
}

/** The folder that holds `PROJECT.md` and `MEMORY.md`. */
export function metaFolder(roots: Roots, place: ProjectPlace): string {
  if (isOnDevice(place)) return join(roots.deviceRoot, place.id);
  return place.location === 'external' ? join(place.path, '.norv') : join(roots.root, place.path);
}

/** The folder above a project's meta files that no container can replace. Needs no query, unlike `anchorOf`. */
export function metaAnchor(roots: Roots, place: ProjectPlace): string {
  if (isOnDevice(place)) return roots.deviceRoot;
  return place.location === 'external' ? place.path : roots.root;
}

export function tasksFolder(roots: Roots, place: ProjectPlace): string {
  if (isOnDevice(place)) return join(roots.deviceRoot, place.id, 'tasks');
  return join(folder(roots, place), '.norv', 'tasks');
}

export function externalFolders(projects: Projects): string[] {
  const folders = externalMounts(projects);
  for (const path of folders.filter((path) => isWithin(projects.deviceRoot, path))) {
    tryTo(() => mkdirSync(path, { recursive: true }));
  }
  const isThere = (path: string) =>
    isWithin(projects.deviceRoot, path) ? isFolder(path) : missingFolder(path) === null;
  return folders.filter(isThere).sort();
}

export function anchorOf(projects: Projects, path: string): string {
  const [deepest] = [projects.root, projects.deviceRoot, ...externalMounts(projects)]
    .filter((anchor) => isWithin(anchor, path))
    .sort((a, b) => b.length - a.length);
  return deepest ?? dirname(path);
}

/** Splits the path of a project in the data folder into its root project's folder and its path in that repository. */
export function repositoryPlace(path: string): { rootSlug: string; subPath: string } {
  const [rootSlug = '', ...below] = path.split('/');
  return { rootSlug, subPath: below.join('/') };
}

/** Whether a project's path is `top` or lies below it. */
export function isInTree(top: string, path: string): boolean {
  return path === top || path.startsWith(`${top}/`);
}

/** A path into the run folder of a task in a project. */
export interface RunFolderPath {
  taskId: string;
  /** The path below the run folder. */
  below: string;
}

/**
 * Reads a path of the form `.norv/tasks/<id>/…`, relative to a project folder. Result cards name the files of a run
 * folder like this, because older versions kept it there. Names are compared in folded form (`foldName`), and of nested
 * run folders the outermost counts. Null for any other path.
 */
export function runFolderPath(rel: string): RunFolderPath | null {
  const parts = rel.split(/[/\\]/);
  const folded = parts.map(foldName);
  const at = folded.findIndex((name, i) => name === '.norv' && folded[i + 1] === 'tasks' && folded[i + 2]);
  return at < 0 ? null : { taskId: folded[at + 2] ?? '', below: parts.slice(at + 3).join('/') };
}

/** The name of a run folder's file on a result card; the reverse of `runFolderPath`. */
export function runFolderName({ taskId, below }: RunFolderPath): string {
  return ['.norv', 'tasks', taskId, below].join('/');
}

/** Returns the id of the task whose run folder contains a path, or null. See `runFolderPath`. */
export function norvTaskIn(rel: string): string | null {
  return runFolderPath(rel)?.taskId ?? null;
}

/** Whether the path leads to a folder. Never throws. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    return false;
  }
}

/**
 * Says that a project's own folder on this machine is not there now, or returns null. An empty folder is the place of a
 * disk or network drive that is not mounted, because the folder itself contains at least `.norv` or `.git`. Never
 * throws.
 */
export function missingFolder(path: string): string | null {
  if (!isFolder(path)) return `Ordner fehlt: ${path}`;
  return isEmpty(path)
    ? `Ordner fehlt: ${path} ist leer, vielleicht ist seine Platte oder sein Netzlaufwerk nicht verbunden`
    : null;
}

function isEmpty(path: string): boolean {
  try {
    const folder = opendirSync(path);
    try {
      return folder.readSync() === null;
    } finally {
      folder.closeSync();
    }
  } catch {
    return false;
  }
}

/** Whether anything, even a dangling link, has this path. Never throws. */
export function hasEntry(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

/** Of a device project only the mirror and the clones are mounted, so agents cannot write its other files. */
function externalMounts(projects: Projects): string[] {
  return projects.engine.store
    .projectPlaces('external')
    .flatMap((place) =>
      isOnDevice(place) ? [folder(projects, place), tasksFolder(projects, place)] : [place.path],
    );
}
