import { type Dirent, lstat, readdir } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@norv/shared/errors';
import { isRecord } from '@norv/shared/json';
import { Slices } from '#base/async/slices.ts';
import { readDirSafely, statusOf } from '#base/safe-fs/index.ts';
import type { SyncRoot } from './root.ts';

/** Size in bytes, and modification time in whole seconds, because tar stores no fractions. */
export type ManifestEntry = readonly [size: number, seconds: number];

/**
 * The regular files of a folder by relative path, with "/" as the separator. The object has no prototype, because a
 * file may be called `constructor` or `__proto__`. `readManifest` converts parsed JSON to this form.
 */
export type Manifest = Record<string, ManifestEntry>;

export interface FolderListing {
  files: Manifest;
  /** Folders that exist but could not be listed; "" is the root. `files` does not contain their files. */
  unreadable: string[];
}

/** Names that are skipped at every level, for files and folders. */
const EXCLUDED: ReadonlySet<string> = new Set(['node_modules', '.DS_Store']);

/**
 * Matches paths with a skipped name and paths that lead outside. One expression, because manifests contain many paths.
 */
const UNUSABLE_PATH = /(?:^|\/)(?:\.{0,2}|node_modules|\.DS_Store)(?:\/|$)|\0/;

/** How many entries are read at the same time. */
const PARALLEL = 64;

const list = promisify(readdir) as (path: string, options: { withFileTypes: true }) => Promise<Dirent[]>;
const status = promisify(lstat);

/** Lists the files of a folder. A missing folder gives an empty manifest. Links are not followed. */
export async function manifest(root: SyncRoot): Promise<Manifest> {
  return (await listFolder(root)).files;
}

export function listFolder(root: SyncRoot): Promise<FolderListing> {
  return typeof root === 'string' ? listPath(root) : listAnchored(root);
}

/** Whether both entries exist and describe the same version of a file. */
export function sameEntry(one: ManifestEntry | undefined, other: ManifestEntry | undefined): boolean {
  return one !== undefined && other !== undefined && one[0] === other[0] && one[1] === other[1];
}

/** Reads a manifest from another machine, without unusable entries. Returns null if the value is no object. */
export function readManifest(value: unknown): Manifest | null {
  if (!isRecord(value)) return null;
  const files: Manifest = Object.create(null);
  for (const path of Object.keys(value)) {
    const entry = value[path];
    const [size, seconds] = Array.isArray(entry) ? entry : [];
    if (!Number.isSafeInteger(size) || size < 0 || !Number.isSafeInteger(seconds)) continue;
    if (!UNUSABLE_PATH.test(path)) files[path] = [size, seconds];
  }
  return files;
}

export function entryFrom({ size, mtimeMs }: { size: number; mtimeMs: number }): ManifestEntry {
  return [size, Math.floor(mtimeMs / 1000)];
}

async function listPath(root: string): Promise<FolderListing> {
  const listing: FolderListing = { files: Object.create(null), unreadable: [] };
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await orMissing(list(join(root, folder), { withFileTypes: true }));
    if (entries === 'unreadable') listing.unreadable.push(folder);
    if (entries === 'unreadable' || entries === 'missing') continue;
    const prefix = folder === '' ? '' : `${folder}/`;
    const found: string[] = [];
    for (const entry of entries) {
      if (EXCLUDED.has(entry.name)) continue;
      if (entry.isDirectory()) folders.push(prefix + entry.name);
      if (entry.isFile()) found.push(prefix + entry.name);
    }
    let isUnreadable = false;
    for (let from = 0; from < found.length; from += PARALLEL) {
      await Promise.all(
        found.slice(from, from + PARALLEL).map(async (path) => {
          const seen = await orMissing(status(join(root, path)));
          if (seen === 'unreadable') isUnreadable = true;
          else if (seen !== 'missing') listing.files[path] = entryFrom(seen);
        }),
      );
    }
    if (isUnreadable) listing.unreadable.push(folder);
  }
  return listing;
}

/** Reads a folder or file that agents may have removed or replaced since its parent folder was listed. */
async function orMissing<T>(reading: Promise<T>): Promise<T | 'missing' | 'unreadable'> {
  try {
    return await reading;
  } catch (error) {
    const code = errorCode(error);
    return code === 'ENOENT' || code === 'ENOTDIR' ? 'missing' : 'unreadable';
  }
}

async function listAnchored({ anchor, rel }: Exclude<SyncRoot, string>): Promise<FolderListing> {
  const listing: FolderListing = { files: Object.create(null), unreadable: [] };
  const slices = new Slices();
  const folders: string[][] = [[]];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    await slices.pause();
    const entries = readDirSafely(anchor, [...rel, ...folder]);
    if (!entries && statusOf(join(anchor, ...rel, ...folder))) listing.unreadable.push(folder.join('/'));
    for (const entry of entries ?? []) {
      if (EXCLUDED.has(entry.name)) continue;
      const path = [...folder, entry.name];
      if (entry.kind === 'dir') folders.push(path);
      if (entry.kind === 'file') listing.files[path.join('/')] = entryFrom(entry);
    }
  }
  return listing;
}
