import { randomBytes } from 'node:crypto';
import {
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readlinkSync,
  readSync,
  renameSync,
  type Stats,
  unlinkSync,
  writeSync,
} from 'node:fs';
import { release } from 'node:os';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import {
  closing,
  FOLDER_MODE,
  type FolderAccess,
  folderAccess,
  handlePath,
  Misplaced,
  O_PATH,
  realPath,
  sameObject,
  statusOf,
  tryTo,
} from './handles.ts';

const { O_RDONLY, O_WRONLY, O_CREAT, O_EXCL, O_NONBLOCK, O_DIRECTORY, O_NOFOLLOW } = constants;

/** The content of a file. */
export type Content = string | Uint8Array;

/**
 * The open flag that refuses links: on macOS anywhere in the path, on Linux only at its end. Null on systems that can't
 * refuse links. No file is opened there, because it could be the target of a link.
 */
export function noSymlinks(platform: NodeJS.Platform, version: string): number | null {
  if (platform === 'linux') return O_NOFOLLOW;
  // O_NOFOLLOW_ANY came with macOS 11, whose kernel is Darwin 20. Older ones ignore what they do not know.
  if (platform === 'darwin' && Number.parseInt(version, 10) >= 20) return 0x20000000;
  return null;
}

export const NO_SYMLINKS = noSymlinks(process.platform, release());

/**
 * Opens `path` for reading. Returns null if it is not inside `root`, and throws if opening fails. `anchor` is the
 * deepest folder above `path` that no container can replace. The caller closes the handle.
 */
export function openInside(path: string, root: string, anchor: string): number | null {
  const place = locate(path, root, anchor);
  if (!place) return null;
  if (process.platform !== 'linux') return openSync(place.path, O_RDONLY | O_NONBLOCK | place.noSymlinks);
  return closing(openSync(place.path, O_PATH | place.noSymlinks), (found) => {
    const real = openedPath(found);
    if (real === null || !liesInside(relative(place.root, real))) return null;
    // Don't open devices: a device node that was created inside a container refers to a device of this machine, and
    // opening it may have effects.
    const status = fstatSync(found);
    if (status.isCharacterDevice() || status.isBlockDevice()) return null;
    return openSync(handlePath(found), O_RDONLY | O_NONBLOCK);
  });
}

/** Like `openInside`, but only for regular files, and returns null instead of throwing. */
export function openFileInside(path: string, root: string, anchor: string): number | null {
  try {
    const handle = openInside(path, root, anchor);
    if (handle === null || fstatSync(handle).isFile()) return handle;
    closeSync(handle);
    return null;
  } catch {
    return null;
  }
}

/**
 * The real path of an opened file relative to `root`, which differs from the requested one if there was a link in it.
 * Null if it can't be determined.
 */
export function openedRelative(handle: number, path: string, root: string): string | null {
  try {
    const real = process.platform === 'linux' ? openedPath(handle) : confirmedPath(handle, path);
    return real === null ? null : relative(realPath(root), real);
  } catch {
    return null;
  }
}

/** The status of the entry at `path`, read from the opened entry. Null if it can't be opened inside `root`. */
export function statInside(path: string, root: string, anchor: string): Stats | null {
  try {
    const handle = openInside(path, root, anchor);
    return handle === null ? null : closing(handle, () => fstatSync(handle));
  } catch {
    return null;
  }
}

/** Reads a regular file of at most `max` bytes. Null for any other entry. */
export function readInside(path: string, root: string, anchor: string, max: number): Buffer | null {
  return readWithTime(path, root, anchor, max)?.data ?? null;
}

/** Like `readInside`, and returns the time of the file's last change as well. */
export function readWithTime(
  path: string,
  root: string,
  anchor: string,
  max: number,
): { data: Buffer; modified: Date } | null {
  const handle = openFileInside(path, root, anchor);
  if (handle === null) return null;
  try {
    const { size, mtime } = fstatSync(handle);
    return size <= max ? { data: readAll(handle, size), modified: mtime } : null;
  } catch {
    return null;
  } finally {
    closeSync(handle);
  }
}

/** Reads at most `size` bytes from the start of a file, even if the file grows meanwhile. */
export function readAll(handle: number, size: number): Buffer {
  const content = Buffer.alloc(size);
  let filled = 0;
  while (filled < size) {
    const read = readSync(handle, content, filled, size - filled, filled);
    if (read === 0) break;
    filled += read;
  }
  return content.subarray(0, filled);
}

/**
 * Writes a file. An existing file or link is replaced, but a link's target never changes. Returns false if the file
 * would be outside `root`, and throws if the file system fails.
 */
export function writeInside(
  path: string,
  root: string,
  anchor: string,
  data: Content,
  mode?: number,
): boolean {
  const place = locate(path, root, anchor);
  if (!place) return false;
  return process.platform === 'linux'
    ? replaceFile(place, data, mode)
    : overwriteFile(place.path, place.noSymlinks, data, mode);
}

/** Writes a file below the anchor and creates missing folders. Returns false instead of throwing. */
export function writeAtAnchor(path: string, anchor: string, data: Content, mode?: number): boolean {
  try {
    return mkdirInside(dirname(path), anchor) && writeInside(path, anchor, anchor, data, mode);
  } catch {
    return false;
  }
}

