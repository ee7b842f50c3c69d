/** Decides what is left of the last sync's baseline. All syncs ask this function, so there is only one answer. */

import { Slices } from '#base/async/slices.ts';
import type { MirrorState } from './state.ts';
import { isGone } from './transfer.ts';

/** The identities of both folders now; see `folderIdentity`. */
export interface Folders {
  mirror: string | undefined;
  /** Missing if the device did not name it. */
  device: string | null | undefined;
}

/**
 * Returns the entries of the baseline that still say who changed a file. `hasMoved` is true until the first sync with a
 * newly paired device.
 *
 * | since the last sync | entries that count |
 * |---|---|
 * | both folders are the same | all |
 * | the mirror was restored, moved or deleted | those of files that still exist in the mirror |
 * | the project has moved, and the device's folder is another one or unknown | none, as in a first sync |
 *
 * A restored mirror may lack files that no backup can contain. With their entries, an agent would seem to have deleted
 * them. The folder on another computer may be older than the mirror, which then has the only copy of newer work.
 */
export async function countingBaseline(
  { base, inode, deviceFolder }: MirrorState,
  mirror: string,
  now: Folders,
  hasMoved: boolean,
): Promise<Map<string, string>> {
  if (hasMoved && (deviceFolder === null || deviceFolder !== now.device)) return new Map();
  if (inode === null || inode === now.mirror) return base;
  const slices = new Slices();
  const existing = new Map<string, string>();
  for (const [path, version] of base) {
    if (!isGone(mirror, path)) existing.set(path, version);
    await slices.pause();
  }
  return existing;
}
