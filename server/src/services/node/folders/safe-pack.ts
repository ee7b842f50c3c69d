import { closeSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { packTo } from './archive.ts';
import type { Manifest } from './manifest.ts';
import { anchored, nameParts, openInRoot, type SyncRoot } from './root.ts';
import { copyOpened, withStaging } from './staging.ts';

export interface Packed {
  /** A gzip-compressed tar archive. Empty if no file could be read. */
  archive: Buffer;
  /** The files in the archive, with size and time from when they were copied. */
  files: Manifest;
}

/**
 * Packs the listed files of a folder in which agents may write at the same time. Tar reads copies of the files, which
 * were opened without following links. Invalid names and files that cannot be opened this way are skipped.
 */
export async function packSafely(
  root: SyncRoot,
  names: readonly string[],
  stagingRoot: string,
): Promise<Packed> {
  const files: Manifest = Object.create(null);
  const isMissing = typeof root === 'string' && !statusOf(root);
  if (names.length === 0 || isMissing) return { archive: Buffer.alloc(0), files };
  const source = anchored(root);
  return await withStaging(stagingRoot, 'p', async (staging) => {
    const copies = join(staging, 'files');
    await mkdir(copies);
    const slices = new Slices();
    for (const name of names) {
      await slices.pause();
      const parts = nameParts(name);
      const handle = parts && openInRoot(source, parts);
      if (handle === null) continue;
      try {
        const entry = await copyOpened(handle, join(copies, name), slices);
        if (entry) files[name] = entry;
      } finally {
        closeSync(handle);
      }
    }
    const packed = Object.keys(files);
    if (packed.length === 0) return { archive: Buffer.alloc(0), files };
    // Write the archive to a file first, so that a large archive is in memory only once.
    const archive = join(staging, 'archive');
    await packTo(archive, copies, packed);
    return { archive: await readFile(archive), files };
  });
}
