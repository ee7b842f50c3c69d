/**
 * Finds the ignored files that the list of a project folder contains nevertheless, because only the person's device
 * knows their rules: the person's own ones for all repositories, those of other branches, and, if the folder has no
 * repository, those of one around it, as for one app among many, or of several inside it, as for a customer's website
 * and shop.
 */

import { rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { Slices } from '#base/async/slices.ts';
import { makeTempFolder } from '#base/files/temp-folder.ts';
import { excluded, run, splitNul } from '#base/git/operations.ts';
import { type GitCommand, GitFailed, git } from '#base/git/run.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { personalIgnoreFile } from './device-git.ts';
import { GitUnusable } from './mirror-files.ts';
import { isHomeFolder } from './roots.ts';

const TIMEOUT_MS = 60_000;
/** A line that a commit has added to an ignore file. A rule for all files means only the files of its own branch. */
const ADDED_RULE = /^\+(?!\+\+ |[/*]*\r?$)(.+)/;

/**
 * Returns the paths that the repository nearest to each of them ignores, or that lie in a repository which the next one
 * around it ignores. If the folder has a repository of its own, its list already lacks what the rules in it ignore.
 * Throws `GitUnusable` if git doesn't answer.
 */
export async function ignoredElsewhere(folder: string, paths: readonly string[]): Promise<string[]> {
  if (isHomeFolder(folder)) return [];
  if (hasRepository(folder)) return await ignoredBy(folder, paths);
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

/** Returns the paths that the surrounding repository ignores. Empty if there is no such repository. */
async function ignoredAround(folder: string, paths: readonly string[]): Promise<string[]> {
  const top = repositoryAbove(folder);
  if (top === null) return [];
  const own = relative(top, folder).split(sep).join('/');
  const ignored = await ignoredBy(top, [own, ...paths.map((path) => `${own}/${path}`)], own);
  return ignored.map((path) => path.slice(own.length + 1));
}

/** Rules that ignore the folder `own` as a whole say nothing about the single files in it, so they do not count. */
async function ignoredBy(top: string, paths: readonly string[], own = ''): Promise<string[]> {
  const repository = { folder: top, gitDir: join(top, '.git') };
  const ask = (command: GitCommand) => git(repository, { ...command, bulk: true, timeout: TIMEOUT_MS });
  let temp: string | null = null;
  try {
    // Git never ignores tracked files, but would compare each of these paths with all of them.
    const tracked = new Set(splitNul(await ask({ args: ['ls-files', '-z'] })));
    const untracked = paths.filter((path) => !tracked.has(path));
    const files = [(await personalIgnoreFile(top)) ?? '/dev/null'];
    const others = untracked.length > 0 ? await rulesElsewhere(ask) : [];
    if (others.length > 0) {
      temp = makeTempFolder('rules');
      files.push(join(temp, 'rules'));
      writeFileSync(join(temp, 'rules'), others.join('\n'));
    }
    const ignored = new Set<string>();
    for (const file of files) {
      const settings = [['core.excludesFile', file]] as const;
      const found = await run(excluded(untracked), (command) => ask({ ...command, settings }));
      if (!found.includes(own)) for (const path of found) ignored.add(path);
    }
    return paths.filter((path) => ignored.has(path));
  } catch {
    throw new GitUnusable();
  } finally {
    if (temp !== null) rmSync(temp, { recursive: true });
  }
}

/**
 * Returns the rules that other local branches have added to the top `.gitignore`, and the current one never had. After
 * a switch to an older branch, git would otherwise list the person's `.env`.
 */
async function rulesElsewhere(ask: (command: GitCommand) => Promise<string>): Promise<string[]> {
  const addedIn = async (...commits: string[]) => {
    const format = ['--reverse', '--format=', '-p', '-U0', '--text', '--no-color', '--no-textconv'];
    const args = ['log', '--ignore-missing', ...format, ...commits, '--', '.gitignore'];
    const output = await ask({ args }).catch((error) => {
      // A partial clone lacks earlier contents.
      if (error instanceof GitFailed && error.status !== null) return '';
      throw error;
    });
    return output.split('\n').flatMap((line) => ADDED_RULE.exec(line)?.[1] ?? []);
  };
  const others = await addedIn('--branches', '--not', 'HEAD');
  if (others.length === 0) return [];
  const own = new Set(await addedIn('HEAD'));
  return others.filter((rule) => !own.has(rule));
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
