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
import { whoActs } from '../acting-person.ts';
import { identityOf } from './authors.ts';
import {
  excluded,
  existsIn,
  ignored,
  LITERAL,
  log,
  run,
  runSync,
  type Steps,
  show,
  splitNul,
  type Version,
  versions,
} from './operations.ts';
import { ProjectRepository } from './project.ts';
import {
  FolderMissing,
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
  GitBusy,
  GitConfigRefused,
  gitConfigWarning,
  maskedGitKey,
  SUBMODULE_KEY,
} from './texts.ts';
export { FolderMissing, type ProjectRepository };

/**
 * Makes `git commit` print the full hash, so that `commit` need not start a second command. The whole process waits for
 * each command of `Git`.
 */
const FULL_HASHES: Setting = ['core.abbrev', '40'];

/** Lists the uncommitted paths that are not ignored. Paths may follow. */
const STATUS = [LITERAL, 'status', '--porcelain', '-z', '--no-renames', '--untracked-files=all', '--'];

/** The first line after a commit, such as "[main 1234…] Message" or "[main (root-commit) 1234…] Message". */
const COMMIT_SUMMARY = /^\[[^\n\]]* ([0-9a-f]{40})\] /;

/**
 * Versions a folder that only the daemon and the person at this machine write, such as the data folder. All operations
 * are synchronous, so a change and its commit are one step.
 */
export class Git {
  private readonly repository: Repository;

  private constructor(root: string, settings: readonly Setting[] = []) {
    this.repository = { folder: root, gitDir: join(root, '.git'), settings };
  }

  /**
   * Opens the folder's repository and creates it if necessary. Returns null if git is not installed.
   *
   * For a folder that agents can write, such as a project, pass `strictConfig` and a `gitFolder` that belongs to the
   * daemon and is used for this folder only. The returned repository is asynchronous. Containers may then replace
   * `root`, but not the folder that contains it.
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
      // A restored data folder may contain a git configuration that starts programs.
      const keys = splitNul(new Git(root).git({ args: ['config', '--null', '--name-only', '--list'] }));
      return new Git(root, withoutPrograms(keys));
    } catch (error) {
      // Check this only after a failure, because each process delays the daemon's start.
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
   * Reads the history of a folder. Null if the folder has no repository. Creates nothing and reads no work files, so
   * agents may change the folder and its git configuration at the same time. The history is empty if the repository
   * uses files of another folder.
   */
  static exists(root: string): GitHistory | null {
    if (!hasRepository(root) || !gitInstalled()) return null;
    const repository = { folder: root, gitDir: join(root, '.git') };
    return {
      log: async (paths, n = 50) =>
        (await isSelfContained(repository.gitDir))
          ? run(log(paths, n), (command) => git(repository, command))
          : [],
    };
  }

  /** Runs a git command and returns its output. */
  run(args: readonly string[], author?: string, input?: string): string {
    return this.git({ args, author: author === undefined ? undefined : identityOf(author), input });
  }

  /** The uncommitted paths that are not ignored. */
  changed(paths: readonly string[] = []): string[] {
    return changedPaths(this.git({ args: [...STATUS, ...paths] }));
  }

  /** All uncommitted paths, without blocking the process meanwhile. */
  async findChanged(): Promise<string[]> {
    // Without this option, `git status` may lock the index, and a commit at the same moment would fail.
    return changedPaths(await git(this.repository, { args: ['--no-optional-locks', ...STATUS] }));
  }

  /** The untracked paths below a folder that are ignored. A folder's path ends in "/". */
  ignored(path: string): string[] {
    return this.all(ignored(path));
  }

  /** The paths among the given ones that are ignored. */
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
      // With paths, other staged changes are not committed. A failed commit may have left some.
      const args = [LITERAL, 'commit', '-m', message, ...(paths ? only : [])];
      const { settings = [] } = this.repository;
      const repository = { ...this.repository, settings: [...settings, FULL_HASHES] };
      const [, hash] =
        COMMIT_SUMMARY.exec(gitSync(repository, { args, author: identityOf(whoActs(author)) })) ?? [];
      return hash ?? this.git({ args: ['rev-parse', 'HEAD'] }).trim();
    } catch (error) {
      // Without changes git ends with exit code 1, but there are other reasons for that code.
      if (!(error instanceof GitFailed) || error.status !== 1 || this.isStaged(only)) throw error;
      return null;
    }
  }

  /** The commits that touch the paths, newest first. A commit that renames a file lists both names. */
  log(paths: readonly string[], n = 50): HistoryEntry[] {
    return this.all(log(paths, n, 'HEAD', ['--no-renames']));
  }

  /** The content of each file in its commit; null where it does not exist. */
  versions(files: readonly Version[]): (string | null)[] {
    return this.all(versions(files));
  }

  /** The patch of one commit, limited to the paths. */
  show(hash: string, paths: readonly string[]): string {
    return this.all(show(hash, paths));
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

/** The paths in the output of `STATUS`. Each comes after two letters for its state and a space. */
function changedPaths(output: string): string[] {
  return splitNul(output).map((field) => field.slice(3));
}

/** Reads the commits of a repository asynchronously. */
export type GitHistory = Pick<ProjectRepository, 'log'>;

/**
 * Whether all files of the repository lie in its own folder. Through a link, or a file that names another folder, an
 * agent could otherwise make the daemon read any repository on this machine.
 */
async function isSelfContained(gitDir: string): Promise<boolean> {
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

/** Returns the same object for the same folder, so that its commits wait for each other. */
function projectRepository(root: string, gitFolder: string): ProjectRepository {
  const known = projects.get(gitFolder);
  if (known?.root === root) return known;
  const project = new ProjectRepository(root, gitFolder);
  projects.set(gitFolder, project);
  return project;
}

const projects = new Map<string, ProjectRepository>();

/**
 * Whether a kill or a full disk interrupted `git init`, which creates the folder `objects` last. Running `git init`
 * again completes the repository.
 */
function isHalfMade(root: string): boolean {
  const gitDir = join(root, '.git');
  return lstatSync(gitDir).isDirectory() && !existsSync(join(gitDir, 'objects'));
}

function hasRepository(root: string): boolean {
  return lstatSync(join(root, '.git'), { throwIfNoEntry: false }) !== undefined;
}
