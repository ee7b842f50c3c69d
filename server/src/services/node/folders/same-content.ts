/*
 * Compares a staged copy with a file in the synced folder block by block, so that neither is in
 * memory as a whole. An invalid name, a missing file or a link on the path counts as different,
 * but a staged file that cannot be opened makes the call reject.
 */
import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs';
import { Slices } from '#base/async/slices.ts';
import { anchored, nameParts, openInRoot, type SyncRoot } from './root.ts';

const BLOCK_BYTES = 256 * 1024;

/** Whether a staged file has the same content as the regular file at `name`. */
export async function sameContent(staged: string, root: SyncRoot, name: string): Promise<boolean> {
  const parts = nameParts(name);
  const other = parts && openInRoot(anchored(root), parts);
  if (other === null) return false;
  let own: number | null = null;
  try {
    own = openSync(staged, constants.O_RDONLY | constants.O_NOFOLLOW);
    if (fstatSync(own).size !== fstatSync(other).size) return false;
    const slices = new Slices();
    const [one, two] = [Buffer.allocUnsafe(BLOCK_BYTES), Buffer.allocUnsafe(BLOCK_BYTES)];
    for (;;) {
      await slices.pause();
      const length = readSync(own, one, 0, BLOCK_BYTES, null);
      const otherLength = readSync(other, two, 0, BLOCK_BYTES, null);
      // Compare only the bytes just read, because the rest of each block holds old data.
      if (length !== otherLength || !one.subarray(0, length).equals(two.subarray(0, length))) return false;
      if (length === 0) return true;
    }
  } finally {
    closeSync(other);
    if (own !== null) closeSync(own);
  }
}
