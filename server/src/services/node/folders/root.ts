import { closeSync, constants, openSync } from 'node:fs';
import { join } from 'node:path';
import {
  anchoredCopy,
  openDirSafely,
  openFileInside,
  openFileSafely,
  realPath,
} from '#base/safe-fs/index.ts';

/** A folder below one that no container can replace. No link is followed on any level of `rel`. */
export interface AnchoredFolder {
  anchor: string;
  rel: readonly string[];
}

/** The folder of a sync. A path stands for a folder that itself cannot be replaced, such as a mount's source. */
export type SyncRoot = string | AnchoredFolder;

/** The names of a relative path from outside. Null for a path that leads anywhere else than to a name below. */
export function nameParts(path: unknown): string[] | null {
  if (typeof path !== 'string' || path.includes('\0')) return null;
  const names = path.split('/');
  return names.some((name) => name === '' || name === '.' || name === '..') ? null : names;
}

/** The folder must exist. */
export function anchored(root: SyncRoot): AnchoredFolder {
  return typeof root === 'string' ? { anchor: realPath(root), rel: [] } : root;
}

/** Opens a regular file for reading; null if there is none or a link lies on the way. The caller closes the handle. */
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
