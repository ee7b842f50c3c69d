import {
  closeSync,
  constants,
  fstatSync,
  fsync,
  openSync,
  type PathLike,
  readlinkSync,
  readSync,
  renameSync,
  unlinkSync,
  writeSync,
} from 'node:fs';
import { basename, dirname } from 'node:path';
import { isDeepStrictEqual, promisify } from 'node:util';
import { errorCode } from '@norv/shared/errors';
import { Slices } from '#base/async/slices.ts';
import { removeSafely } from '#base/safe-fs/copy.ts';
import {
  closing,
  type FolderEntry,
  folderAccess,
  Misplaced,
  type OpenFolder,
  tryTo,
} from '#base/safe-fs/handles.ts';
import { readAll, writeAll } from '#base/safe-fs/open.ts';
import { GitRepositoryBroken } from './texts.ts';

const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;

/** A regular file that was opened for reading. The receiver has to close the handle. */
export interface OpenFile {
  handle: number;
  size: number;
  mode: number;
}

/** The branch that is checked out, and its newest commit. */
export interface Tip {
  /** The path of the branch's file below `.git`. If no branch is checked out, it is `HEAD`. */
  ref: readonly string[];
  /** Null before the first commit. */
  commit: string | null;
}

/** The state of the repository from which a commit starts. */
export interface CommitBase extends Tip {
  /** The other parents of an unfinished merge; empty if there is none. */
  mergeHeads: readonly string[];
  /** A value that changes whenever an agent's git writes the index. */
  indexVersion: string;
}

/**
 * A project's folder and its `.git`, which agents can change from their containers at any moment. They could put a link
 * in place of anything there, so all files are accessed through open folder handles, and git never gets a path in this
 * folder.
 */
export class SharedRepository {
  private readonly trusted: string;
  private readonly name: string;

  constructor(root: string) {
    this.trusted = dirname(root);
    this.name = basename(root);
  }

  /** Whether anything exists at this path below the project's folder. */
  has(path: readonly string[]): boolean {
    try {
      const [name = ''] = path.slice(-1);
      const folder = [this.name, ...path.slice(0, -1)];
      return (
        folderAccess.withFolder(this.trusted, folder, false, (held) => held.entry(name, () => true)) === true
      );
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return false;
      throw explained(error);
    }
  }

  /** Opens a work file, or returns the target of a link. Null if neither exists any more. */
  openWorkFile(path: Buffer): OpenFile | { link: Buffer } | null {
    const slash = path.lastIndexOf('/');
    const name = path.subarray(slash + 1);
    try {
      const found = folderAccess.withFolder(this.trusted, [this.name], false, (root) =>
        inside(root, path.subarray(0, Math.max(slash, 0)), (folder) =>
          folder.entry(name, ({ status, open }) => {
            if (status.isSymbolicLink()) {
              return { link: readlinkSync(folder.at(name), { encoding: 'buffer' }) };
            }
            return status.isFile() ? opened(open()) : null;
          }),
        ),
      );
      return found ?? null;
    } catch {
      // There is a link in the path, or the file was replaced at this moment.
      return null;
    }
  }

  /** Whether a work file contains the lines that git writes around both sides of a conflict. */
  hasConflictMarkers(path: Buffer): boolean {
    const file = this.openWorkFile(path);
    if (!file || 'link' in file) return false;
    const text = closing(file.handle, () => readAll(file.handle, Math.min(file.size, CONFLICT_BYTES_MAX)));
    return /^<{7} /m.test(text.toString('latin1')) && /^={7}\r?$/m.test(text.toString('latin1'));
  }

  /** Opens a file in `.git`. Null if it is not a regular file. */
  open(path: readonly string[]): OpenFile | null {
    try {
      const file = this.in(path, false, (folder, name) =>
        folder.entry(name, ({ status, open }) => (status.isFile() ? opened(open()) : null)),
      );
      return file ?? null;
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null;
      throw error;
    }
  }

  /** Reads a small file in `.git`. */
  read(path: readonly string[], max = 1024 * 1024): string | null {
    const file = this.open(path);
    if (!file) return null;
    return closing(file.handle, () => (file.size > max ? null : readAll(file.handle, file.size).toString()));
  }

  /** The names in a folder of `.git`. */
  names(path: readonly string[]): string[] {
    try {
      return this.hold(path, false, (folder) => folder.names().map(String));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    }
  }

  makeFolder(path: readonly string[]): void {
    this.hold(path, true, () => {});
  }

  /** Copies a file into `.git` atomically. Returns false if the file already exists and `replace` is not set. */
  async add(path: readonly string[], source: string, replace = false): Promise<boolean> {
    const target = this.in(path, true, (folder, name) => {
      if (!replace && folder.entry(name, () => true)) return null;
      tryTo(() => unlinkSync(folder.at(PART)));
      return openSync(folder.at(PART), NEW_FILE, replace ? 0o664 : 0o444);
    });
    if (target === null) return false;
    try {
      const file = opened(openSync(source, 'r'));
      await copy(file, target);
      // A pack replaces single objects, so it must be complete even after a power cut.
      if (path.includes('pack')) await promisify(fsync)(target);
    } finally {
      closeSync(target);
    }
    this.in(path, false, (folder, name) => renameSync(folder.at(PART), folder.at(name)));
    return true;
  }

