/**
 * Determines which files of a project folder are mirrored, and calculates their hashes. Device and daemon must use the
 * same rules, because a file that only one side lists would be treated as deleted on the other.
 *
 * Agents may write in the daemon's mirror at the same time. Links are not followed, and only regular files are opened.
 */

import { createHash } from 'node:crypto';
import { closeSync, read } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@norv/shared/errors';
import { Slices } from '#base/async/slices.ts';
import { GitFailed, git, gitInstalled } from '#base/git/run.ts';
import { sameObject } from '#base/safe-fs/handles.ts';
import { foldName, openFileInside, statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { TRANSFER_MAX_BYTES } from '../folders/index.ts';
import { FolderError, type MirrorEntry, type MirrorManifest } from './types.ts';

const MIRROR_MAX_FILES = 100_000;
const MIRROR_MAX_BYTES = 2 * 1024 ** 3;

/** The suffix of an agent's version of a file that the person has changed as well. */
export const CONFLICT_SUFFIX = '.conflict-norv';

/**
 * Folders that are skipped if no repository defines which files are ignored. They have names that only programs give: a
 * landlord's letters may lie in "out".
 */
const SKIPPED_DIRS: ReadonlySet<string> = new Set([
  ...['node_modules', '.git', '__pycache__', 'venv', '.venv', '.next', '.turbo', '.expo'],
]);

/** The folders into which programs write in a repository. A device of an earlier release skips them everywhere. */
const BUILD_DIRS: ReadonlySet<string> = new Set([
  ...['dist', 'build', 'out', 'target', 'vendor', 'coverage'],
]);

/** Includes the locks of office programs. An agent's lock would say on the device that the person has the file open. */
const NEVER_MIRRORED =
  /(^|\/)(\.git|node_modules|\.ds_store|\.norv[^/]*|~\$[^/]*|\.~lock\.[^/]*#)(\/|$)|[\r\n]/;

/** The file in which a Mac stores how it shows a folder. A folder that has nothing else is empty for people. */
export const FINDER_FILE = '.DS_Store';

const UNREADABLE =
  'Norvd darf den Ordner nicht lesen. Am Mac: Systemeinstellungen → Datenschutz & Sicherheit → Dateien und Ordner.';

const GIT_TIMEOUT_MS = 60_000;
const HASHED_AT_ONCE = 16;
const BLOCK_BYTES = 256 * 1024;
/** Two changes within this time may get the same time stamp, which may also be this much behind the clock. */
export const SAME_TIME_MS = 50;

/** The size with which an unreadable file is listed, so that it stays on both sides like one that is too large. */
export const UNREADABLE_BYTES = TRANSFER_MAX_BYTES + 1;

/** Returned by `fileHash` for a link, a folder or an unreadable file. Never equal to a real hash. */
const NO_FILE = 'no file';

export interface MirrorListOptions {
  /** Whether an absolute path may be listed. Folders for which this is false are skipped completely. */
  allowed?: (path: string) => boolean;
  /** Set to false to list a repository like an ordinary folder. */
  useGit?: boolean;
  /** The repository that determines the files, if it is not the folder's own `.git`. */
  gitDir?: string;
  /** Whether to skip the same folders as a device of an earlier release. */
  likeEarlier?: boolean;
  /** Whether the names stay as the disk has them. The daemon's mirror has those that the device has given. */
  keepsNames?: boolean;
  /** Whether to describe the files although they are too large to travel. */
  anySize?: boolean;
  /** Gets the empty folders, too. Stays empty if a repository determines the files, because git knows none. */
  emptyFolders?: string[];
  max?: number;
}

/** Thrown if git does not list the files in time. A pipe in place of a `.gitignore` blocks it forever. */
export class ListingTimeout extends Error {
  constructor() {
    super('Git hat die Dateien des Ordners nicht rechtzeitig aufgelistet.');
  }
}

/** Thrown if git does not start or cannot read the repository. Nobody can tell then which files are ignored. */
export class GitUnusable extends FolderError {
  constructor() {
    super('git_failed', 'Git startet nicht oder kann den Ordner nicht lesen.');
  }
}

interface CachedHash {
  stamp: string;
  hash: string;
}

/** The hashes of each folder's files, by relative path. Creating a manifest removes the entries of deleted files. */
const cachedHashes = new Map<string, Map<string, CachedHash>>();

const readAsync = promisify(read);

/** Whether a text is a relative path that stays below its folder on every system. */
export function safeRel(path: unknown): path is string {
  if (typeof path !== 'string' || path === '' || path.length > 4096 || /[\0\\]/.test(path)) return false;
  return path.split('/').every((name) => name !== '' && name !== '.' && name !== '..');
}

/** Whether a relative path is never mirrored, even if its repository contains it. */
export function mirrorSkipped(path: string): boolean {
  return NEVER_MIRRORED.test(foldName(path));
}

/** Lists the mirrored paths, sorted. Without a repository, stops at one path above the limit. */
export async function listMirrorFiles(folder: string, options: MirrorListOptions = {}): Promise<string[]> {
  const { allowed = () => true, useGit = true, max = MIRROR_MAX_FILES } = options;
  const { gitDir = join(folder, '.git'), likeEarlier = false, keepsNames = false, emptyFolders } = options;
  const isMirrored = (path: string) => safeRel(path) && !mirrorSkipped(path) && allowed(join(folder, path));
  if (!useGit || !statusOf(gitDir)) {
    const isEntered = (path: string, name: string) => !isSkippedDir(name, likeEarlier) && allowed(path);
    const nameOf = keepsNames ? (_: string, name: string) => name : composedName;
    return (await walk(folder, { isMirrored, isEntered, nameOf, emptyFolders, max })).sort();
  }
  const slices = new Slices();
  const paths: string[] = [];
  for (const path of new Set(await listWithGit(folder, gitDir))) {
    if (isMirrored(path)) paths.push(path);
    await slices.pause();
  }
  return paths.sort();
}

/** Returns the mirrored files with their hashes. Throws `FolderError` with `too_large` above the limits. */
export async function describeMirrorFiles(
  folder: string,
  options: MirrorListOptions = {},
): Promise<Map<string, MirrorEntry>> {
  const { max = MIRROR_MAX_FILES, anySize = false } = options;
  const paths = await listMirrorFiles(folder, options);
  if (paths.length > max) {
    throw new FolderError(
      'too_large',
      `Zu viele Dateien für den Spiegel (über ${max.toLocaleString('de-DE')}) — wähl einen kleineren Ordner.`,
    );
  }
  const known = cachedHashes.get(folder);
  const current = new Map<string, CachedHash>();
  const files = new Map<string, MirrorEntry>();
  const unread: [path: string, status: FileStatus][] = [];
  const slices = new Slices();
  let bytes = 0;

  function add(path: string, status: FileStatus, hash: string, size = Number(status.size)): void {
    files.set(path, [size, Math.floor(Number(status.mtimeMs)), hash, isExecutable(status)]);
  }
  for (const path of paths) {
    await slices.pause();
    const status = fileStatus(join(folder, path));
    if (!status) {
      // Without an entry, no chat would say that the file is missing on the other side.
      if (isInvalidName(folder, path))
        files.set(path, [UNREADABLE_BYTES, 0, sha256Hex(join(folder, path)), false]);
      continue;
    }
    if (status.size <= TRANSFER_MAX_BYTES) bytes += Number(status.size);
    if (bytes > MIRROR_MAX_BYTES && !anySize) {
      throw new FolderError('too_large', 'Ordner ist größer als 2 GB — zu groß für den Spiegel.');
    }
    const cached = known?.get(path);
    if (cached?.stamp === stampOf(status)) {
      current.set(path, cached);
      add(path, status, cached.hash);
    } else {
      unread.push([path, status]);
    }
  }

  const waiting = unread.values();
  async function hashNext(): Promise<void> {
    for (const [path, status] of waiting) {
      const hash = await hashOf(folder, path, status, current);
      const at = join(folder, path);
      if (hash !== null) add(path, status, hash);
      // A file that is only in the cloud while the computer is offline, for example, would otherwise look deleted.
      else if (fileStatus(at) && !symlinkOnPath(at, folder))
        add(path, status, sha256Hex(stampOf(status)), UNREADABLE_BYTES);
    }
  }
  await Promise.all(Array.from({ length: HASHED_AT_ONCE }, hashNext));
  cachedHashes.set(folder, current);
  return files;
}

/** Like `describeMirrorFiles`, in the form that is sent to the other side. */
export async function mirrorManifest(
  folder: string,
  options: MirrorListOptions = {},
): Promise<MirrorManifest> {
  const manifest: MirrorManifest = Object.create(null);
  const slices = new Slices();
  for (const [path, entry] of await describeMirrorFiles(folder, options)) {
    manifest[path] = entry;
    await slices.pause();
  }
  return manifest;
}

/** Calculates the hash of a file. Returns null if the path does not exist, and `NO_FILE` if it is no readable file. */
export async function fileHash(folder: string, path: string): Promise<string | null> {
  try {
    const at = join(folder, path);
    if (symlinkOnPath(at, folder)) return NO_FILE;
    const status = statusOf(at);
    if (!status) return null;
    if (!status.isFile()) return NO_FILE;
    return (await hashOf(folder, path, status, cachedHashes.get(folder))) ?? NO_FILE;
  } catch {
    return NO_FILE;
  }
}

/**
 * Whether a file still has the expected hash. Null means that the file must not exist. After `true`, act without an
 * `await` in between.
 */
export async function hasHash(folder: string, path: string, expected: string | null): Promise<boolean> {
  const stamp = () => {
    const status = fileStatus(join(folder, path));
    return status ? stampOf(status) : null;
  };
  const before = stamp();
  return (await fileHash(folder, path)) === expected && stamp() === before;
}

/** Opens a regular file. Returns null for anything else, and if a link is on the path. The caller closes the handle. */
export function openMirrorFile(folder: string, path: string): number | null {
  const at = join(folder, path);
  return symlinkOnPath(at, folder) ? null : openFileInside(at, folder, folder);
}

/** Drops the cached hashes of a folder that is no longer mirrored. */
export function forgetHashes(folder: string): void {
  cachedHashes.delete(folder);
}

/**
 * Whether a file is executable. Only the owner's bit tells: the group's bit is also set for every file to which agents'
 * containers have access through an access control list.
 */
export function isExecutable({ mode }: Pick<FileStatus, 'mode'>): boolean {
  return (mode & 0o100n) !== 0n;
}

type FileStatus = NonNullable<ReturnType<typeof statusOf>>;

/** Returns the status of a regular file, or undefined for anything else. */
export function fileStatus(path: string): FileStatus | undefined {
  try {
    const status = statusOf(path);
    return status?.isFile() ? status : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Returns a text that changes with every change of the file. Size and time are not enough, because the times of
 * unpacked files have no fractions.
 */
function stampOf({ size, mtimeNs, ctimeNs, ino }: FileStatus): string {
  return `${size}:${mtimeNs}:${ctimeNs}:${ino}`;
}

/** Returns the hash from the cache, or calculates and caches it. Returns null for an unreadable file. */
async function hashOf(
  folder: string,
  path: string,
  status: FileStatus,
  cache: Map<string, CachedHash> | undefined,
): Promise<string | null> {
  const stamp = stampOf(status);
  // The content of such a large file is never transferred, so it is enough to detect a change.
  if (status.size > TRANSFER_MAX_BYTES) return sha256Hex(stamp);
  const cached = cache?.get(path);
  if (cached?.stamp === stamp) return cached.hash;
  const hash = await hashContent(folder, path);
  const isSettled = Date.now() - Number(status.ctimeMs) > SAME_TIME_MS;
  if (hash !== null && isSettled) cache?.set(path, { stamp, hash });
  return hash;
}

async function hashContent(folder: string, path: string): Promise<string | null> {
  const handle = openMirrorFile(folder, path);
  if (handle === null) return null;
  try {
    const hash = createHash('sha256');
    const block = Buffer.allocUnsafe(BLOCK_BYTES);
    for (;;) {
      const { bytesRead } = await readAsync(handle, block, 0, block.length, null);
      if (bytesRead === 0) return hash.digest('hex');
      hash.update(block.subarray(0, bytesRead));
    }
  } catch {
    return null;
  } finally {
    closeSync(handle);
  }
}

/**
 * Lists the tracked files, and the untracked ones that are not ignored. Throws if git fails or takes too long, because
 * a listing without git would include the ignored files.
 */
async function listWithGit(folder: string, gitDir: string): Promise<string[]> {
  try {
    const output = await git(
      { folder, gitDir },
      { args: ['ls-files', '-co', '--exclude-standard', '-z'], bulk: true, timeout: GIT_TIMEOUT_MS },
    );
    return output.split('\0');
  } catch (error) {
    const wasStopped = error instanceof GitFailed && error.status === null && gitInstalled();
    throw wasStopped ? new ListingTimeout() : new GitUnusable();
  }
}

interface Walk {
  isMirrored: (path: string) => boolean;
  isEntered: (path: string, name: string) => boolean;
  /** Returns the name under which an entry of a folder is listed. */
  nameOf: (folder: string, name: string) => string;
  emptyFolders: string[] | undefined;
  max: number;
}

async function walk(
  folder: string,
  { isMirrored, isEntered, nameOf, emptyFolders, max }: Walk,
): Promise<string[]> {
  const found: string[] = [];
  const folders = [''];
  for (let parent = folders.pop(); parent !== undefined; parent = folders.pop()) {
    const entries = await readdir(join(folder, parent), { withFileTypes: true }).catch((error) => {
      // Without access to the folder itself, as after an upgrade of macOS, all files would look deleted.
      if (parent === '' && errorCode(error) !== 'ENOENT') throw new FolderError('unreadable', UNREADABLE);
      return null;
    });
    const isEmpty = parent !== '' && entries?.every(({ name }) => name === FINDER_FILE);
    if (isEmpty && emptyFolders && emptyFolders.length < max) emptyFolders.push(parent);
    for (const entry of entries ?? []) {
      const name = nameOf(join(folder, parent), entry.name);
      const path = parent === '' ? name : `${parent}/${name}`;
      const isListed = entry.isFile() || isInvalidName(folder, path);
      if (isListed && isMirrored(path)) found.push(path);
      if (found.length > max) return found;
      if (entry.isDirectory() && isEntered(join(folder, path), entry.name)) folders.push(path);
    }
  }
  return found;
}

/**
 * Whether a file or folder can't be opened because its name is invalid UTF-8. `unzip` makes such names of the umlauts in
 * archives from Windows.
 */
function isInvalidName(folder: string, path: string): boolean {
  return path.includes('\ufffd') && statusOf(join(folder, path)) === undefined;
}

/**
 * Returns the name with whole umlauts. A Mac stores them in two parts and finds the file by both forms, but on the
 * server, an agent that writes the whole letter would not find it. Git lists the files of a Mac in this form, too.
 */
function composedName(folder: string, name: string): string {
  const composed = name.normalize('NFC');
  if (process.platform !== 'darwin' || composed === name) return name;
  const [stored, found] = [statusOf(join(folder, name)), statusOf(join(folder, composed))];
  return stored && found && sameObject(stored, found) ? composed : name;
}

/** Whether a folder of this name is skipped if no repository defines which files are ignored. */
export function isSkippedDir(name: string, skipsBuilds: boolean): boolean {
  const folded = foldName(name);
  return SKIPPED_DIRS.has(folded) || folded.startsWith('.norv') || (skipsBuilds && BUILD_DIRS.has(folded));
}
