/**
 * Git access. The `Git` class versions a trusted folder such as the data folder; `project.ts` handles repositories
 * that agents can write.
 *
 * A caller writes its files and then commits. `Git` is synchronous, so no other change can come in between. Every
 * git command goes through `run.ts`, which forces options that keep a repository from starting programs such as
 * hooks.
 */

import { existsSync, lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { HistoryEntry } from '@norv/shared/records/agent';
import { identityOf } from './authors.ts';
import {
  checkedHash,
  excluded,
  existsIn,
  fields,
  ignored,
  LITERAL,
  log,
  nestedRepositories,
  run,
  runSync,
  type Steps,
  show,
  versions,
} from './operations.ts';
import { ProjectRepository } from './project.ts';
import {
  type GitCommand,
  GitFailed,
  git,
  gitInstalled,
  gitSync,
  type Repository,
  type Setting,
  withoutPrograms,
} from './run.ts';
import { removeTree } from './work-files.ts';

export {
  GITIGNORE,
  GitConfigRefused,
  GitRepositoryBroken,
  gitConfigWarning,
  maskedGitKey,
  SUBMODULE_KEY,
} from './texts.ts';
export { GitFailed, type ProjectRepository };

/** The whole process waits for each command of `Git`, so `commit` reads the hash from the output instead of asking. */
const FULL_HASHES: Setting = ['core.abbrev', '40'];

/** The first line after a commit, such as "[main 1234…] Message" or "[main (root-commit) 1234…] Message". */
const COMMIT_SUMMARY = /^\[[^\n\]]* ([0-9a-f]{40})\] /;

/**
 * The versions of a folder that only the daemon and the person at this machine write, such as the data folder.
 * Everything happens at once, so that a change and its commit are one step.
 */
export class Git {
  private readonly repository: Repository;

  private constructor(root: string, settings: readonly Setting[] = []) {
    this.repository = { folder: root, gitDir: join(root, '.git'), settings };
  }

  /**
   * The repository of the folder, created when there is none; null where git is not installed. Where agents write,
   * as in projects, it takes `strictConfig` and a folder of the daemon's own for each, and works beside everything
   * else. Containers may then replace `root`, but not the folder it stands in.
   */
  static open(root: string): Git | null;
  static open(root: string, options: { strictConfig: true; gitFolder: string }): ProjectRepository | null;
  static open(
    root: string,
    options?: { strictConfig: true; gitFolder: string },
  ): Git | ProjectRepository | null {
    if (options) return gitInstalled() ? projectRepository(root, options.gitFolder) : null;
    try {
      if (!hasRepository(root) || isHalfMade(root))
        gitSync({ folder: root }, { args: ['init', '-q', '-b', 'main'] });
      // A restored data folder may bring a configuration that names programs.
      const keys = fields(new Git(root).git({ args: ['config', '--null', '--name-only', '--list'] }));
      return new Git(root, withoutPrograms(keys));
    } catch (error) {
      // Asked only now: the daemon's start waits for every process.
      if (gitInstalled()) throw error;
      return null;
    }
  }

  /** Deletes the private copy of a project's repository. No command may be running in it. */
  static async forget(gitFolder: string): Promise<void> {
    projects.delete(gitFolder);
    if (existsSync(gitFolder)) await removeTree(gitFolder);
  }

  /**
   * The history of a folder that has one; null when there is none. Nothing is created and no work file read, so
   * agents may write the folder and its configuration at the same moment. A repository that borrows from another
   * folder has no history here.
   */
  static exists(root: string): GitHistory | null {
    if (!hasRepository(root) || !gitInstalled()) return null;
    const repository = { folder: root, gitDir: join(root, '.git') };
    return {
      log: async (paths, n = 50) =>
        (await standsAlone(repository.gitDir))
          ? run(log(paths, n), (command) => git(repository, command))
          : [],
    };
  }

  /** One command of git, with what it wrote. */
  run(args: readonly string[], author?: string, input?: string): string {
    return this.git({ args, author: author === undefined ? undefined : identityOf(author), input });
  }

