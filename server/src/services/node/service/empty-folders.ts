import { readdir, rmdir } from 'node:fs/promises';
import { join } from 'node:path';

/** Removes a folder and those in it, as far as they contain no files. Does not follow links. */
export async function removeEmptyFolders(folder: string): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) if (entry.isDirectory()) await removeEmptyFolders(join(folder, entry.name));
  // Fails if something is left in it.
  await rmdir(folder).catch(() => {});
}