  /** The hashes of the objects that are stored as single files. */
  async looseObjects(): Promise<string[]> {
    const found: string[] = [];
    for (const folder of this.names(['objects']).filter((name) => /^[0-9a-f]{2}$/.test(name))) {
      const names = this.names(['objects', folder]).filter((name) => /^[0-9a-f]{38,62}$/.test(name));
      for (const name of names) found.push(folder + name);
      await pause();
    }
    return found;
  }

  /** Deletes single objects. Git finds those that are in a pack there, even while a command runs. */
  async removeObjects(hashes: readonly string[]): Promise<void> {
    for (const hash of hashes) {
      const path = ['objects', hash.slice(0, 2), hash.slice(2)];
      tryTo(() => this.in(path, false, (folder, name) => unlinkSync(folder.at(name))));
      await pause();
    }
  }

  /** Reads the current branch and commit. Throws if `.git` is not a readable repository. */
  tip(): Tip {
    const head = this.read(['HEAD'], 4096)?.trim() ?? '';
    if (HASH.test(head)) return { ref: ['HEAD'], commit: head };
    // If branches are not stored as files, git writes an invalid branch name here.
    const branch = /^ref: (refs\/heads\/[^.].*)$/.exec(head)?.[1];
    if (branch === undefined) throw new GitRepositoryBroken();
    const ref = branch.split('/');
    const packed = () => {
      const all = this.read(['packed-refs'], 8 * 1024 * 1024) ?? '';
      return all.split('\n').find((line) => line.endsWith(` ${branch}`));
    };
    const commit = this.read(ref, 4096) ?? packed();
    if (commit === undefined) return { ref, commit: null };
    const hash = commit.trim().split(' ')[0] ?? '';
    // The hash is passed to git commands, where another text could be an option.
    if (!HASH.test(hash)) throw new GitRepositoryBroken();
    return { ref, commit: hash };
  }

  /** Adds the state of unfinished work, such as a merge, to the tip. */
  commitBase(tip: Tip): CommitBase {
    const mergeHeads = this.read(['MERGE_HEAD'], 4096)?.match(/\S+/g) ?? [];
    // The hashes are passed to git commands, where another text could be an option.
    if (!mergeHeads.every((head) => HASH.test(head))) throw new GitRepositoryBroken();
    const indexVersion = this.in(['index'], false, (folder, name) =>
      folder.entry(name, ({ status }) => `${status.ino} ${status.mtimeNs} ${status.size}`),
    );
    return { ...tip, mergeHeads, indexVersion: indexVersion ?? '' };
  }

  /**
   * Moves the branch to a commit and replaces the index by the one that was added as `NEW_INDEX`. Without a commit,
   * only the index is replaced. Both are locked in git's own way, so that a git command in a container runs before or
   * after, but never in between. Returns `moved` if an agent has committed, staged or merged since `from`.
   */
  publish(from: CommitBase, commit: string | null): 'done' | 'moved' | 'locked' {
    const index = ['index'];
    if (!this.lock(index, '')) return 'locked';
    try {
      if (!this.lock(from.ref, `${commit}\n`)) return 'locked';
      const here = this.isAt(from);
      this.unlock(from.ref, here && commit !== null);
      if (!here) return 'moved';
      // The commit is complete once the branch has moved. Errors in the remaining steps, which a container can cause,
      // are ignored.
      tryTo(() => this.in(index, false, (folder, name) => renameSync(folder.at(NEW_INDEX), folder.at(name))));
      if (commit !== null) tryTo(() => this.endOperation());
      return 'done';
    } finally {
      tryTo(() => this.unlock(index, false));
    }
  }

  /** Removes the state of the merge, cherry-pick or revert that the commit has completed. */
  private endOperation(): void {
    const isPick = this.has(['.git', 'CHERRY_PICK_HEAD']) || this.has(['.git', 'REVERT_HEAD']);
    this.hold([], false, (folder) => {
      for (const name of OPERATION_FILES) tryTo(() => unlinkSync(folder.at(name)));
    });
    // Remove the state of a series of picks only after its last one. Before that, the agent continues it.
    const todo = isPick ? this.read(['sequencer', 'todo']) : null;
    if (todo !== null && !todo.trim().includes('\n'))
      removeSafely(this.trusted, [this.name, '.git', 'sequencer']);
  }

  private isAt(base: CommitBase): boolean {
    try {
      return isDeepStrictEqual(this.commitBase(this.tip()), base);
    } catch {
      return false;
    }
  }

