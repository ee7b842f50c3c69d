/**
 * Decides which entries of the last sync's baseline still count. A sync deletes a file, or replaces it without a copy,
 * only if the baseline has the file.
 */

import { Slices } from '#base/async/slices.ts';
import { type MachineFolder, meetFolder } from '#services/node/folders/index.ts';
import type { MirrorState } from './state.ts';
import { isGone } from './transfer.ts';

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
 * Returns the baseline for a sync with the device's folder, which lists `files` now. It is empty, as in a first sync,
 * if this is another folder than in the last sync: its files may be older than the mirror, which then has the only copy
 * of newer work. If the device was paired again, only the files that both sides have count, so nothing is deleted.
 */
export async function baselineFor(
  { base, deviceId, deviceFolder }: Pick<MirrorState, 'base' | 'deviceId' | 'deviceFolder'>,
  { now, files, mirror }: { now: MachineFolder; files: object; mirror: string },
): Promise<Map<string, string>> {
  switch (meetFolder({ deviceId, identity: deviceFolder }, now)) {
    case 'same':
      return base;
    case 'maybe-cleaned':
      return await only(base, (path) => Object.hasOwn(files, path) && !isGone(mirror, path));
    case 'other':
      return new Map();
  }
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
