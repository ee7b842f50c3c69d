import {
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  openSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs';
import { resolve } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { behind, closing, type HeldFolder, O_PATH, plain, tryTo, under, WAY, type Way } from './handles.ts';
import { type Content, readAll, writeAll } from './open.ts';

const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;

/*
 * Every operation is addressed by a folder that no container can replace and the names below it, none of them
 * empty, `.` or `..`. Paths of the daemon itself (`src`, `dest`) lie outside every mount, on the same file system.
 */

/** What `createInSafely` creates. */
export type SafeEntry = { data: Content; mode: number } | { link: string };

export type SafeDirEntry =
  | { name: string; kind: 'dir' }
  | { name: string; kind: 'file'; size: number; mtimeMs: number }
  /** A link, a FIFO, a socket or a device. */
  | { name: string; kind: 'other' };

/**
 * A handle on a regular file in an open folder, which the caller closes; null for anything else. It reads nothing
 * itself: `/proc/self/fd/<handle>` names exactly that file. Only where `anchoredCopy` is true.
 */
export function openFileSafely(folder: number, name: string): number | null {
  try {
    const handle = openSync(under(behind(folder), plain(name)), O_PATH | O_NOFOLLOW);
    if (fstatSync(handle).isFile()) return handle;
    closeSync(handle);
    return null;
  } catch {
    return null;
  }
}

/** Makes sure that a folder exists; false when a link or a file is in the way. */
export function mkdirSafely(trusted: string, rel: readonly string[], way: Way = WAY): boolean {
  return rel.length === 0 || tryTo(() => way.hold(trusted, rel, true, () => {}));
}

/** The entries of a folder; null when it cannot be reached without a link. */
export function readDirSafely(
  trusted: string,
  rel: readonly string[],
  way: Way = WAY,
): SafeDirEntry[] | null {
  try {
    return way.hold(trusted, rel, false, (folder) =>
      folder.names().flatMap((bytes) => describe(folder, bytes) ?? []),
    );
  } catch {
    return null;
  }
}

/** The whole content of a regular file; null for anything else. */
export function readFileSafely(trusted: string, rel: readonly string[], way: Way = WAY): Buffer | null {
  try {
    const content = inParent(trusted, rel, false, way, (folder, name) =>
      folder.entry(name, ({ status, open }) =>
        status.isFile() ? closing(open(), (file) => readAll(file, Number(status.size))) : null,
      ),
    );
    return content ?? null;
  } catch {
    return null;
  }
}

/**
 * Creates a file or link, with missing folders. A file or link of that name gives way, never its target. Raises
 * when something else is in the way.
 */
export function createInSafely(
  trusted: string,
  rel: readonly string[],
  entry: SafeEntry,
  way: Way = WAY,
): void {
  inParent(trusted, rel, true, way, (folder, name) => {
    try {
      unlinkSync(folder.at(name));
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error;
    }
    if ('link' in entry) return symlinkSync(entry.link, folder.at(name));
    const file = openSync(folder.at(name), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, entry.mode);
    closing(file, () => writeAll(file, entry.data));
  });
}

/** Removes a file or link; true when it is gone or never was there. */
export function unlinkSafely(trusted: string, rel: readonly string[], way: Way = WAY): boolean {
  try {
    inParent(trusted, rel, false, way, (folder, name) => unlinkSync(folder.at(name)));
    return true;
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

/** Removes an empty folder. */
export function rmdirSafely(trusted: string, rel: readonly string[], way: Way = WAY): boolean {
  return tryTo(() => inParent(trusted, rel, false, way, (folder, name) => rmdirSync(folder.at(name))));
}

/** Moves a prepared entry in, with missing folders; it replaces a file or link of that name. */
export function moveIntoSafely(
  src: string,
  trusted: string,
  rel: readonly string[],
  way: Way = WAY,
): boolean {
  return tryTo(() => place(resolve(src), trusted, rel, true, way));
}

/** Moves an entry out; a link comes out as the link itself. */
export function moveOutSafely(
  trusted: string,
  rel: readonly string[],
  dest: string,
  way: Way = WAY,
): boolean {
  const target = resolve(dest);
  return tryTo(() =>
    inParent(trusted, rel, false, way, (folder, name) => renameSync(folder.at(name), target)),
  );
}

/** Moves a prepared entry into an existing folder; raises when that fails. */
export function placeSafely(src: string, trusted: string, rel: readonly string[], way: Way = WAY): void {
  place(resolve(src), trusted, rel, false, way);
}

function place(src: string, trusted: string, rel: readonly string[], make: boolean, way: Way): void {
  inParent(trusted, rel, make, way, (folder, name) => renameSync(src, folder.at(name)));
}

/** Holds the folder of the last name of `rel`. */
export function inParent<T>(
  trusted: string,
  rel: readonly string[],
  make: boolean,
  way: Way,
  work: (folder: HeldFolder, name: string) => T,
): T {
  const name = rel.at(-1);
  if (name === undefined) throw new Error('Kein Name');
  return way.hold(trusted, rel.slice(0, -1), make, (folder) => work(folder, name));
}

function describe(folder: HeldFolder, bytes: Buffer): SafeDirEntry | undefined {
  const name = bytes.toString();
  try {
    const status = lstatSync(folder.at(bytes));
    if (status.isDirectory()) return { name, kind: 'dir' };
    if (status.isFile()) return { name, kind: 'file', size: status.size, mtimeMs: status.mtimeMs };
    return { name, kind: 'other' };
  } catch {
    return undefined;
  }
}
