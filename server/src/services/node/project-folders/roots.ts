/** The folders that the person has released on this device. The hub can access nothing else. */

import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, resolve, sep } from 'node:path';
import { textsOf } from '@norv/shared/json';
import { replaceFile } from '#base/files/durable-file.ts';
import { realPath } from '#base/safe-fs/index.ts';
import { FolderError } from './types.ts';

/**
 * Returns the real paths of the released folders that are there now, sorted. If the file is damaged, nothing is
 * released.
 */
export function readRoots(rootsFile: string): string[] {
  return storedRoots(rootsFile).filter(isFolder);
}

/**
 * Returns all released folders, sorted. A change of the list starts from these, and people see these, because a folder
 * may lie on a disk that is unplugged at the moment.
 */
export function storedRoots(rootsFile: string): string[] {
  let listed: unknown;
  try {
    listed = JSON.parse(readFileSync(rootsFile, 'utf8'));
  } catch {
    return [];
  }
  const paths = textsOf(listed).filter(isAbsolute);
  return [...new Set(paths.map((path) => realOrNull(path) ?? path))].sort();
}

/** Releases a folder and returns its real path. Only the person at the device may call this. */
export function addRoot(rootsFile: string, folder: string): string {
  const path = realOrNull(resolve(expandHome(folder)));
  if (path === null || !isFolder(path)) {
    throw new FolderError('not_found', `Ordner nicht gefunden: ${folder}`);
  }
  if (path.split(sep).filter(Boolean).length < 2) {
    throw new FolderError('invalid', `Zu weit oben zum Freigeben: ${path}`);
  }
  const roots = storedRoots(rootsFile);
  if (roots.some((root) => isWithin(root, path))) return path;
  writeRoots(rootsFile, [...roots.filter((root) => !isWithin(path, root)), path]);
  return path;
}

/** Withdraws a folder. Returns false if it was not released. */
export function removeRoot(rootsFile: string, folder: string): boolean {
  const absolute = resolve(expandHome(folder));
  const path = realOrNull(absolute) ?? absolute;
  const roots = storedRoots(rootsFile);
  if (!roots.includes(path)) return false;
  writeRoots(
    rootsFile,
    roots.filter((root) => root !== path),
  );
  return true;
}

/**
 * Returns the real path of a folder that the hub names. Throws `FolderError`. For a path outside the released folders,
 * the refusal does not depend on whether the path exists.
 */
export function resolveInside(rootsFile: string, path: string): string {
  const given = expandHome(String(path ?? ''));
  if (!isAbsolute(given) || given.includes('\0')) {
    throw new FolderError('invalid', 'Gib einen absoluten Pfad an, z. B. ~/Code/fenly-app.');
  }
  const absolute = resolve(given);
  const real = realOrNull(absolute);
  if (!isReleased(storedRoots(rootsFile), real ?? absolute)) {
    throw new FolderError('outside_roots', `Liegt außerhalb der freigegebenen Ordner: ${given}`);
  }
  if (real === null) throw new FolderError('not_found', `Ordner nicht gefunden: ${given}`);
  if (!isFolder(real)) throw new FolderError('not_a_folder', `Kein Ordner: ${real}`);
  return real;
}

export function isReleased(roots: readonly string[], path: string): boolean {
  return roots.some((root) => isWithin(root, path));
}

/** Returns the real path, in the letter case stored on disk, or null if the path does not exist. */
export function realOrNull(path: string): string | null {
  try {
    return realPath(path);
  } catch {
    return null;
  }
}

/** Whether a real path is the home folder itself. */
export function isHomeFolder(folder: string): boolean {
  return folder === realOrNull(homedir());
}

export function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

export function isFolder(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;
  } catch {
    return false;
  }
}

function expandHome(path: string): string {
  return path.trim().replace(/^~(?=\/|$)/, () => homedir());
}

/** Replaces the file atomically, because other processes may read it at any time. */
function writeRoots(rootsFile: string, roots: readonly string[]): void {
  mkdirSync(dirname(rootsFile), { recursive: true });
  const unfinished = `${rootsFile}.${randomBytes(4).toString('hex')}`;
  replaceFile(rootsFile, unfinished, `${JSON.stringify([...roots].sort(), null, 2)}\n`);
}
