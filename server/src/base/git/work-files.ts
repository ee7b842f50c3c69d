import { execFile } from 'node:child_process';
import { mkdirSync, symlinkSync } from 'node:fs';
import { relative } from 'node:path';
import { promisify } from 'node:util';
import { childEnv } from '#base/child-env.ts';
import { tryTo, under } from '#base/safe-fs/handles.ts';
import { pause, type SharedRepository, writeCopy } from './shared-repository.ts';

/** How many files, and how many bytes of them, are handed to git at once. */
const BATCH = { files: 5_000, bytes: 64 * 1024 * 1024 };

/** Copies the next files of a list into an empty folder where git may read them, and tells where to go on. */
export async function copyWorkFiles(
  project: Pick<SharedRepository, 'openWorkFile'>,
  paths: readonly Buffer[],
  from: number,
  folder: string,
): Promise<number> {
  const links: { text: Buffer; target: Buffer }[] = [];
  const made = new Set<string>();
  let bytes = 0;
  let next = from;
  for (const path of paths.slice(from, from + BATCH.files)) {
    if (bytes >= BATCH.bytes) break;
    next++;
    const target = under(folder, path);
    const parent = path.subarray(0, path.lastIndexOf('/') + 1);
    if (!made.has(parent.toString('latin1'))) {
      // Git looked at different moments: what was a file then may be a folder now.
      if (!tryTo(() => mkdirSync(under(folder, parent), { recursive: true }))) continue;
      made.add(parent.toString('latin1'));
    }
    // Nothing there any more, or something else: the next commit sees what came of it.
    const source = project.openWorkFile(path);
    if (source && 'link' in source) links.push({ text: source.link, target });
    if (source && 'handle' in source) {
      bytes += source.size;
      await writeCopy(source, target);
    }
    await pause();
  }
  // Last of all, so that no other file is written through them.
  for (const { text, target } of links) tryTo(() => symlinkSync(text, target));
  return next;
}

/**
 * Refuses a project in which a pipe stands in place of a file that git reads by itself, such as `.gitignore`: git
 * would wait for somebody to write into it.
 */
export async function refusePipes(root: string): Promise<void> {
  const options = { env: childEnv(), timeout: 60_000 };
  const pipes = await new Promise<string>((resolve) => {
    // Folders that can't be read make it fail, and git passes over them as well.
    execFile('find', [root, '-name', '.git*', '-type', 'p'], options, (_error, found) => resolve(found));
  });
  const [pipe] = pipes.split('\n');
  if (pipe) throw new Error(`„${relative(root, pipe)}“ ist keine gewöhnliche Datei`);
}

/** Removes a folder that only the daemon writes. Thousands of files would hold up everything else in this process. */
export async function removeTree(folder: string): Promise<void> {
  await promisify(execFile)('rm', ['-rf', '--', folder], { env: childEnv() });
}