/**
 * Creates a folder with its missing parents. Returns false if there is a link or anything else but a folder in the
 * path, and throws if a folder can't be created.
 */
export function mkdirInside(folder: string, anchor: string, access: FolderAccess = folderAccess): boolean {
  const rel = relative(anchor, folder);
  if (rel !== '' && !liesInside(rel)) return false;
  if (symlinkOnPath(folder, anchor)) return false;
  mkdirSync(anchor, { recursive: true, mode: FOLDER_MODE });
  try {
    access.withFolder(realPath(anchor), names(rel), true, () => {});
    return true;
  } catch (error) {
    // The error decides, because a container may already have put the folder back in place of its link.
    if (error instanceof Misplaced || errorCode(error) === 'ENOTDIR') return false;
    if (symlinkOnPath(folder, anchor)) return false;
    throw error;
  }
}

/** Whether the path contains a link below the anchor. `path` must be below the anchor. */
export function symlinkOnPath(path: string, anchor: string): boolean {
  let reached = anchor;
  for (const name of names(relative(anchor, path))) {
    reached = join(reached, name);
    const status = statusOf(reached);
    if (!status?.isDirectory()) return status?.isSymbolicLink() ?? false;
  }
  return false;
}

/** Invisible characters that older disks of a Mac (HFS+) skip when they compare names. */
const SKIPPED_BY_DISKS = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

/**
 * Converts a name to the form in which a file system that ignores case compares it. Use it on both sides of every
 * comparison that decides about access: on such a disk `.GIT` opens `.git`, and a long s opens an s.
 */
export function foldName(name: string): string {
  return name.replace(SKIPPED_BY_DISKS, '').normalize('NFKC').toLowerCase();
}

/** Splits a relative path into its names. */
export function names(rel: string): string[] {
  return rel.split(sep).filter((name) => name !== '');
}

/** Whether a relative path leads to an entry below its starting folder. */
export function liesInside(rel: string): boolean {
  return rel !== '' && !isAbsolute(rel) && !rel.split(sep).includes('..');
}

/**
 * Overwrites a file in place, which is the only way on macOS. A file with several hard links is refused, because one of
 * its other names may be outside the allowed folder.
 */
export function overwriteFile(path: string, noSymlinks: number, data: Content, mode?: number): boolean {
  return closing(openSync(path, O_WRONLY | O_CREAT | O_NONBLOCK | noSymlinks, 0o644), (file) => {
    const status = fstatSync(file);
    if (!status.isFile() || status.nlink !== 1) return false;
    ftruncateSync(file, 0);
    writeAll(file, data);
    if (mode !== undefined) fchmodSync(file, mode);
    return true;
  });
}

interface Place {
  /** The path of the entry. Only its anchor has been resolved. */
  path: string;
  /** The real path of the folder in which the entry must be. */
  root: string;
  noSymlinks: number;
}

function locate(path: string, root: string, anchor: string): Place | null {
  const rel = relative(anchor, path);
  const rootRel = relative(anchor, root);
  if (NO_SYMLINKS === null || !liesInside(rel) || !liesInside(relative(root, path))) return null;
  if (rootRel !== '' && !liesInside(rootRel)) return null;
  const real = realPath(anchor);
  return { path: join(real, rel), root: join(real, rootRel), noSymlinks: NO_SYMLINKS };
}

/** The current path of an opened entry, according to the kernel. Null if it was deleted. Linux only. */
function openedPath(handle: number): string | null {
  const path = readlinkSync(handlePath(handle));
  return path.endsWith(' (deleted)') ? null : path;
}

/** The real path of `path`, if the opened entry is still there, and otherwise null. For systems without `/proc`. */
export function confirmedPath(handle: number, path: string): string | null {
  const real = realPath(path);
  const there = statusOf(real);
  return there && sameObject(there, fstatSync(handle, { bigint: true })) ? real : null;
}

/**
 * Writes a new file and renames it over the existing entry. The folder stays open meanwhile, because a container could
 * redirect each of the two paths of the rename.
 */
function replaceFile(place: Place, data: Content, mode?: number): boolean {
  return closing(openSync(dirname(place.path), O_PATH | O_DIRECTORY), (folder) => {
    const name = basename(place.path);
    if (!liesInside(relative(place.root, join(readlinkSync(handlePath(folder)), name)))) return false;
    const part = join(handlePath(folder), partName(name));
    // 0664 and not 0644: in a folder with a default access list, the mode also limits the agent's access, and the agent
    // must be able to change the file.
    return closing(openSync(part, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o664), (file) => {
      try {
        writeAll(file, data);
        if (mode !== undefined) fchmodSync(file, mode);
        renameSync(part, join(handlePath(folder), name));
        return true;
      } catch (error) {
        tryTo(() => unlinkSync(part));
        throw error;
      }
    });
  });
}

/** The temporary name of a file that is being written. A long name is shortened, to leave room for the ending. */
function partName(name: string): string {
  const ending = `.${randomBytes(6).toString('hex')}.part`;
  let start = name;
  while (Buffer.byteLength(start + ending) > 255) start = start.slice(0, -1);
  return start + ending;
}

/** Writes the whole content from the start of a file. */
export function writeAll(file: number, data: Content): void {
  const bytes = typeof data === 'string' ? Buffer.from(data) : data;
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, written);
  }
}
