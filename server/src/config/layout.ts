import { join } from 'node:path';
import { TRASH } from '../safe-fs.ts';

/**
 * The daemon's only trash. No container mounts it, and it lies on the file system of the work folders, so that
 * moving something there is a rename.
 */
export function trashDir(root: string): string {
  return join(root, TRASH);
}
