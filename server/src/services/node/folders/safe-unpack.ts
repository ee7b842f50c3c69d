import type { Dirent, Stats } from 'node:fs';
import { lstat, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mkdirSafely, moveIntoSafely, rmdirSafely, unlinkSafely } from '#base/safe-fs/index.ts';
import { Slices } from '#base/slices.ts';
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
   * Chooses the place of a file right before it is moved there, given its staged copy. Null rejects the file. By
   * default each file gets its own name.
   */
  targetOf?(name: string, staged: string): string | null | Promise<string | null>;
  /** Asked right before a deletion. False keeps the file. */
  mayDelete?(name: string): boolean;
}

export interface PlacedFile {
  name: string;
  /** Where it lies now. */
  target: string;
  entry: ManifestEntry;
}

export interface Unpacked {
  placed: PlacedFile[];
  /** Wanted names that are not in the archive as a regular file, or could not be placed. */
  rejected: string[];
  /** Names that were to be deleted and are still there. */
  kept: string[];
}

/**
 * Places files from an archive into a folder that agents may write at the same time. Tar extracts into a folder of the
 * system's own; from there only the wanted regular files are moved, without following a link. Deletions come first.
 * Rejects, and changes nothing, when tar refuses the archive.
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
    // A file may take the place of a folder whose files have just been deleted.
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
      // A name that is listed twice is taken once.
      found.delete(name);
    }
    return result;
  });
}

/** The regular files of an extracted archive. Links are never followed, and a hard link is no file of its own. */
async function plainFiles(staging: string): Promise<Map<string, ManifestEntry>> {
  const files = new Map<string, ManifestEntry>();
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    // Only a hostile archive holds a folder that cannot be read.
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
