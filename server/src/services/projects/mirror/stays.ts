/**
 * Finds what never travels from the mirror to the device: files that git ignores, and those in submodules and cloned
 * repositories.
 */

import { join } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { git } from '#base/git/run.ts';
import { readDirSafely, statusOf } from '#base/safe-fs/index.ts';
import { isSkippedDir, mirrorSkipped } from '#services/node/project-folders/mirror-files.ts';

const TIMEOUT_MS = 20_000;
const ENTRIES_MAX = 1_000;
const FILES_MAX = 10_000;
const SUBMODULE = /^160000 \w+ \d\t/;

/** Lists the files and, ending in "/", the folders that git ignores. */
export const LIST_IGNORED = ['ls-files', '-z', '-o', '-i', '--exclude-standard', '--directory'] as const;

/** Returns the files and, ending in "/", the folders. Leaves out what programs install. Empty without a repository. */
export async function stayingEntries(mirror: string): Promise<string[]> {
  const gitDir = join(mirror, '.git');
  if (!statusOf(gitDir)) return [];
  const list = async (args: readonly string[]) => {
    const command = { args, bulk: true, timeout: TIMEOUT_MS };
    return (await git({ folder: mirror, gitDir }, command).catch(() => '')).split('\0').filter(Boolean);
  };
  const ignored = await list(LIST_IGNORED);
  // A repository that was added like a plain folder is a submodule, too, although no `.gitmodules` names it.
  const submodules = (await list(['ls-files', '-z', '--stage']))
    .filter((line) => SUBMODULE.test(line))
    .map((line) => line.replace(SUBMODULE, ''));
  // Git lists a cloned repository as a folder, and nothing in it.
  const clones = (await list(['ls-files', '-z', '-o', '--exclude-standard'])).filter((path) =>
    path.endsWith('/'),
  );
  const filled = submodules.filter((path) => readDirSafely(mirror, path.split('/'))?.length);
  return [
    ...filled.map((path) => `${path}/`),
    ...clones,
    ...ignored.filter((path) => !isInstalled(path)),
  ].slice(0, ENTRIES_MAX);
}

/** Whether programs install or create an ignored entry by themselves, such as `node_modules`. */
export function isInstalled(path: string): boolean {
  return mirrorSkipped(path) || path.split('/').some((name) => isSkippedDir(name, false));
}

/** Returns the files of these entries that have changed since a time. */
export async function changedSince(
  mirror: string,
  entries: readonly string[],
  since: string,
): Promise<string[]> {
  const slices = new Slices();
  const changed: string[] = [];
  const isNew = (mtimeMs: number) => mtimeMs >= Date.parse(since);
  const folders: string[][] = [];
  for (const entry of entries) {
    const status = entry.endsWith('/') ? null : statusOf(join(mirror, entry));
    if (status === null) folders.push(entry.slice(0, -1).split('/'));
    else if (status && isNew(Number(status.mtimeMs))) changed.push(entry);
  }
  let seen = 0;
  for (let folder = folders.pop(); folder && seen < FILES_MAX; folder = folders.pop()) {
    for (const entry of readDirSafely(mirror, folder) ?? []) {
      seen++;
      const names = [...folder, entry.name];
      if (entry.kind === 'dir' && !isSkippedDir(entry.name, false)) folders.push(names);
      else if (entry.kind === 'file' && isNew(entry.mtimeMs)) changed.push(names.join('/'));
    }
    await slices.pause();
  }
  return changed.sort();
}
