/** File lists and archives of a project folder and its repository, which the hub requests. */

import { closeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { copyOpened, folderIdentity, type Manifest, manifest, pack, withStaging } from '../folders/index.ts';
import { gitState, isBusy } from './device-git.ts';
import { homeProtection, isOnOtherDisk } from './home.ts';
import { mirrorManifest, mirrorSkipped, openMirrorFile, safeRel } from './mirror-files.ts';
import { isHomeFolder, resolveInside } from './roots.ts';
import { ignoredElsewhere } from './surrounding-rules.ts';
import type { DeviceManifest } from './types.ts';

/** The staging folder for transfers, beside the mirror folder and the roots file. The node clears it at start-up. */
export const STAGING_DIR = '.norv-node-staging';

/** Lists the mirrored files. Throws `FolderError`, for example if the folder is too large. */
export async function deviceManifest(rootsFile: string, path: string): Promise<DeviceManifest> {
  const folder = resolveInside(rootsFile, path);
  const isHome = isHomeFolder(folder);
  const isProtected = homeProtection();
  // During a short git command, some files would be listed as they were before it, and look changed by a person.
  const wasBusy = !isHome && (await isBusy(folder));
  const emptyFolders: string[] = [];
  const [files, git] = await Promise.all([
    mirrorManifest(folder, { allowed: (at) => !isProtected(at), useGit: !isHome, emptyFolders }),
    isHome ? null : gitState(folder, wasBusy),
  ]);
  const ignored = await ignoredElsewhere(folder, [...Object.keys(files), ...emptyFolders]);
  return {
    path: folder,
    files,
    git,
    identity: folderIdentity(folder),
    listsAll: true,
    ignored,
    onOtherDisk: await isOnOtherDisk(folder),
    ...(git === null && { emptyFolders }),
  };
}

/** Packs the listed files. Skips those that may not be mirrored. */
export async function devicePack(rootsFile: string, path: string, files: unknown): Promise<Buffer> {
  const folder = resolveInside(rootsFile, path);
  const isProtected = homeProtection();
  const admitted = namesIn(files).filter((name) => !mirrorSkipped(name) && !isProtected(join(folder, name)));
  return await packFiles(rootsFile, folder, admitted);
}

/** Lists the files of the folder's `.git`. Empty if there is no repository, and for the home folder. */
export async function deviceGitManifest(rootsFile: string, path: string): Promise<Manifest> {
  const folder = resolveInside(rootsFile, path);
  return hasMirroredGit(folder) ? await manifest(join(folder, '.git')) : Object.create(null);
}

/** Packs the listed files of the folder's `.git`. */
export async function deviceGitPack(rootsFile: string, path: string, files: unknown): Promise<Buffer> {
  const folder = resolveInside(rootsFile, path);
  return await packFiles(rootsFile, join(folder, '.git'), hasMirroredGit(folder) ? namesIn(files) : []);
}

/**
 * Whether the folder's `.git` is mirrored. That of a home folder is not, because it contains the person's private
 * configuration files.
 */
function hasMirroredGit(folder: string): boolean {
  return !isHomeFolder(folder) && statusOf(join(folder, '.git'))?.isDirectory() === true;
}

function namesIn(files: unknown): string[] {
  return Array.isArray(files) ? [...new Set(files.filter(safeRel))] : [];
}

/**
 * Packs copies of the files. The person may be working in the folder, and tar fails if a file disappears or grows while
 * it is read.
 */
async function packFiles(rootsFile: string, folder: string, files: readonly string[]): Promise<Buffer> {
  if (files.length === 0) return Buffer.alloc(0);
  return await withStaging(join(dirname(rootsFile), STAGING_DIR), 'p', async (staging) => {
    const copied: string[] = [];
    const slices = new Slices();
    for (const file of files) {
      const source = openMirrorFile(folder, file);
      if (source === null) continue;
      try {
        if (await copyOpened(source, join(staging, file), slices)) copied.push(file);
      } finally {
        closeSync(source);
      }
    }
    return await pack(staging, copied);
  });
}