  /**
   * Creates git's lock for a file, with the file's new content. Returns false while a git command in a container holds
   * the lock.
   */
  private lock(path: readonly string[], text: string): boolean {
    return this.in(path, true, (folder, name) => {
      const lock = `${name}.lock`;
      // A container that was stopped in the middle of a command leaves its locks behind.
      const isStale = ({ status }: FolderEntry) => Date.now() - Number(status.mtimeMs) > STALE_LOCK_MS;
      if (folder.entry(lock, isStale)) unlinkSync(folder.at(lock));
      try {
        closing(openSync(folder.at(lock), NEW_FILE, 0o664), (file) => writeAll(file, text));
        return true;
      } catch (error) {
        if (errorCode(error) === 'EEXIST') return false;
        throw error;
      }
    });
  }

  private unlock(path: readonly string[], keep: boolean): void {
    this.in(path, false, (folder, name) => {
      const lock = folder.at(`${name}.lock`);
      if (keep) renameSync(lock, folder.at(name));
      else unlinkSync(lock);
    });
  }

  /** Opens the folder in `.git` that contains the last name of the path. */
  private in<T>(path: readonly string[], make: boolean, work: (folder: OpenFolder, name: string) => T): T {
    return this.hold(path.slice(0, -1), make, (folder) => work(folder, path.at(-1) ?? ''));
  }

  private hold<T>(path: readonly string[], make: boolean, work: (folder: OpenFolder) => T): T {
    try {
      // Throws if the project's folder has been moved away. It must not be created again.
      if (make) folderAccess.withFolder(this.trusted, [this.name], false, () => {});
      return folderAccess.withFolder(this.trusted, [this.name, '.git', ...path], make, work);
    } catch (error) {
      throw explained(error);
    }
  }
}

/** The files of an unfinished merge, cherry-pick or revert, which `git commit` removes. */
const OPERATION_FILES = [
  'MERGE_HEAD',
  'MERGE_MODE',
  'MERGE_MSG',
  'SQUASH_MSG',
  'AUTO_MERGE',
  'CHERRY_PICK_HEAD',
  'REVERT_HEAD',
];

/**
 * Converts the system's error for a misplaced link, file or folder into `GitRepositoryBroken`. Other errors stay
 * unchanged.
 */
function explained(error: unknown): unknown {
  const isMisplaced =
    error instanceof Misplaced || ['ENOTDIR', 'ELOOP', 'EISDIR'].includes(errorCode(error) ?? '');
  return isMisplaced ? new GitRepositoryBroken(error) : error;
}

/** The name in `.git` under which a new index is written before it replaces the current one. */
export const NEW_INDEX = 'norvd-index';

/** The name of a file that is being written. Git itself deletes abandoned files whose names begin like this. */
const PART = 'tmp_obj_norvd';

const NEW_FILE = O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW;
const STALE_LOCK_MS = 10 * 60_000;
/** How much of a file is searched for the markers of a conflict. */
const CONFLICT_BYTES_MAX = 4 * 1024 * 1024;
export const HASH = /^[0-9a-f]{40}(?:[0-9a-f]{24})?$/;
const BLOCK = 1024 * 1024;

/** Copies a file up to the size that it had when it was opened, and closes it. */
async function copy({ handle, size }: OpenFile, target: number): Promise<void> {
  try {
    const block = Buffer.allocUnsafe(Math.min(size, BLOCK));
    for (let copied = 0; copied < size; ) {
      const read = readSync(handle, block, 0, Math.min(block.length, size - copied), copied);
      if (read === 0) break;
      for (let written = 0; written < read; ) written += writeSync(target, block, written, read - written);
      copied += read;
      await pause();
    }
  } finally {
    closeSync(handle);
  }
}

/** Copies a file to a new one of the daemon's. Does nothing if the path already exists. */
export async function writeCopy(source: OpenFile, path: PathLike): Promise<void> {
  let target: number;
  try {
    target = openSync(path, NEW_FILE, source.mode & 0o100 ? 0o755 : 0o644);
  } catch (error) {
    closeSync(source.handle);
    if (errorCode(error) === 'EEXIST') return;
    throw error;
  }
  try {
    await copy(source, target);
  } finally {
    closeSync(target);
  }
}

const slices = new Slices();

/** Lets the event loop run if the current piece of work has taken long enough. All copies share the slices. */
export function pause(): Promise<void> {
  return slices.pause();
}

/** Opens a folder below another open one. */
function inside<T>(folder: OpenFolder, path: Buffer, work: (folder: OpenFolder) => T): T | undefined {
  if (path.length === 0) return work(folder);
  const slash = path.indexOf('/');
  const end = slash < 0 ? path.length : slash;
  return folder.entry(path.subarray(0, end), (entry) =>
    entry.folder((inner) => inside(inner, path.subarray(end + 1), work)),
  );
}

function opened(handle: number): OpenFile {
  const { size, mode } = fstatSync(handle);
  return { handle, size, mode };
}
