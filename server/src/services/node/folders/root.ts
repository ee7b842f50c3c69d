import { closeSync, constants, openSync } from 'node:fs';
import { join } from 'node:path';
import {
  anchoredCopy,
  openDirSafely,
  openFileInside,
  openFileSafely,
  realPath,
} from '#base/safe-fs/index.ts';

/** A folder below an anchor, which no container can replace. Links are not followed at any level of `rel`. */
export interface AnchoredFolder {
  anchor: string;
  rel: readonly string[];
}

/**
 * The folder to sync. A string is the path of a folder that cannot be replaced itself, such as the source of a mount.
 */
export type SyncRoot = string | AnchoredFolder;

/**
 * Splits a relative path from outside into its names. Returns null if the path does not lead to something below its
 * folder.
 */
export function nameParts(path: unknown): string[] | null {
  if (typeof path !== 'string' || path.includes('\0')) return null;
  const names = path.split('/');
  return names.some((name) => name === '' || name === '.' || name === '..') ? null : names;
}

/** Returns the folder with its anchor. The folder must exist. */
export function anchored(root: SyncRoot): AnchoredFolder {
  return typeof root === 'string' ? { anchor: realPath(root), rel: [] } : root;
}

/**
 * Opens a regular file for reading. Returns null if there is none or a link is on the path. The caller closes the
 * handle.
 */
export function openInRoot({ anchor, rel }: AnchoredFolder, names: readonly string[]): number | null {
  if (!anchoredCopy) {
    const root = join(anchor, ...rel);
    return openFileInside(join(root, ...names), root, anchor);
  }
  const name = names.at(-1);
  if (name === undefined) return null;
  let folder: number | null = null;
  let file: number | null = null;
  try {
    folder = openDirSafely(anchor, [...rel, ...names.slice(0, -1)]);
    file = openFileSafely(folder, name);
    if (file === null) return null;
    return openSync(`/proc/self/fd/${file}`, constants.O_RDONLY | constants.O_NONBLOCK);
  } catch {
    return null;
  } finally {
    if (folder !== null) closeSync(folder);
    if (file !== null) closeSync(file);
  }
}
