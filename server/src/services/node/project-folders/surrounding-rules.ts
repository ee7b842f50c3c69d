/** Finds the files of a folder that are ignored by a repository around it, such as the `.env` of one app among many. */

import { dirname, join, relative, sep } from 'node:path';
import { GitFailed, git } from '#base/git/run.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { GitUnusable } from './mirror-files.ts';
import { isHomeFolder } from './roots.ts';

const TIMEOUT_MS = 60_000;

/**
 * Returns those of the paths that the surrounding repository ignores. Empty without one, and if it ignores the whole
 * folder: then it says nothing about the single files. Throws `GitUnusable` if git doesn't answer.
 */
export async function ignoredAround(folder: string, paths: readonly string[]): Promise<string[]> {
  const top = repositoryAbove(folder);
  if (top === null || paths.length === 0) return [];
  const own = relative(top, folder).split(sep).join('/');
  const input = [own, ...paths.map((path) => `${own}/${path}`)].join('\0');
  const command = { args: ['check-ignore', '-z', '--stdin'], input, bulk: true, timeout: TIMEOUT_MS };
  const output = await git({ folder: top, gitDir: join(top, '.git') }, command).catch((error) => {
    // The exit code for "none of them".
    if (error instanceof GitFailed && error.status === 1 && error.stderr === '') return '';
    throw new GitUnusable();
  });
  const ignored = output.split('\0').filter(Boolean);
  return ignored.includes(own) ? [] : ignored.map((path) => path.slice(own.length + 1));
}

/**
 * Returns the nearest folder above that has a repository. A home folder doesn't count: its repository holds settings, and
 * often ignores everything else.
 */
function repositoryAbove(folder: string): string | null {
  for (let at = dirname(folder); at !== dirname(at) && !isHomeFolder(at); at = dirname(at)) {
    if (statusOf(join(at, '.git', 'HEAD')) || statusOf(join(at, '.git'))?.isFile()) return at;
  }
  return null;
}
