/**
 * Finds the ignored files that the list of a project folder contains nevertheless, because only the person's device
 * knows their rules: the person's own ones for all repositories, and, if the folder has no repository, those of one
 * around it, as for one app among many, or of several inside it, as for a customer's website and shop.
 */

import { dirname, join, relative, sep } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { excluded, run } from '#base/git/operations.ts';
import { git } from '#base/git/run.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { personalIgnoreFile } from './device-git.ts';
import { GitUnusable } from './mirror-files.ts';
import { isHomeFolder } from './roots.ts';

const TIMEOUT_MS = 60_000;

/**
 * Returns the paths that the repository nearest to each of them ignores, or that lie in a repository which the next one
 * around it ignores. If the folder has a repository of its own, its list already lacks what the rules in it ignore.
 * Throws `GitUnusable` if git doesn't answer.
 */
export async function ignoredElsewhere(folder: string, paths: readonly string[]): Promise<string[]> {
  if (isHomeFolder(folder)) return [];
  if (hasRepository(folder)) return (await personalIgnoreFile(folder)) ? await ignoredBy(folder, paths) : [];
  /** The paths to ask each repository about. The one around the folder has the key null. */
  const questions = new Map<string | null, string[]>();
  const known = new Map<string, string | null>([['.', null]]);
  const slices = new Slices();
  function ask(path: string): void {
    const repository = repositoryBelow(folder, dirname(path), known);
    const others = questions.get(repository);
    if (others) others.push(path);
    else questions.set(repository, [path]);
    // Git answers only for the folder of a submodule, and not for the files in it.
    if (!others && repository !== null) ask(repository);
  }
  for (const path of paths) {
    ask(path);
    await slices.pause();
  }

  const ignored = new Set<string>();
  // A repository has a longer path than those around it, so their answers about its folder are there first.
  const outerFirst = [...questions].sort(([a], [b]) => (a ?? '').length - (b ?? '').length);
  for (const [repository, asked] of outerFirst) {
    for (const path of await ignoredIn(folder, repository, asked, ignored)) ignored.add(path);
  }
  return paths.filter((path) => ignored.has(path));
}

/** Returns the folders of the repositories to which these files belong. */
export function repositoriesOf(folder: string, paths: readonly string[]): string[] {
  if (hasRepository(folder)) return [folder];
  const known = new Map<string, string | null>([['.', null]]);
  const below = new Set(paths.map((path) => repositoryBelow(folder, dirname(path), known)));
  return [...below].flatMap((path) => (path === null ? (repositoryAbove(folder) ?? []) : join(folder, path)));
}

async function ignoredIn(
  folder: string,
  repository: string | null,
  paths: readonly string[],
  ignored: ReadonlySet<string>,
): Promise<readonly string[]> {
  if (repository === null) return await ignoredAround(folder, paths);
  if (ignored.has(repository)) return paths;
  const own = paths.map((path) => path.slice(repository.length + 1));
  const found = await ignoredBy(join(folder, repository), own);
  return found.map((path) => `${repository}/${path}`);
}

/**
 * Returns the paths that the surrounding repository ignores. Empty if there is no such repository, or if it ignores the
 * whole folder: then it says nothing about the single files.
 */
async function ignoredAround(folder: string, paths: readonly string[]): Promise<string[]> {
  const top = repositoryAbove(folder);
  if (top === null) return [];
  const own = relative(top, folder).split(sep).join('/');
  const ignored = await ignoredBy(top, [own, ...paths.map((path) => `${own}/${path}`)]);
  return ignored.includes(own) ? [] : ignored.map((path) => path.slice(own.length + 1));
}

async function ignoredBy(top: string, paths: readonly string[]): Promise<string[]> {
  const personal = (await personalIgnoreFile(top)) ?? '/dev/null';
  const settings = [['core.excludesFile', personal]] as const;
  const repository = { folder: top, gitDir: join(top, '.git'), settings };
  try {
    return await run(excluded(paths), (command) =>
      git(repository, { ...command, bulk: true, timeout: TIMEOUT_MS }),
    );
  } catch {
    throw new GitUnusable();
  }
}

/**
 * Returns the nearest folder above that has a repository. A home folder doesn't count: its repository holds settings
 * and often ignores everything else.
 */
function repositoryAbove(folder: string): string | null {
  for (let at = dirname(folder); at !== dirname(at) && !isHomeFolder(at); at = dirname(at)) {
    if (hasRepository(at)) return at;
  }
  return null;
}

/** Returns the nearest folder with a repository, from a relative path upwards. `known` caches the folders' answers. */
function repositoryBelow(folder: string, path: string, known: Map<string, string | null>): string | null {
  const before = known.get(path);
  if (before !== undefined) return before;
  const found = hasRepository(join(folder, path)) ? path : repositoryBelow(folder, dirname(path), known);
  known.set(path, found);
  return found;
}

function hasRepository(folder: string): boolean {
  return Boolean(statusOf(join(folder, '.git', 'HEAD')) || statusOf(join(folder, '.git'))?.isFile());
}
