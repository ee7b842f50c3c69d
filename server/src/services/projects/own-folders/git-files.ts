/**
 * Asks git which files of an own folder need no copy. Agents can write the folder's git settings, which may name
 * programs that git starts to compare files. They would run on this machine, outside of the agents' containers.
 */

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { git, type Repository } from '#base/git/run.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { committedFiles } from '#services/node/project-folders/device-git.ts';
import { isSkippedDir } from '#services/node/project-folders/mirror-files.ts';
import { LIST_IGNORED } from '../mirror/stays.ts';

/** A pipe in place of a `.gitignore` would block git forever. */
const TIMEOUT_MS = 60_000;

/**
 * Returns the relative paths of the files that are the same in the newest commit, and of the ignored folders that
 * programs fill. Another ignored folder, such as "daten", may hold a person's only measurements. To compare files, git
 * works in a repository of the daemon's below `home`, which has no settings, and reads only the index and the objects of
 * the folder's own.
 */
export async function coveredByGit(folder: string, home: string): Promise<ReadonlySet<string>> {
  const own = { folder, gitDir: join(folder, '.git') };
  if (!statusOf(own.gitDir)) return new Set();
  const [ignored, places] = await Promise.all([
    ask(own, LIST_IGNORED),
    ask(own, ['rev-parse', 'HEAD', '--git-path', 'objects', '--git-path', 'index']),
  ]);
  const folders = (ignored ?? '')
    .split('\0')
    .flatMap((path) => (path.endsWith('/') && isFilledByPrograms(path) ? path.slice(0, -1) : []));
  const [commit, objects, index] = places?.split('\n') ?? [];
  if (!index) return new Set(folders);
  const gitDir = join(home, 'git');
  for (const name of ['objects/info', 'refs']) mkdirSync(join(gitDir, name), { recursive: true });
  writeFileSync(join(gitDir, 'HEAD'), `${commit}\n`);
  writeFileSync(join(gitDir, 'objects/info/alternates'), `${objects}\n`);
  const committed = await committedFiles(folder, (args) => ask({ folder, gitDir }, args, index));
  return new Set([...folders, ...committed]);
}

function isFilledByPrograms(path: string): boolean {
  return path.split('/').some((name) => name.startsWith('.') || isSkippedDir(name, true));
}

/** Returns null if git fails. */
function ask(repository: Repository, args: readonly string[], index?: string): Promise<string | null> {
  return git(repository, { args, index, bulk: true, timeout: TIMEOUT_MS }).catch(() => null);
}