  /** Uncommitted paths that the ignore rules let through. */
  changed(paths: readonly string[] = []): string[] {
    const args = [LITERAL, 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=all'];
    return fields(this.git({ args: [...args, '--', ...paths] })).map((field) => field.slice(3));
  }

  /**
   * The nested repositories below the paths into which `restore` of this commit would write. Git records only
   * their commit, so their files have no version here and `changed` does not list them.
   */
  nestedOverwrittenBy(hash: string, paths: readonly string[]): string[] {
    const list = (...args: string[]) => fields(this.git({ args: [LITERAL, ...args] }));
    const nested = nestedRepositories(list('ls-files', '--stage', '-z', '--', ...paths));
    if (nested.length === 0) return [];
    const files = list('ls-tree', '-r', '-z', '--name-only', checkedHash(hash), '--', ...nested);
    return nested.filter((folder) => files.some((file) => file.startsWith(`${folder}/`)));
  }

  /** Untracked paths below a folder that the ignore rules exclude; a folder ends in "/". */
  ignored(path: string): string[] {
    return this.all(ignored(path));
  }

  /** Which of the paths the ignore rules themselves exclude. */
  excluded(paths: readonly string[]): string[] {
    return this.all(excluded(paths));
  }

  /**
   * Commits all changes, or only those of the paths; null when there are none. A path that git cannot add, such as
   * a nested repository without a commit, is logged and stays uncommitted.
   */
  commit(author: string, message: string, paths?: readonly string[]): string | null {
    if (paths?.length === 0) return null;
    const only = ['--', ...(paths ?? ['.'])];
    this.stage(only);
    try {
      // With paths, what else is staged stays out: a commit that failed may have left it there.
      const args = [LITERAL, 'commit', '-m', message, ...(paths ? only : [])];
      const { settings = [] } = this.repository;
      const repository = { ...this.repository, settings: [...settings, FULL_HASHES] };
      const [, hash] = COMMIT_SUMMARY.exec(gitSync(repository, { args, author: identityOf(author) })) ?? [];
      return hash ?? this.git({ args: ['rev-parse', 'HEAD'] }).trim();
    } catch (error) {
      // Without changes git ends with exit code 1, but there are other reasons for that code.
      if (!(error instanceof GitFailed) || error.status !== 1 || this.isStaged(only)) throw error;
      return null;
    }
  }

  /** The commits that touch the paths, newest first. */
  log(paths: readonly string[], n = 50): HistoryEntry[] {
    return this.all(log(paths, n));
  }

  /** A file as it was in each of the commits; null where there is none. */
  versions(hashes: readonly string[], path: string): (string | null)[] {
    return this.all(versions(hashes, path));
  }

  /** The patch of one commit, limited to the paths. */
  show(hash: string, paths: readonly string[]): string {
    return this.all(show(hash, paths));
  }

  /** Puts a path back to its state in a commit, without committing that. Files that came later stay. */
  restore(hash: string, path: string): void {
    checkedHash(hash);
    this.git({ args: [LITERAL, 'rm', '-r', '-q', '--cached', '--ignore-unmatch', '--', path] });
    this.git({ args: [LITERAL, 'checkout', hash, '--', path] });
  }

  existsIn(hash: string, path: string): boolean {
    return this.all(existsIn(hash, path));
  }

  private stage(only: readonly string[]): void {
    try {
      this.git({ args: [LITERAL, 'add', '-A', '--ignore-errors', ...only] });
    } catch (error) {
      // With exit code 1, git has added everything else.
      if (!(error instanceof GitFailed) || error.status !== 1) throw error;
      console.warn(`[norvd] Nicht alles versioniert: ${error.message.split('\n', 1)}`);
    }
  }

  private isStaged(only: readonly string[]): boolean {
    try {
      this.git({ args: [LITERAL, 'diff', '--cached', '--quiet', '--no-ext-diff', '--no-textconv', ...only] });
      return false;
    } catch (error) {
      if (error instanceof GitFailed && error.status === 1) return true;
      throw error;
    }
  }

  private git(command: GitCommand): string {
    return gitSync(this.repository, command);
  }

  private all<T>(steps: Steps<T>): T {
    return runSync(steps, (command) => this.git(command));
  }
}

/** What was committed, asked beside everything else. */
export type GitHistory = Pick<ProjectRepository, 'log'>;

/**
 * Whether all that tells a repository's history lies in its own folder. Through a link, or a file that names another
 * folder, an agent could have any repository of this machine read out.
 */
async function standsAlone(gitDir: string): Promise<boolean> {
  const statusOf = (name: string) => lstatSync(join(gitDir, name), { throwIfNoEntry: false });
  try {
    if (statusOf('commondir') || statusOf('objects/info/alternates')) return false;
    const files = ['', 'HEAD', 'config', 'packed-refs', 'shallow', 'refs', 'objects'].map(statusOf);
    const below = ['refs', 'objects'].map((folder) =>
      readdir(join(gitDir, folder), { recursive: true, withFileTypes: true }),
    );
    const entries = [...files, ...(await Promise.all(below)).flat()];
    return entries.every((entry) => !entry || entry.isFile() || entry.isDirectory());
  } catch {
    return false;
  }
}

/** Everybody gets the same one, so that commits wait for each other. */
function projectRepository(root: string, gitFolder: string): ProjectRepository {
  const known = projects.get(gitFolder);
  if (known?.root === root) return known;
  const project = new ProjectRepository(root, gitFolder);
  projects.set(gitFolder, project);
  return project;
}

const projects = new Map<string, ProjectRepository>();

/** A kill or a full disk has ended `git init`, which makes the objects' folder last. Another one finishes its work. */
function isHalfMade(root: string): boolean {
  const gitDir = join(root, '.git');
  return lstatSync(gitDir).isDirectory() && !existsSync(join(gitDir, 'objects'));
}

function hasRepository(root: string): boolean {
  return lstatSync(join(root, '.git'), { throwIfNoEntry: false }) !== undefined;
}
