import {
  type BigIntStats,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  type PathLike,
  readdirSync,
  readlinkSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '@norv/shared/errors';

const { O_RDONLY, O_NONBLOCK, O_DIRECTORY, O_NOFOLLOW } = constants;

/**
 * An open flag that only creates a reference to an entry. It needs no permission to read and activates no device. Linux
 * only.
 */
export const O_PATH = 0o10000000;

/** The mode of folders that containers mount. It determines the mask of a default access list there. */
export const FOLDER_MODE = 0o775;

/** Whether entries can be addressed relative to an open folder, through `/proc/self/fd`. */
export const anchoredCopy =
  process.platform === 'linux' &&
  statSync('/proc/self/fd', { throwIfNoEntry: false })?.isDirectory() === true;

/** One component of a path: text, or the raw bytes that are stored on disk. */
export type Name = string | Buffer;

/** An open folder. It stays the same one while it is open, even if its path is replaced. */
export interface OpenFolder {
  /** Returns a path to the name in exactly this folder. Use it immediately, and don't follow a link at its end. */
  at(name: Name): PathLike;
  names(): Buffer[];
  /** Calls `work` with the entry of this name. Returns undefined if there is none. A link is not followed. */
  entry<T>(name: Name, work: (entry: FolderEntry) => T): T | undefined;
}

/** An entry at the moment when it was examined. */
export interface FolderEntry {
  readonly status: BigIntStats;
  /** Opens the entry as a folder. Throws if it is none. */
  folder<T>(work: (folder: OpenFolder) => T): T;
  /** Opens the entry for reading. Call it only if `status` is that of a regular file. The caller closes the handle. */
  open(): number;
}

/**
 * A method for working in a tree in which a container can replace any folder by a link at any moment. `trusted` is a
 * folder that no container can replace, and `rel` contains the names of the folders below it.
 */
export interface FolderAccess {
  /**
   * Opens `trusted/rel` while `work` runs, and creates missing folders if `make` is set. Throws if there is a link in
   * the path.
   */
  withFolder<T>(trusted: string, rel: readonly string[], make: boolean, work: (folder: OpenFolder) => T): T;
  /** Addresses entries of a second folder while the first one is open. */
  withSecondFolder<T>(trusted: string, rel: readonly string[], work: (at: OpenFolder['at']) => T): T;
}

/** Thrown if a folder in the path is not the real folder at the expected place. */
export class Misplaced extends Error {
  constructor() {
    super('Ordner liegt nicht, wo er soll');
  }
}

/** Opens each level through the handle of the level above, so no name is resolved twice. */
export const handleAccess: FolderAccess = {
  withFolder(trusted, rel, make, work) {
    return closing(openDirSafely(trusted, rel, make), (handle) => work(folderOfHandle(handle)));
  },
  withSecondFolder(trusted, rel, work) {
    return this.withFolder(trusted, rel, false, (folder) => work(folder.at));
  },
};

/**
 * For systems without `/proc`. Makes the folder the process's working folder, entering it level by level, and addresses
 * entries by their names alone. Nothing else can run meanwhile, and the previous working folder is restored.
 */
export const workingFolderAccess: FolderAccess = {
  withFolder(trusted, rel, make, work) {
    const before = workingFolder();
    try {
      process.chdir(trusted);
      for (const name of rel) {
        if (make && !lstatSync(assertSingleName(name), { throwIfNoEntry: false }))
          mkdirSync(name, FOLDER_MODE);
        const level = lstatSync(assertSingleName(name), { bigint: true });
        if (!level.isDirectory()) throw new Misplaced();
        process.chdir(name);
        assertWorkingFolder(level);
      }
      return work(currentFolder());
    } finally {
      // If the process stayed in this folder, a command started later would use any configuration that lies there.
      restoreWorkingFolder(before);
    }
  },
  withSecondFolder(trusted, rel, work) {
    // There is only one working folder, so for the second folder a check immediately before its use must suffice.
    if (!areRealFolders(trusted, rel)) throw new Misplaced();
    return work((name) => joinBytes(join(trusted, ...rel), assertSingleName(name)));
  },
};

/** The method that this system supports. */
export const folderAccess: FolderAccess = anchoredCopy ? handleAccess : workingFolderAccess;

/**
 * Opens the folder `trusted/rel`. Throws if there is a link or anything but a folder in the path. The caller closes the
 * handle. Only available if `anchoredCopy` is true.
 */
export function openDirSafely(trusted: string, rel: readonly string[], make = false): number {
  let handle = openSync(trusted, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  try {
    for (const name of rel) {
      const next = openLevel(joinBytes(handlePath(handle), assertSingleName(name)), make);
      closeSync(handle);
      handle = next;
    }
    // A folder may have been moved elsewhere after it was opened.
    if (readlinkSync(handlePath(handle)) !== join(realPath(trusted), ...rel)) throw new Misplaced();
    return handle;
  } catch (error) {
    closeSync(handle);
    throw error;
  }
}

/** A path that leads to exactly the object behind a handle. Linux only. */
export function handlePath(handle: number): string {
  return `/proc/self/fd/${handle}`;
}

/** Calls `work` and closes the handle in any case. */
export function closing<T>(handle: number, work: (handle: number) => T): T {
  try {
    return work(handle);
  } finally {
    closeSync(handle);
  }
}

/** Joins bytes and not texts, because two different names may be equal when decoded. */
export function joinBytes(folder: Name, name: Name): Buffer {
  return Buffer.concat([Buffer.from(folder), Buffer.from('/'), Buffer.from(name)]);
}

/** The real path, with every name as it is stored on the disk. */
export function realPath(path: string): string {
  return realpathSync.native(path);
}

/** The status of an entry without following a link. Undefined if there is none. */
export function statusOf(path: PathLike): BigIntStats | undefined {
  try {
    return lstatSync(path, { bigint: true, throwIfNoEntry: false });
  } catch (error) {
    if (errorCode(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

export function sameObject(one: BigIntStats, other: BigIntStats): boolean {
  return one.dev === other.dev && one.ino === other.ino;
}

/** Whether `work` succeeded. For steps whose failure is harmless. */
export function tryTo(work: () => void): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

function openLevel(path: Buffer, make: boolean): number {
  const flags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW;
  try {
    return openSync(path, flags);
  } catch (error) {
    if (!make || errorCode(error) !== 'ENOENT') throw error;
  }
  try {
    mkdirSync(path, FOLDER_MODE);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
  return openSync(path, flags);
}

function folderOfHandle(folder: number): OpenFolder {
  const at = (name: Name) => joinBytes(handlePath(folder), assertSingleName(name));
  return {
    at,
    names: () => readdirSync(handlePath(folder), { encoding: 'buffer' }),
    entry(name, work) {
      let found: number;
      try {
        found = openSync(at(name), O_PATH | O_NOFOLLOW);
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return undefined;
        throw error;
      }
      return closing(found, () =>
        work({
          status: fstatSync(found, { bigint: true }),
          folder: (inner) =>
            closing(openSync(handlePath(found), O_RDONLY | O_DIRECTORY), (handle) =>
              inner(folderOfHandle(handle)),
            ),
          open: () => openSync(handlePath(found), O_RDONLY | O_NONBLOCK),
        }),
      );
    },
  };
}

function currentFolder(): OpenFolder {
  const here = statSync('.', { bigint: true });
  const at = (name: Name) => {
    assertWorkingFolder(here);
    return assertSingleName(name);
  };
  return {
    at,
    names() {
      assertWorkingFolder(here);
      return readdirSync('.', { encoding: 'buffer' });
    },
    entry(name, work) {
      const status = lstatSync(at(name), { bigint: true, throwIfNoEntry: false });
      if (!status) return undefined;
      return work({
        status,
        folder(inner) {
          if (!status.isDirectory()) throw new Misplaced();
          process.chdir(at(name).toString());
          try {
            assertWorkingFolder(status);
            return inner(currentFolder());
          } finally {
            process.chdir('..');
            assertWorkingFolder(here);
          }
        },
        open() {
          const handle = openSync(at(name), O_RDONLY | O_NONBLOCK | O_NOFOLLOW);
          if (sameObject(fstatSync(handle, { bigint: true }), status)) return handle;
          closeSync(handle);
          throw new Misplaced();
        },
      });
    },
  };
}

/**
 * Checks that the working folder is the expected one. If a name was replaced before the step into it, or the folder was
 * moved before a step to `..`, the process is elsewhere.
 */
function assertWorkingFolder(folder: BigIntStats): void {
  if (!sameObject(statSync('.', { bigint: true }), folder)) throw new Misplaced();
}

function workingFolder(): string {
  try {
    return realPath('.');
  } catch {
    return '/';
  }
}

function restoreWorkingFolder(folder: string): void {
  try {
    process.chdir(folder);
  } catch {
    process.chdir('/');
  }
}

/** Whether each folder of `rel` is currently a real folder and no link. */
function areRealFolders(trusted: string, rel: readonly string[]): boolean {
  return rel.every((_, i) =>
    lstatSync(join(trusted, ...rel.slice(0, i + 1)), { throwIfNoEntry: false })?.isDirectory(),
  );
}

/** Throws unless the text is a single name, because others could lead out of the open folder. */
export function assertSingleName<N extends Name>(name: N): N {
  if (name.includes('/') || ['', '.', '..'].includes(name.toString())) throw new Misplaced();
  return name;
}
