import type { Dirent, Stats } from 'node:fs';
import { lstat, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { mkdirSafely, moveIntoSafely, rmdirSafely, unlinkSafely } from '#base/safe-fs/index.ts';
import { unpack } from './archive.ts';
import { entryFrom, type ManifestEntry } from './manifest.ts';
import { anchored, nameParts, type SyncRoot } from './root.ts';
import { withStaging } from './staging.ts';

export interface UnpackOptions {
  stagingRoot: string;
  /** The names to take from the archive. Without a list, every regular file is taken. */
  wanted?: readonly string[];
  toDelete?: readonly string[];
  /**
   * Returns the name under which a file is placed, or null to reject it. Called right before the file is moved, with
   * the path of its staged copy. By default, each file keeps its name.
   */
  targetOf?(name: string, staged: string): string | null | Promise<string | null>;
  /** Called right before a file is deleted. Return false to keep the file. */
  mayDelete?(name: string): boolean;
}

interface PlacedFile {
  name: string;
  /** The name under which the file was placed. */
  target: string;
  entry: ManifestEntry;
}

export interface Unpacked {
  placed: PlacedFile[];
  /** Wanted names that are not in the archive as a regular file, or could not be placed. */
  rejected: string[];
  /** The names of `toDelete` whose files still exist. */
  kept: string[];
}

/**
 * Places files from an archive in a folder in which agents may write at the same time. Tar extracts the archive into a
 * staging folder. Only the wanted regular files are then moved to their places, without following links. Files are
 * deleted before others are placed. If tar refuses the archive, this rejects and changes nothing.
 */
export async function unpackSafely(
  root: SyncRoot,
  archive: Uint8Array,
  options: UnpackOptions,
): Promise<Unpacked> {
  if (typeof root === 'string') await mkdir(root, { recursive: true });
  else if (!mkdirSafely(root.anchor, root.rel)) {
    throw new Error('Ordner liegt nicht, wo er soll (Verknüpfung im Weg)');
  }
  const { anchor, rel } = anchored(root);
  const { wanted, toDelete = [], targetOf = (name) => name, mayDelete = () => true } = options;
  const result: Unpacked = { placed: [], rejected: [], kept: [] };
  const slices = new Slices();

  const deleteFiles = async () => {
    for (const name of toDelete) {
      await slices.pause();
      const parts = nameParts(name);
      const isGone = parts && mayDelete(name) && unlinkSafely(anchor, [...rel, ...parts]);
      if (!isGone) result.kept.push(name);
    }
  };
  const place = async (name: string, staged: string): Promise<string | null> => {
    const target = await targetOf(name, staged);
    const parts = nameParts(target);
    if (target === null || !parts) return null;
    const path = [...rel, ...parts];
    const isPlaced = () => moveIntoSafely(staged, anchor, path);
    // The path may be a folder whose files have just been deleted, so remove the empty folder and try again.
    return isPlaced() || (rmdirSafely(anchor, path) && isPlaced()) ? target : null;
  };

  if (archive.length === 0) {
    await deleteFiles();
    result.rejected.push(...(wanted ?? []));
    return result;
  }
  return await withStaging(options.stagingRoot, 'u', async (staging) => {
    await unpack(staging, archive);
    await deleteFiles();
    const found = await plainFiles(staging);
    for (const name of wanted ?? found.keys()) {
      await slices.pause();
      const entry = found.get(name);
      const target = entry && nameParts(name) ? await place(name, join(staging, name)) : null;
      if (entry && target !== null) result.placed.push({ name, target, entry });
      else result.rejected.push(name);
      // Take a name only once, even if it is listed twice.
      found.delete(name);
    }
    return result;
  });
}

/** Lists the regular files of an extracted archive. Ignores links, and files with hard links. */
async function plainFiles(staging: string): Promise<Map<string, ManifestEntry>> {
  const files = new Map<string, ManifestEntry>();
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    // Only a hostile archive contains a folder that cannot be read.
    const entries: Dirent[] = await readdir(join(staging, folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`;
      if (entry.isDirectory()) folders.push(path);
      const status: Stats | null = entry.isFile() ? await lstat(join(staging, path)).catch(() => null) : null;
      if (status?.nlink === 1) files.set(path, entryFrom(status));
    }
  }
  return files;
}
