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
import {
  assertSingleName,
  closing,
  type FolderAccess,
  folderAccess,
  handlePath,
  joinBytes,
  O_PATH,
  type OpenFolder,
  tryTo,
} from './handles.ts';
import { type Content, writeAll } from './open.ts';

const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;

/**
 * Operations on single entries. Each takes `trusted`, a folder that no container can replace, and `rel`, the names
 * below it, none of which may be empty, `.` or `..`. Paths of the daemon itself (`src`, `dest`) must be outside all
 * mounts and on the same file system.
 */

/** The content of an entry to create. */
export type SafeEntry = { data: Content; mode: number } | { link: string };

export type SafeDirEntry =
  | { name: string; kind: 'dir' }
  | { name: string; kind: 'file'; size: number; mtimeMs: number }
  /** A link, a FIFO, a socket or a device. */
  | { name: string; kind: 'other' };

/**
 * Opens a regular file in an open folder. Null for any other entry. The caller closes the handle. The handle can't be
 * read, but the path `/proc/self/fd/<handle>` leads to exactly that file. Only available if `anchoredCopy` is true.
 */
export function openFileSafely(folder: number, name: string): number | null {
  try {
    const handle = openSync(joinBytes(handlePath(folder), assertSingleName(name)), O_PATH | O_NOFOLLOW);
    if (fstatSync(handle).isFile()) return handle;
    closeSync(handle);
    return null;
  } catch {
    return null;
  }
}

/** Creates a folder if it is missing. Returns false if there is a link or a file in its path. */
export function mkdirSafely(
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): boolean {
  return rel.length === 0 || tryTo(() => access.withFolder(trusted, rel, true, () => {}));
}

/** Lists a folder. Null if it can't be reached without following a link. */
export function readDirSafely(
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): SafeDirEntry[] | null {
  try {
    return access.withFolder(trusted, rel, false, (folder) =>
      folder.names().flatMap((bytes) => describe(folder, bytes) ?? []),
    );
  } catch {
    return null;
  }
}

/**
 * Creates a file or a link, and missing folders. An existing file or link is replaced, but a link's target never
 * changes. Throws if the path is blocked by something else.
 */
export function createInSafely(
  trusted: string,
  rel: readonly string[],
  entry: SafeEntry,
  access: FolderAccess = folderAccess,
): void {
  inParent(trusted, rel, true, access, (folder, name) => {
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

/** Deletes a file or a link. Returns true if it no longer exists. */
export function unlinkSafely(
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): boolean {
  try {
    inParent(trusted, rel, false, access, (folder, name) => unlinkSync(folder.at(name)));
    return true;
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

/** Removes an empty folder. */
export function rmdirSafely(
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): boolean {
  return tryTo(() => inParent(trusted, rel, false, access, (folder, name) => rmdirSync(folder.at(name))));
}

/** Moves a prepared entry to this place and creates missing folders. Replaces an existing file or link. */
export function moveIntoSafely(
  src: string,
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): boolean {
  return tryTo(() => place(resolve(src), trusted, rel, true, access));
}

/** Moves an entry to a path outside the tree. A link is moved as a link. */
export function moveOutSafely(
  trusted: string,
  rel: readonly string[],
  dest: string,
  access: FolderAccess = folderAccess,
): boolean {
  const target = resolve(dest);
  return tryTo(() =>
    inParent(trusted, rel, false, access, (folder, name) => renameSync(folder.at(name), target)),
  );
}

/** Moves a prepared entry into an existing folder. Throws if that fails. */
export function placeSafely(
  src: string,
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): void {
  place(resolve(src), trusted, rel, false, access);
}

function place(
  src: string,
  trusted: string,
  rel: readonly string[],
  make: boolean,
  access: FolderAccess,
): void {
  inParent(trusted, rel, make, access, (folder, name) => renameSync(src, folder.at(name)));
}

/** Opens the folder that contains the last name of `rel`. */
export function inParent<T>(
  trusted: string,
  rel: readonly string[],
  make: boolean,
  access: FolderAccess,
  work: (folder: OpenFolder, name: string) => T,
): T {
  const name = rel.at(-1);
  if (name === undefined) throw new Error('Kein Name');
  return access.withFolder(trusted, rel.slice(0, -1), make, (folder) => work(folder, name));
}

function describe(folder: OpenFolder, bytes: Buffer): SafeDirEntry | undefined {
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
