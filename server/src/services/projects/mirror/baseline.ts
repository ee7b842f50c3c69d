/**
 * Decides which entries of the last sync's baseline still count. A sync deletes a file, or replaces it without a copy,
 * only if the baseline has the file.
 */

import { Slices } from '#base/async/slices.ts';
import { HASH } from '#base/git/shared-repository.ts';
import { type MachineFolder, meetFolder } from '#services/node/folders/index.ts';
import { hasHash } from '#services/node/project-folders/mirror-files.ts';
import type { DeviceManifest } from '#services/node/project-folders/types.ts';
import { hashOfVersion } from './decide.ts';
import type { MirrorState } from './state.ts';
import { filesInHistory, isGone } from './transfer.ts';

/**
 * Returns the entries of the baseline that still say who changed a file in the mirror. `identity` is that of the
 * mirror's folder now; see `folderIdentity`.
 *
 * A mirror that was restored, moved or deleted may lack files that no backup can contain. With their entries, an agent
 * would seem to have deleted them. So only those of existing files count.
 */
export async function countingBaseline(
  { base, inode }: MirrorState,
  mirror: string,
  identity: string | undefined,
): Promise<Map<string, string>> {
  return inode === null || inode === identity ? base : await only(base, (path) => !isGone(mirror, path));
}

/**
 * Returns the baseline for a sync with the device's folder, which answers with `manifest` now. If the device was paired
 * again, only the files that both sides have count, so nothing is deleted.
 *
 * If this is another folder than in the last sync, its files may be older than the mirror, which then has the only copy
 * of newer work. So only the files count whose content git has, as after the person has cloned the repository again. If
 * the same device lacks more than half of the files there, the person has perhaps begun a new folder and renamed the
 * earlier one. Then the missing files count, and the sync asks before it deletes any.
 */
export async function baselineFor(
  { base, deviceId, deviceFolder }: Pick<MirrorState, 'base' | 'deviceId' | 'deviceFolder'>,
  mirror: string,
  now: MachineFolder,
  manifest: Pick<DeviceManifest, 'files' | 'ignored' | 'git'>,
): Promise<Map<string, string>> {
  const { files } = manifest;
  switch (meetFolder({ deviceId, identity: deviceFolder }, now)) {
    case 'same':
      return base;
    case 'maybe-cleaned':
      return await onBothSides(base, mirror, manifest);
    case 'other': {
      const missing = await only(base, (path) => !Object.hasOwn(files, path));
      const isBegunAnew = deviceId === now.deviceId && missing.size > base.size / 2;
      if (isBegunAnew && !manifest.git) return missing;
      const committed = new Set(await committedFiles(base, mirror, manifest));
      return await only(base, (path) => committed.has(path));
    }
  }
}

/** Returns the entries of the files that neither side lacks. With them, nothing counts as deleted. */
export async function onBothSides(
  base: ReadonlyMap<string, string>,
  mirror: string,
  { files }: Pick<DeviceManifest, 'files'>,
): Promise<Map<string, string>> {
  return await only(base, (path) => Object.hasOwn(files, path) && !isGone(mirror, path));
}

/** Returns the files that differ on the device, but not in the mirror, and whose content the device's git has. */
async function committedFiles(
  base: ReadonlyMap<string, string>,
  mirror: string,
  { files, ignored, git }: Pick<DeviceManifest, 'files' | 'ignored' | 'git'>,
): Promise<string[]> {
  if (!git?.head || !HASH.test(git.head)) return [];
  const hidden = new Set(ignored);
  const differing: string[] = [];
  const slices = new Slices();
  for (const [path, version] of base) {
    const hash = hashOfVersion(version);
    const isSame = Object.hasOwn(files, path) && files[path]?.[2] === hash;
    if (!isSame && !hidden.has(path) && (await hasHash(mirror, path, hash))) differing.push(path);
    await slices.pause();
  }
  // Commits that only the mirror has do not count.
  return await filesInHistory(mirror, differing, [git.head, '--remotes']);
}

async function only(
  base: ReadonlyMap<string, string>,
  counts: (path: string) => boolean,
): Promise<Map<string, string>> {
  const slices = new Slices();
  const counting = new Map<string, string>();
  for (const [path, version] of base) {
    if (counts(path)) counting.set(path, version);
    await slices.pause();
  }
  return counting;
}
