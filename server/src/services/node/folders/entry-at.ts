import { join } from 'node:path';
import { statusOf } from '#base/safe-fs/index.ts';
import { entryFrom, type ManifestEntry } from './manifest.ts';
import type { SyncRoot } from './root.ts';

/** Returns the current entry of a regular file. Use it only for comparisons, because it follows links on the path. */
export function entryAt(root: SyncRoot, name: string): ManifestEntry | undefined {
  const folder = typeof root === 'string' ? root : join(root.anchor, ...root.rel);
  const status = statusOf(join(folder, name));
  return status?.isFile()
    ? entryFrom({ size: Number(status.size), mtimeMs: Number(status.mtimeMs) })
    : undefined;
}
