/**
 * The daemon's own bare clone of a device project's repository, in `git/` of the data home. No container mounts it.
 *
 * `refs/heads/` has the base branch as origin has it. The daemon's commits have refs of their own (`refs/norv/…`), because
 * a person may check out such a branch and thereby make it the base branch, which every fetch sets back to origin's state.
 */

import { lstatSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { tryTo } from '#base/safe-fs/handles.ts';
import { type GitAccess, must, type RunResult, run } from './runner.ts';

const FETCH_TIMEOUT_MS = 300_000;
/** The age from which a lock is certainly left over, because no command takes that long. */
const OLD_LOCK_MS = FETCH_TIMEOUT_MS + 60_000;

/**
 * Garbage collection must not continue in the background after a command, because the project's next operation may have
 * begun.
 */
const SETTINGS = [
  ['gc.autoDetach', 'false'],
  ['maintenance.autoDetach', 'false'],
  ['safe.directory', '*'],
] as const;

interface PrivateCommand {
  args: readonly string[];
  /** A folder whose files git reads, with an index for them. */
  files?: { folder: string; index: string };
  author?: { name: string; address: string };
  input?: string;
  timeout?: number;
}

export class PrivateClone {
  readonly folder: string;

  constructor(home: string) {
    this.folder = join(home, 'git');
  }

  run({ files, ...command }: PrivateCommand, access?: GitAccess): Promise<RunResult> {
    const place = files ? { folder: files.folder } : { folder: this.folder, bare: true };
    return run(
      { ...place, gitDir: this.folder, settings: SETTINGS },
      { ...command, index: files?.index },
      access,
    );
  }

  /** Fetches a branch from origin, and returns its commit. */
  async fetch(access: GitAccess, branch: string): Promise<string> {
    await this.#init();
    const ref = `refs/heads/${branch}`;
    // Delete refs that conflict with the branch. Git cannot store both `a` and `a/b`, and the base branch may have
    // changed from one to the other.
    const known = await must(this.run({ args: ['for-each-ref', '--format=%(refname)', 'refs/heads'] }));
    for (const other of known.split('\n')) {
      if (ref.startsWith(`${other}/`) || other.startsWith(`${ref}/`)) await this.deleteRef(other);
    }
    const args = ['fetch', '-q', '--no-tags', '--no-write-fetch-head', access.url, `+${ref}:${ref}`];
    await must(this.run({ args, timeout: FETCH_TIMEOUT_MS }, access), 'fetch');
    return must(this.run({ args: ['rev-parse', '--verify', ref] }));
  }

  async isAncestor(older: string, newer: string): Promise<boolean> {
    return (await this.run({ args: ['merge-base', '--is-ancestor', older, newer] })).ok;
  }

  /**
   * Stores a commit as the state of a `norv/` branch: the daemon's latest commit, or the one from which the branch
   * starts.
   */
  async keep(branch: string, commit: string): Promise<void> {
    await must(this.run({ args: ['update-ref', `refs/${branch}`, commit] }), 'commit');
  }

  async forget(branch: string): Promise<void> {
    await this.deleteRef(`refs/${branch}`);
  }

  private async deleteRef(ref: string): Promise<void> {
    await this.run({ args: ['update-ref', '-d', ref] });
  }

  async #init(): Promise<void> {
    // Git creates the folder `objects` last, so an interrupted initialisation lacks it.
    const isComplete = ['HEAD', 'objects'].every((name) =>
      lstatSync(join(this.folder, name), { throwIfNoEntry: false }),
    );
    if (isComplete) return this.#removeOldLocks();
    mkdirSync(this.folder, { recursive: true });
    await must(run({ folder: this.folder }, { args: ['init', '-q', '--bare'] }), 'init');
  }

  /**
   * Removes old lock files. A killed git process leaves them behind, and every later change of the same ref would fail.
   */
  #removeOldLocks(): void {
    const folders = ['', 'refs'];
    for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
      for (const entry of readdirSync(join(this.folder, folder), { withFileTypes: true })) {
        const path = join(folder, entry.name);
        if (entry.isDirectory() && folder) folders.push(path);
        if (!entry.name.endsWith('.lock')) continue;
        const lock = join(this.folder, path);
        tryTo(() => Date.now() - lstatSync(lock).mtimeMs > OLD_LOCK_MS && rmSync(lock));
      }
    }
  }
}
