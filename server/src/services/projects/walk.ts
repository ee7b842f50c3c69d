/**
 * Finds the project folders and records the state of their meta files, without reading any content. The poll compares
 * the result with the previous one, and the sync reads the files that the result lists.
 */

import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { lazily } from '@norv/shared/lazily';
import { PROJECT_DEPTH_MAX } from '@norv/shared/records/project';
import type { ProjectPlace } from '#db/store/projects.ts';
import type { Projects } from './index.ts';
import { isGoneError } from './meta-files.ts';
import { MEMORY_MD, metaFolder, missingFolder, NO_SUBPROJECTS, PROJECT_MD } from './paths.ts';

/** The state of a project's two meta files. */
export interface Stamp {
  /** Changes whenever one of the files is written, replaced or removed. */
  value: string;
  /** When one of them last changed. */
  changedMs: number;
}

export interface WalkedFolder {
  /** Relative to the projects folder. */
  path: string;
  parentPath: string | null;
  stamp: Stamp;
  /** Set when the folder was listed and held no `.gitignore`. */
  lacksGitignore?: boolean;
}

export interface Walk {
  /** The folders below the projects folder that hold a `PROJECT.md`, each parent before its children. */
  folders: WalkedFolder[];
  /** The paths of folders that could not be examined. The empty path is the projects folder. */
  unreadable: string[];
  /** The projects on own folders and on devices. */
  external: { place: ProjectPlace; stamp: Stamp | null }[];
}

export function walk(projects: Projects): Walk {
  const external = projects.engine.store.projectPlaces('external').map((place) => {
    try {
      return { place, stamp: stampOf(metaFolder(projects, place)) };
    } catch {
      return { place, stamp: null };
    }
  });
  const result: Walk = { folders: [], unreadable: [], external };
  visit(projects.root, null, 0, result);
  return result;
}

/** A text that changes when a meta file changes, or when a project folder comes or goes, with or without meta files. */
export function signatureOf({ folders, unreadable, external }: Walk): string {
  return [
    ...folders.map(({ path, stamp }) => `${path}:${stamp.value}`),
    ...unreadable.map((path) => `${path}:unreadable`),
    ...external.map(({ place, stamp }) => `${place.path}:${stamp?.value ?? missingFolder(place.path)}`),
  ].join('|');
}

function visit(root: string, parent: WalkedFolder | null, level: number, result: Walk): void {
  if (level >= PROJECT_DEPTH_MAX) return;
  const attempt = <T>(path: string, look: (absolute: string) => T): T | null => {
    try {
      return look(`${root}/${path}`);
    } catch (error) {
      if (!isGoneError(error)) result.unreadable.push(path);
      return null;
    }
  };
  const parentPath = parent?.path ?? null;
  const entries = attempt(parentPath ?? '', (folder) => readdirSync(folder, { withFileTypes: true }));
  if (!entries) return;
  if (parent) parent.lacksGitignore = !entries.some(({ name }) => name === '.gitignore');
  for (const name of candidatesIn(entries)) {
    const path = parentPath === null ? name : `${parentPath}/${name}`;
    const stamp = attempt(path, stampOf);
    if (!stamp) continue;
    const folder = { path, parentPath, stamp };
    result.folders.push(folder);
    visit(root, folder, level + 1, result);
  }
}

/**
 * Returns the folders that may be projects, in a fixed order. If two folders have the same id, the first one keeps the
 * project, so the order must not depend on the machine.
 */
function candidatesIn(entries: readonly Dirent[]): string[] {
  return entries
    .filter(canBeProject)
    .map(({ name }) => name)
    .sort(compareNames);
}

/**
 * Whether an entry can be a project folder. Some characters are excluded: git treats a leading colon as pathspec magic,
 * and "#" marks the paths of archived projects in the index.
 */
function canBeProject(entry: Dirent): boolean {
  return entry.isDirectory() && !/^[.:]|#/.test(entry.name) && !NO_SUBPROJECTS.includes(entry.name);
}

const collator = lazily(() => new Intl.Collator('de'));

/** The characters of generated folder names. The collator orders texts of them as `<` does. */
const PLAIN_NAME = /^[a-z0-9-]*$/;

/** Orders file names as a German reader expects. */
export function compareNames(a: string, b: string): number {
  // The first use of the collator loads the system's language data, for which the daemon's start would have to wait.
  if (PLAIN_NAME.test(a) && PLAIN_NAME.test(b)) return a < b ? -1 : Number(a > b);
  return collator().compare(a, b);
}

/** Returns the state of the folder's meta files. Null when there is no `PROJECT.md`. */
function stampOf(folder: string): Stamp | null {
  const project = lstatSync(`${folder}/${PROJECT_MD}`, { throwIfNoEntry: false });
  if (!project) return null;
  const memory = lstatSync(`${folder}/${MEMORY_MD}`, { throwIfNoEntry: false });
  return {
    value: [project, memory]
      .map((file) => file && `${file.ino}:${file.mtimeMs}:${file.ctimeMs}:${file.size}`)
      .join(),
    changedMs: Math.max(project.ctimeMs, memory?.ctimeMs ?? 0),
  };
}
