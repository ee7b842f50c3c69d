/** Lists of a project folder's files and repository, and archives with their content, for the hub. */

import {
  closeSync,
  fchmodSync,
  fstatSync,
  futimesSync,
  mkdirSync,
  openSync,
  readSync,
  writeSync,
} from 'node:fs';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { statusOf } from '#base/safe-fs/index.ts';
import { Slices } from '#base/slices.ts';
import { type Manifest, manifest, pack } from '../folders/index.ts';
import { gitState } from './device-git.ts';
import { homeProtection } from './home.ts';
import {
  mirrorManifest,
  mirrorSkipped,
  openMirrorFile,
  safeRel,
  TRANSFER_MAX_BYTES,
} from './mirror-files.ts';
import { isHomeFolder, resolveInside } from './roots.ts';
import type { DeviceManifest } from './types.ts';

/** Beside the roots file. The node removes at its start what an interrupted transfer left there. */
const STAGING_DIR = '.norv-node-staging';
const BLOCK_BYTES = 1024 * 1024;

/** Throws `FolderError`, also for a folder that is too large. */
export async function deviceManifest(rootsFile: string, path: string): Promise<DeviceManifest> {
  const folder = resolveInside(rootsFile, path);
  const isHome = isHomeFolder(folder);
  const isProtected = homeProtection();
  const [files, git] = await Promise.all([
    mirrorManifest(folder, { allowed: (at) => !isProtected(at), useGit: !isHome }),
    isHome ? null : gitState(folder),
  ]);
  return { path: folder, files, git };
}

/** An archive of the listed files. Those that may not be mirrored are left out. */
export async function devicePack(rootsFile: string, path: string, files: unknown): Promise<Buffer> {
  const folder = resolveInside(rootsFile, path);
  const isProtected = homeProtection();
  const admitted = namesIn(files).filter((name) => !mirrorSkipped(name) && !isProtected(join(folder, name)));
  return await packFiles(rootsFile, folder, admitted);
}

/** The files of the folder's `.git`. Empty without a repository and for the home folder. */
export async function deviceGitManifest(rootsFile: string, path: string): Promise<Manifest> {
  const folder = resolveInside(rootsFile, path);
  return hasMirroredGit(folder) ? await manifest(join(folder, '.git')) : Object.create(null);
}

/** An archive of the listed files of `.git`. */
export async function deviceGitPack(rootsFile: string, path: string, files: unknown): Promise<Buffer> {
  const folder = resolveInside(rootsFile, path);
  return await packFiles(rootsFile, join(folder, '.git'), hasMirroredGit(folder) ? namesIn(files) : []);
}

/** The dotfiles repository of a home folder is the person's own business. */
function hasMirroredGit(folder: string): boolean {
  return !isHomeFolder(folder) && statusOf(join(folder, '.git'))?.isDirectory() === true;
}

function namesIn(files: unknown): string[] {
  return Array.isArray(files) ? [...new Set(files.filter(safeRel))] : [];
}

/**
 * Packs copies of the files. The person goes on working in the folder, and tar fails when a file vanishes or grows
 * while it reads.
 */
async function packFiles(rootsFile: string, folder: string, files: readonly string[]): Promise<Buffer> {
  if (files.length === 0) return Buffer.alloc(0);
  const stagingRoot = join(dirname(rootsFile), STAGING_DIR);
  await mkdir(stagingRoot, { recursive: true, mode: 0o700 });
  const staging = await mkdtemp(join(stagingRoot, 'p-'));
  try {
    const copied: string[] = [];
    const slices = new Slices();
    for (const file of files) {
      if (await copyFile(folder, file, join(staging, file), slices)) copied.push(file);
    }
    return await pack(staging, copied);
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
}

/** Copies a regular file with its time and rights. False when it cannot be read or is too large to travel. */
async function copyFile(folder: string, file: string, target: string, slices: Slices): Promise<boolean> {
  const source = openMirrorFile(folder, file);
  if (source === null) return false;
  let copy: number | null = null;
  try {
    const { mode, atime, mtime } = fstatSync(source);
    mkdirSync(dirname(target), { recursive: true });
    copy = openSync(target, 'wx', 0o600);
    const block = Buffer.allocUnsafe(BLOCK_BYTES);
    for (let size = 0; ; ) {
      await slices.pause();
      const length = readSync(source, block, 0, block.length, null);
      if (length === 0) break;
      size += length;
      if (size > TRANSFER_MAX_BYTES) return false;
      for (let written = 0; written < length; ) written += writeSync(copy, block, written, length - written);
    }
    fchmodSync(copy, mode & 0o777);
    futimesSync(copy, atime, mtime);
    return true;
  } catch {
    return false;
  } finally {
    closeSync(source);
    if (copy !== null) closeSync(copy);
  }
}
