/**
 * Reads what agents have staged in a project's own index.
 *
 * Agents can forge that index, so git only lists a copy of it and never uses it to look at work files. The entries
 * then go through `update-index`, which rejects paths such as `../x`, and carry no file times that git would trust.
 */

import { LITERAL, splitNul } from './operations.ts';
import type { PrivateCopy } from './private-copy.ts';
import { type GitCommand, GitFailed } from './run.ts';
import { pause } from './shared-repository.ts';

type Copy = Pick<PrivateCopy, 'git' | 'sharedIndexCopy'>;

const IN_CONFLICT = /^\d+ \w+ [123]\t/;

/**
 * Stages in the daemon's index what agents staged below `paths`, compared with the tree `base`. A file in conflict
 * becomes an ordinary tracked file. Returns whether there was anything, and the files in conflict, with one character
 * per byte. The blobs are not taken over: the caller must add these files again from the work tree.
 */
export async function adoptStaged(
  copy: Copy,
  base: string,
  paths: readonly string[],
): Promise<{ hasStaged: boolean; conflicts: ReadonlySet<string> }> {
  const entries = await stagedEntries(copy, (args) => [LITERAL, ...args, '--', ...paths], [base]);
  const merged = entries.map((entry) => entry.replace(/^(\d+ \w+) \d\t/, '$1 0\t'));
  await apply(copy, merged);
  const conflicts = entries.filter((entry) => IN_CONFLICT.test(entry));
  return {
    hasStaged: entries.length > 0,
    conflicts: new Set(conflicts.map((entry) => entry.replace(IN_CONFLICT, ''))),
  };
}

/** After a commit of `paths` alone, stages everything else again as agents left it, conflicts included. */
export async function restageOthers(copy: Copy, base: string, paths: readonly string[]): Promise<void> {
  const others = ['.', ...paths.map((path) => `:(exclude,literal)${path}`)];
  // A file that was only announced with `git add -N` would otherwise come back staged as empty.
  const options = ['--ita-invisible-in-index', base];
  await apply(copy, await stagedEntries(copy, (args) => [...args, '--', ...others], options));
}

/** The differences as lines for `update-index --index-info`. Empty if the index is missing or damaged. */
async function stagedEntries(
  copy: Copy,
  limited: (args: string[]) => string[],
  diffArgs: string[],
): Promise<string[]> {
  const index = copy.sharedIndexCopy();
  if (!index) return [];
  const command: Omit<GitCommand, 'args'> = { index, encoding: 'latin1', bulk: true };
  const list = async (...args: string[]) => splitNul(await copy.git({ ...command, args: limited(args) }));
  try {
    const options = ['--cached', '--raw', '-z', '--no-renames', '--ignore-submodules=none'];
    const diff = await list('diff-index', ...options, ...diffArgs);
    const entries: string[] = [];
    let hasConflicts = false;
    for (let at = 0; at < diff.length; at += 2) {
      // The mode of a removed file, and of one in conflict, is 0, which removes the entry.
      const [, mode, , hash, status] = (diff[at] ?? '').split(' ');
      entries.push(`${mode} ${hash} 0\t${diff[at + 1]}`);
      hasConflicts ||= status === 'U';
      await pause();
    }
    return hasConflicts ? entries.concat(await list('ls-files', '--unmerged', '-z')) : entries;
  } catch (error) {
    if (error instanceof GitFailed && error.status !== null) return [];
    throw error;
  }
}

async function apply(copy: Copy, entries: readonly string[]): Promise<void> {
  if (entries.length === 0) return;
  const input = `${entries.join('\0')}\0`;
  await copy.git({ args: ['update-index', '-z', '--index-info'], input, encoding: 'latin1', bulk: true });
}
