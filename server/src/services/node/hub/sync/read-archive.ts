import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unpackSafely, withStaging } from '../../folders/index.ts';

/** Reads the wanted files of an archive. The result lacks those that are missing there or are no regular files. */
export async function readArchive(
  archive: Uint8Array | undefined,
  wanted: readonly string[],
  stagingRoot: string,
): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  if (!archive?.length) return contents;
  return withStaging(stagingRoot, 'u', async (staging) => {
    const { placed } = await unpackSafely(staging, archive, { stagingRoot, wanted });
    for (const { name } of placed) contents.set(name, await readFile(join(staging, name)));
    return contents;
  });
}
