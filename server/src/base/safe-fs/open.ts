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
import {
  behind,
  closing,
  FOLDER_MODE,
  Misplaced,
  O_PATH,
  realPath,
  sameObject,
  statusOf,
  tryTo,
  WAY,
  type Way,
} from './handles.ts';

const { O_RDONLY, O_WRONLY, O_CREAT, O_EXCL, O_NONBLOCK, O_DIRECTORY, O_NOFOLLOW } = constants;

/** What a file is made of. */
export type Content = string | Uint8Array;

/**
 * The open flag that forbids links: on macOS anywhere in the path, on Linux at its end. Null where links cannot
 * be refused; nothing is opened there, since an open without the flag would follow them.
 */
export function noSymlinks(platform: NodeJS.Platform, version: string): number | null {
  if (platform === 'linux') return O_NOFOLLOW;
  // O_NOFOLLOW_ANY came with macOS 11, whose kernel is Darwin 20. Older ones ignore what they do not know.
  if (platform === 'darwin' && Number.parseInt(version, 10) >= 20) return 0x20000000;
  return null;
}

export const NO_SYMLINKS = noSymlinks(process.platform, release());

/**
 * Opens what lies at `path` for reading, provided that it really lies inside `root`. `anchor` is the deepest
 * folder above it that no container can replace. Raises when the open fails. The caller closes the handle.
 */
export function openInside(path: string, root: string, anchor: string): number | null {
  const place = locate(path, root, anchor);
  if (!place) return null;
  if (process.platform !== 'linux') return openSync(place.path, O_RDONLY | O_NONBLOCK | place.noSymlinks);
  return closing(openSync(place.path, O_PATH | place.noSymlinks), (found) => {
    const real = openedPath(found);
    if (real === null || !liesInside(relative(place.root, real))) return null;
    // A device node made inside a container stands for the device of this machine: opening it may act on it.
    const status = fstatSync(found);
    if (status.isCharacterDevice() || status.isBlockDevice()) return null;
    return openSync(behind(found), O_RDONLY | O_NONBLOCK);
  });
}

/** Like `openInside`, for regular files only; null instead of raising. */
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
 * Where an opened file really lies, relative to `root`: a link on the way may have led to another folder than
 * the one asked for. Null when that cannot be told.
 */
export function openedRelative(handle: number, path: string, root: string): string | null {
  try {
    const real = process.platform === 'linux' ? openedPath(handle) : confirmedPath(handle, path);
    return real === null ? null : relative(realPath(root), real);
  } catch {
    return null;
  }
}

/** The status of what lies at `path`, taken from the opened object; null when it cannot be opened inside `root`. */
export function statInside(path: string, root: string, anchor: string): Stats | null {
  try {
    const handle = openInside(path, root, anchor);
    return handle === null ? null : closing(handle, () => fstatSync(handle));
  } catch {
    return null;
  }
}

/** The whole content of a regular file of at most `max` bytes, or null. */
export function readInside(path: string, root: string, anchor: string, max: number): Buffer | null {
  const handle = openFileInside(path, root, anchor);
  if (handle === null) return null;
  try {
    const { size } = fstatSync(handle);
    return size <= max ? readAll(handle, size) : null;
  } catch {
    return null;
  } finally {
    closeSync(handle);
  }
}

/** Reads from the start of a file, at most `size` bytes however much it grows meanwhile. */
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
 * Writes a file, replacing a file or link of that name but never what a link leads to. False when it would not
 * lie inside `root`; raises when the file system fails.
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

/** Writes a file below the anchor and creates the folders it needs; false instead of raising. */
export function writeAtAnchor(path: string, anchor: string, data: Content, mode?: number): boolean {
  try {
    return mkdirInside(dirname(path), anchor) && writeInside(path, anchor, anchor, data, mode);
  } catch {
    return false;
  }
}

