/** Decides what is left of the last sync's baseline. All syncs ask these functions, so there is only one answer. */

import { Slices } from '#base/async/slices.ts';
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
  if (inode === null || inode === identity) return base;
  const slices = new Slices();
  const existing = new Map<string, string>();
  for (const [path, version] of base) {
    if (!isGone(mirror, path)) existing.set(path, version);
    await slices.pause();
  }
  return existing;
}

/**
 * Returns the baseline for a sync with the device's folder of this identity. It is empty, as in a first sync, if the
 * folder is not the one of the last sync: it was restored from a backup, lies on another computer, or `hasMoved` is set
 * and the folder is unknown. Its files may be older than the mirror, which then has the only copy of newer work.
 */
export function baselineFor(
  { base, deviceFolder }: Pick<MirrorState, 'base' | 'deviceFolder'>,
  identity: string | undefined,
  hasMoved: boolean,
): Map<string, string> {
  const isUnknown = deviceFolder === null || identity === undefined;
  const isOther = isUnknown ? hasMoved : deviceFolder !== identity;
  return isOther ? new Map() : base;
}
