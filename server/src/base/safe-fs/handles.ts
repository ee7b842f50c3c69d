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

/** Opens nothing, only points at an object: no read access is needed and no driver runs. Linux only. */
export const O_PATH = 0o10000000;

/** Mode of folders in places that containers mount: it sets the mask of a default access list there. */
export const FOLDER_MODE = 0o775;

/** Whether entries can be named relative to an open folder, through `/proc/self/fd`. */
export const anchoredCopy =
  process.platform === 'linux' &&
  statSync('/proc/self/fd', { throwIfNoEntry: false })?.isDirectory() === true;

/** One component of a path: text, or the raw bytes that are stored on disk. */
export type Name = string | Buffer;

/** A folder that stays the same one while it is held, whatever is put in its place meanwhile. */
export interface HeldFolder {
  /** The path that leads to this name in exactly this folder. Use it at once, and follow no link at its end. */
  at(name: Name): PathLike;
  names(): Buffer[];
  /** Runs `work` on what stands at the name, a link being the link itself; undefined when nothing does. */
  entry<T>(name: Name, work: (entry: HeldEntry) => T): T | undefined;
}

/** What stood at a name when it was looked at. */
export interface HeldEntry {
  readonly status: BigIntStats;
  /** Holds it as a folder; raises when it is none. */
  folder<T>(work: (folder: HeldFolder) => T): T;
  /** Opens it for reading, when `status` says that it is a regular file; the caller closes the handle. */
  open(): number;
}

/**
 * A way to work inside a tree in which a container can swap every folder for a link at any moment.
 * `trusted` is a folder that no container can replace, `rel` the names of the folders below it.
 */
export interface Way {
  /** Holds `trusted/rel` while `work` runs, creating missing levels on request. Raises at a link on the way. */
  hold<T>(trusted: string, rel: readonly string[], make: boolean, work: (folder: HeldFolder) => T): T;
  /** Names entries of a second folder while a first one is held. */
  beside<T>(trusted: string, rel: readonly string[], work: (at: HeldFolder['at']) => T): T;
}

/** A folder on the way is not the real folder at the expected place. */
export class Misplaced extends Error {
  constructor() {
    super('Ordner liegt nicht, wo er soll');
  }
}

/** Each level is opened through the handle of the level above, so no name is resolved twice. */
export const byHandle: Way = {
  hold(trusted, rel, make, work) {
    return closing(openDirSafely(trusted, rel, make), (handle) => work(folderBehind(handle)));
  },
  beside(trusted, rel, work) {
    return this.hold(trusted, rel, false, (folder) => work(folder.at));
  },
};

/**
 * The folder becomes the working folder of the process, entered level by level, and entries go by their bare
 * names. For systems without `/proc`. Nothing else runs meanwhile, and the old working folder comes back.
 */
export const byWorkingFolder: Way = {
  hold(trusted, rel, make, work) {
    const before = workingFolder();
    try {
      process.chdir(trusted);
      for (const name of rel) {
        if (make && !lstatSync(plain(name), { throwIfNoEntry: false })) mkdirSync(name, FOLDER_MODE);
        const level = lstatSync(plain(name), { bigint: true });
        if (!level.isDirectory()) throw new Misplaced();
        process.chdir(name);
        mustBeHere(level);
      }
      return work(folderHere());
    } finally {
      // Left there, a command started later would run with whatever configuration lies there.
      leaveTo(before);
    }
  },
  beside(trusted, rel, work) {
    // There is only one working folder: here a test right before the use has to do.
    if (!plainFolders(trusted, rel)) throw new Misplaced();
    return work((name) => under(join(trusted, ...rel), plain(name)));
  },
};

/** The way of this system. */
export const WAY: Way = anchoredCopy ? byHandle : byWorkingFolder;

/**
 * A handle on the folder `trusted/rel`, which the caller closes. Raises when a link or something else is on the
 * way. Only where `anchoredCopy` is true.
 */
export function openDirSafely(trusted: string, rel: readonly string[], make = false): number {
  let handle = openSync(trusted, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  try {
    for (const name of rel) {
      const next = openLevel(under(behind(handle), plain(name)), make);
      closeSync(handle);
      handle = next;
    }
    // A level may have been moved elsewhere after it was opened.
    if (readlinkSync(behind(handle)) !== join(realPath(trusted), ...rel)) throw new Misplaced();
    return handle;
  } catch (error) {
    closeSync(handle);
    throw error;
  }
}

/** The path that names exactly the object behind a handle. Linux only. */
export function behind(handle: number): string {
  return `/proc/self/fd/${handle}`;
}

/** Runs `work` and closes the handle on every way out. */
export function closing<T>(handle: number, work: (handle: number) => T): T {
  try {
    return work(handle);
  } finally {
    closeSync(handle);
  }
}

/** Joins bytes, not texts: two names on disk may read the same as text. */
export function under(folder: Name, name: Name): Buffer {
  return Buffer.concat([Buffer.from(folder), Buffer.from('/'), Buffer.from(name)]);
}

/** The real path, with every name in the form stored on disk. */
export function realPath(path: string): string {
  return realpathSync.native(path);
}

/** The status of an entry, a link being the link itself; undefined when there is nothing. */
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

/** Whether `work` went through; for steps that may fail without harm. */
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

function folderBehind(folder: number): HeldFolder {
  const at = (name: Name) => under(behind(folder), plain(name));
  return {
    at,
    names: () => readdirSync(behind(folder), { encoding: 'buffer' }),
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
            closing(openSync(behind(found), O_RDONLY | O_DIRECTORY), (handle) => inner(folderBehind(handle))),
          open: () => openSync(behind(found), O_RDONLY | O_NONBLOCK),
        }),
      );
    },
  };
}

function folderHere(): HeldFolder {
  const here = statSync('.', { bigint: true });
  const at = (name: Name) => {
    mustBeHere(here);
    return plain(name);
  };
  return {
    at,
    names() {
      mustBeHere(here);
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
            mustBeHere(status);
            return inner(folderHere());
          } finally {
            process.chdir('..');
            mustBeHere(here);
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

/** A name swapped before the step into it leads elsewhere, and so does `..` of a folder that was moved. */
function mustBeHere(folder: BigIntStats): void {
  if (!sameObject(statSync('.', { bigint: true }), folder)) throw new Misplaced();
}

function workingFolder(): string {
  try {
    return realPath('.');
  } catch {
    return '/';
  }
}

function leaveTo(folder: string): void {
  try {
    process.chdir(folder);
  } catch {
    process.chdir('/');
  }
}

/** Whether each folder of `rel` is a real one at the moment. */
function plainFolders(trusted: string, rel: readonly string[]): boolean {
  return rel.every((_, i) =>
    lstatSync(join(trusted, ...rel.slice(0, i + 1)), { throwIfNoEntry: false })?.isDirectory(),
  );
}

/** Refuses whatever is not a single name: it would lead out of the held folder. */
export function plain<N extends Name>(name: N): N {
  if (name.includes('/') || ['', '.', '..'].includes(name.toString())) throw new Misplaced();
  return name;
}