/** Creates a folder with its missing parents; false when a link is on its way, raises when it cannot be made. */
export function mkdirInside(folder: string, anchor: string, way: Way = WAY): boolean {
  const rel = relative(anchor, folder);
  if (rel !== '' && !liesInside(rel)) return false;
  if (symlinkOnPath(folder, anchor)) return false;
  mkdirSync(anchor, { recursive: true, mode: FOLDER_MODE });
  try {
    way.hold(realPath(anchor), names(rel), true, () => {});
    return true;
  } catch (error) {
    if (error instanceof Misplaced || symlinkOnPath(folder, anchor)) return false;
    throw error;
  }
}

/** Whether something between the anchor and the end of the path is a link. `path` lies below the anchor. */
export function symlinkOnPath(path: string, anchor: string): boolean {
  let reached = anchor;
  for (const name of names(relative(anchor, path))) {
    reached = join(reached, name);
    const status = statusOf(reached);
    if (!status) return false;
    if (status.isSymbolicLink()) return true;
  }
  return false;
}

/** Invisible characters that older disks of a Mac (HFS+) skip when they compare names. */
const SKIPPED_BY_DISKS = /[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g;

/**
 * A name as a file system that ignores case compares it. Every comparison of names that decides about access
 * needs it on both sides: `.GIT` opens `.git` there, and a long s opens an s.
 */
export function foldName(name: string): string {
  return name.replace(SKIPPED_BY_DISKS, '').normalize('NFKC').toLowerCase();
}

/** The names of a relative path. */
export function names(rel: string): string[] {
  return rel.split(sep).filter((name) => name !== '');
}

/** Whether a relative path leads to something below the folder that it starts from. */
export function liesInside(rel: string): boolean {
  return rel !== '' && !isAbsolute(rel) && !rel.split(sep).includes('..');
}

/**
 * Writes into the file itself, as macOS has to. A file with a second name is refused: its other name may lie
 * outside.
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
  /** The object to reach; only its anchor is resolved. */
  path: string;
  /** The real folder in which it must lie. */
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

/** Where the kernel says that an opened object lies now; null when it was removed. Linux only. */
function openedPath(handle: number): string | null {
  const path = readlinkSync(behind(handle));
  return path.endsWith(' (deleted)') ? null : path;
}

/** The real path of `path`, provided that the opened object still lies there. For systems without `/proc`. */
export function confirmedPath(handle: number, path: string): string | null {
  const real = realPath(path);
  const there = statusOf(real);
  return there && sameObject(there, fstatSync(handle, { bigint: true })) ? real : null;
}

/**
 * Puts a new file in place of whatever has the name. Its folder is held all the while: by path, each of the two
 * names of the rename could be led elsewhere.
 */
function replaceFile(place: Place, data: Content, mode?: number): boolean {
  return closing(openSync(dirname(place.path), O_PATH | O_DIRECTORY), (folder) => {
    const name = basename(place.path);
    if (!liesInside(relative(place.root, join(readlinkSync(behind(folder)), name)))) return false;
    const part = join(behind(folder), partName(name));
    // 0664, not 0644: where a default access list applies, the mode decides whether the agent may change the file.
    return closing(openSync(part, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o664), (file) => {
      try {
        writeAll(file, data);
        if (mode !== undefined) fchmodSync(file, mode);
        renameSync(part, join(behind(folder), name));
        return true;
      } catch (error) {
        tryTo(() => unlinkSync(part));
        throw error;
      }
    });
  });
}

/** The name of a file that is being written, cut where a long name leaves no room for the ending. */
function partName(name: string): string {
  const ending = `.${randomBytes(6).toString('hex')}.part`;
  let start = name;
  while (Buffer.byteLength(start + ending) > 255) start = start.slice(0, -1);
  return start + ending;
}

/** Writes from the start of a file until every byte is there. */
export function writeAll(file: number, data: Content): void {
  const bytes = typeof data === 'string' ? Buffer.from(data) : data;
  for (let written = 0; written < bytes.length; ) {
    written += writeSync(file, bytes, written, bytes.length - written, written);
  }
}
