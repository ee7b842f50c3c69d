import { type Dirent, lstat, readdir } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@norv/shared/errors';

/** Size in bytes, and modification time in whole seconds, since tar stores no fraction. */
export type ManifestEntry = readonly [size: number, seconds: number];

/**
 * The regular files of a folder by relative path, with "/" between the names. The object has no prototype, because
 * a file may be called `constructor` or `__proto__`; give one that was read from JSON the same form.
 */
export type Manifest = Record<string, ManifestEntry>;

/** Names that are left out at every level, whatever kind of entry has them. */
export const EXCLUDED: ReadonlySet<string> = new Set(['node_modules', '.DS_Store']);

/** How many entries are examined at once. */
const PARALLEL = 64;

const list = promisify(readdir) as (path: string, options: { withFileTypes: true }) => Promise<Dirent[]>;
const status = promisify(lstat);

/** Lists a folder that no container writes. A missing folder gives an empty manifest; links are not followed. */
export async function manifest(root: string): Promise<Manifest> {
  const files: Manifest = Object.create(null);
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await list(join(root, folder), { withFileTypes: true }).catch(() => []);
    const prefix = folder === '' ? '' : `${folder}/`;
    const found: string[] = [];
    for (const entry of entries) {
      if (EXCLUDED.has(entry.name)) continue;
      if (entry.isDirectory()) folders.push(prefix + entry.name);
      if (entry.isFile()) found.push(prefix + entry.name);
    }
    for (let from = 0; from < found.length; from += PARALLEL) {
      await Promise.all(
        found.slice(from, from + PARALLEL).map(async (path) => {
          const entry = await entryOf(join(root, path));
          if (entry) files[path] = entry;
        }),
      );
    }
  }
  return files;
}

/** Whether both entries exist and describe the same version of a file. */
export function sameEntry(one: ManifestEntry | undefined, other: ManifestEntry | undefined): boolean {
  return one !== undefined && other !== undefined && one[0] === other[0] && one[1] === other[1];
}

/** Undefined for a file that has vanished since its folder was listed. */
async function entryOf(path: string): Promise<ManifestEntry | undefined> {
  try {
    const { size, mtimeMs } = await status(path);
    return [size, Math.floor(mtimeMs / 1000)];
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
