/** Staging folders in which `tar` can work, because agents cannot create links there. */

import {
  closeSync,
  type Dirent,
  fchmodSync,
  fstatSync,
  futimesSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  writeSync,
} from 'node:fs';
import { chmod, mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Slices } from '#base/async/slices.ts';
import type { ManifestEntry } from './manifest.ts';

/** Larger files are not transferred, because their base64 form would hardly fit into a frame. */
export const TRANSFER_MAX_BYTES = 256 * 1024 ** 2;

/**
 * The daemon's staging root, in its data folder so that files can be moved from here with a rename. Backups skip names
 * that begin with ".tmp-".
 */
export const SYNC_DIR = '.tmp-sync';

const BLOCK_BYTES = 1024 * 1024;

/** Runs `work` with a new folder in the staging root, and removes the folder afterwards. */
export async function withStaging<T>(
  stagingRoot: string,
  kind: 'p' | 'u',
  work: (folder: string) => Promise<T>,
): Promise<T> {
  await mkdir(stagingRoot, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(stagingRoot, `${kind}-`));
  try {
    return await work(folder);
  } finally {
    await dropDir(folder);
  }
}

/**
 * Removes what interrupted transfers left in a staging root. Never rejects. Lists the entries before it returns, so
 * that it does not affect transfers that begin later.
 */
export async function clearStaging(stagingRoot: string): Promise<void> {
  let names: string[];
  try {
    names = readdirSync(stagingRoot);
  } catch {
    return;
  }
  for (const name of names) await dropDir(join(stagingRoot, name));
}

/**
 * Copies an open file to a staging folder, with its time and rights. Returns the copied size and the modification time
 * from before the copy, so that the next comparison detects a change during the copy. Returns null if the copy failed
 * or became too large.
 */
export async function copyOpened(
  source: number,
  target: string,
  slices: Slices,
): Promise<ManifestEntry | null> {
  let copy: number | null = null;
  try {
    const { mode, atime, mtime, mtimeMs } = fstatSync(source);
    mkdirSync(dirname(target), { recursive: true });
    copy = openSync(target, 'wx', 0o600);
    const block = Buffer.allocUnsafe(BLOCK_BYTES);
    let size = 0;
    for (;;) {
      await slices.pause();
      const length = readSync(source, block, 0, block.length, null);
      if (length === 0) break;
      size += length;
      if (size > TRANSFER_MAX_BYTES) return null;
      for (let written = 0; written < length; ) written += writeSync(copy, block, written, length - written);
    }
    fchmodSync(copy, mode & 0o777);
    futimesSync(copy, atime, mtime);
    return [size, Math.floor(mtimeMs / 1000)];
  } catch {
    return null;
  } finally {
    if (copy !== null) closeSync(copy);
  }
}

/** Removes a folder. Never rejects, because a failed clean-up must not replace the result of the work. */
async function dropDir(folder: string): Promise<void> {
  const remove = () => rm(folder, { recursive: true, force: true });
  try {
    await remove().catch(async () => {
      // An archive can contain folders without write permission.
      await openUp(folder);
      await remove();
    });
  } catch (error) {
    console.warn(`[abgleich] Bereitstellungsordner ${folder} nicht entfernt: ${errorText(error)}`);
  }
}

async function openUp(folder: string): Promise<void> {
  await chmod(folder, 0o700);
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true });
  for (const entry of entries) if (entry.isDirectory()) await openUp(join(folder, entry.name));
}
