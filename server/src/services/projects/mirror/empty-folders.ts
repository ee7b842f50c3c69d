/**
 * Syncs empty folders, such as those of a template for new files. Neither the list of files nor the baseline has them, so
 * the state lists those that both sides had at the last sync. Only a folder that is still empty is ever removed.
 */

import { dirname, join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { mkdirSafely, rmdirSafely, statusOf } from '#base/safe-fs/index.ts';
import { SAME_TIME_MS } from '#services/node/project-folders/mirror-files.ts';
import type { DeviceManifest } from '#services/node/project-folders/types.ts';
import type { FileList, SyncMode } from './decide.ts';
import type { MirrorState } from './state.ts';
import { folderLeft, type Transfer } from './transfer.ts';

interface DeviceFolders extends Pick<DeviceManifest, 'emptyFolders'> {
  files: FileList;
  hidden: ReadonlySet<string>;
}

/**
 * Brings each side's new and removed folders to the other one, or only to the mirror. `inMirror` are the mirror's empty
 * folders. Returns those that both sides have now. A device of an earlier release only gets the agents' new folders, and
 * the result is null.
 */
export async function syncFolders(
  { node, folder, mirror }: Pick<Transfer, 'node' | 'folder' | 'mirror'>,
  { files, hidden, emptyFolders }: DeviceFolders,
  inMirror: readonly string[],
  { folders, foldersAt }: Pick<MirrorState, 'folders' | 'foldersAt'>,
  mode: SyncMode,
): Promise<string[] | null> {
  const known = emptyFolders && folders && new Set(folders);
  const sinceMs = Date.parse(foldersAt ?? '') - SAME_TIME_MS;
  // Without a list, only the time says whether the person may have removed the folder after it had arrived.
  const isNew = (path: string) =>
    known ? !known.has(path) : Number(statusOf(join(mirror, path))?.ctimeMs ?? 0) > sinceMs;
  const isInMirror = (path: string) => statusOf(join(mirror, path))?.isDirectory() === true;
  const onDevice = await withParents([...files.keys()].map(dirname), emptyFolders ?? []);
  const missing = inMirror.filter((path) => !onDevice.has(path));
  const made = new Set(missing.filter(isNew));
  const removed = new Set(emptyFolders?.filter((path) => known?.has(path) && !isInMirror(path)));
  if (mode === 'full' && made.size + removed.size > 0) {
    // Removed first, because a Mac ignores letter case.
    const { skipped } = await node.mirrorWrite(folder, [
      ...[...removed].map((path) => {
        return { path, expect: null, folder: false, keepsFolder: folderLeft(mirror, path) };
      }),
      ...[...made].map((path) => ({ path, expect: null, folder: true })),
    ]);
    for (const path of made) if (!skipped.includes(path)) made.delete(path);
  }
  if (!emptyFolders) return null;

  const slices = new Slices();
  for (const path of missing) {
    if (isNew(path)) continue;
    const names = path.split('/');
    while (names.length > 0 && !onDevice.has(names.join('/')) && rmdirSafely(mirror, names)) names.pop();
    await slices.pause();
  }
  for (const path of emptyFolders) {
    if (!removed.has(path) && !hidden.has(path)) mkdirSafely(mirror, path.split('/'));
    await slices.pause();
  }
  // While a task works, the device still has what the agent has removed, and lacks what it has made.
  const isAgreed = (path: string) =>
    isInMirror(path) ? !made.has(path) : mode === 'pull' && removed.has(path);
  return [...new Set([...inMirror, ...emptyFolders])].filter(isAgreed);
}

/** Returns these folders and all folders above them. */
async function withParents(...lists: readonly (readonly string[])[]): Promise<Set<string>> {
  const found = new Set<string>();
  const slices = new Slices();
  for (const path of lists.flat()) {
    for (let at = path; at !== '.' && !found.has(at); at = dirname(at)) found.add(at);
    await slices.pause();
  }
  return found;
}
