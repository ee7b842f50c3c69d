import { randomBytes } from 'node:crypto';
import {
  type BigIntStats,
  type Dir,
  type Dirent,
  mkdirSync,
  opendirSync,
  type PathLike,
  renameSync,
  rmdirSync,
  unlinkSync,
} from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import {
  type FolderAccess,
  folderAccess,
  joinBytes,
  Misplaced,
  realPath,
  sameObject,
  statusOf,
  tryTo,
} from './handles.ts';
import { liesInside, mkdirInside, NO_SYMLINKS, names, symlinkOnPath } from './open.ts';

/** The daemon's trash folder, directly below the data folder. No container mounts it. */
export const TRASH = '.trash';

type Refused = { status: 'refused'; reason: 'link' | 'device' };

export type MoveResult =
  | { status: 'moved' }
  | { status: 'missing' }
  | Refused
  /** Another entry than the examined one was moved. It is now in the trash, at `kept`. */
  | { status: 'swapped'; kept: string }
  /** The destination's path was replaced, so the entry is now somewhere else. */
  | { status: 'lost' };

export type RemoveResult =
  | { status: 'removed' | 'missing' | 'lost' }
  | Refused
  /** Another entry than the examined one was moved to the trash. It was not deleted and is at `kept`. */
  | { status: 'kept'; kept: string };

/** Called at fixed points of a move, so that tests can simulate a container's changes at that moment. */
export interface MoveCallbacks {
  beforeMove?(): void;
  afterMove?(): void;
  /** Replaces the rename itself. */
  rename?(from: PathLike, to: PathLike): void;
}

export interface RemoveCallbacks extends MoveCallbacks {
  /** Called with each folder in the trash before it is listed. */
  beforeRead?(folder: string): void;
}

const LINK: Refused = { status: 'refused', reason: 'link' };

/** The refusals by error code of a failed rename or of a path that can't be opened. Other errors are thrown. */
const REFUSALS: Partial<Record<string, Refused>> = {
  EXDEV: { status: 'refused', reason: 'device' },
  EEXIST: LINK,
  ENOTEMPTY: LINK,
  EISDIR: LINK,
  ENOTDIR: LINK,
  ELOOP: LINK,
};

/**
 * Moves an entry below one anchor to an unused place below another, without following links. Afterwards, the moved
 * entry is compared with the examined one, because containers may replace entries and folders at any moment.
 */
export function moveInside(
  from: string,
  to: string,
  fromAnchor: string,
  toAnchor: string,
  trash: string,
  callbacks: MoveCallbacks = {},
  access: FolderAccess = folderAccess,
): MoveResult {
  const status = statusOf(from);
  if (!status) return { status: 'missing' };
  if (!liesInside(relative(fromAnchor, from)) || symlinkOnPath(dirname(from), fromAnchor)) return LINK;
  // If this system can't refuse links when opening files, only links themselves can be moved safely.
  if (NO_SYMLINKS === null && !status.isSymbolicLink()) return LINK;
  if (!liesInside(relative(toAnchor, to)) || statusOf(to)) return LINK;

  let seen: BigIntStats | undefined;
  try {
    if (!mkdirInside(dirname(to), toAnchor, access)) return LINK;
    seen = access.withFolder(realPath(fromAnchor), foldersOf(from, fromAnchor), false, (folder) => {
      const found = statusOf(folder.at(basename(from)));
      if (!found) return undefined;
      callbacks.beforeMove?.();
      access.withSecondFolder(realPath(toAnchor), foldersOf(to, toAnchor), (at) =>
        (callbacks.rename ?? renameSync)(folder.at(basename(from)), at(basename(to))),
      );
      return found;
    });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return statusOf(from) ? LINK : { status: 'missing' };
    const refused = refusal(error);
    if (refused) return refused;
    throw error;
  }
  if (!seen) return { status: 'missing' };
  callbacks.afterMove?.();
  return arrival(to, toAnchor, seen, trash, access);
}

/**
 * Removes an entry below the anchor by moving it to the trash, and deletes it only if it is the examined one. A large
 * tree counts as removed as soon as it is in the trash; the rest of it is deleted in the background.
 */
export function removeInside(
  path: string,
  anchor: string,
  trash: string,
  callbacks: RemoveCallbacks = {},
): RemoveResult {
  mkdirSync(trash, { recursive: true });
  const name = randomName();
  const result = moveInside(path, join(trash, name), anchor, trash, trash, callbacks);
  if (result.status === 'swapped') return { status: 'kept', kept: result.kept };
  if (result.status !== 'moved') return result;
  const work = emptying(trash, name, callbacks);
  const end = performance.now() + AT_ONCE.ms;
  const enough = (count: number) =>
    count > AT_ONCE.atMost || (count > AT_ONCE.atLeast && performance.now() > end);
  if (!advance(work, enough)) finishLater(work);
  return { status: 'removed' };
}

/**
 * Deletes an entry of the trash with everything in it, even while another process works inside. Returns false if it
 * contains more than `budget` entries. The rest then stays in the trash for the next time.
 */
export function purge(
  trash: string,
  name: string,
  callbacks: Pick<RemoveCallbacks, 'beforeRead'> = {},
  budget = 100_000,
): boolean {
  const work = emptying(trash, name, callbacks);
  const done = advance(work, (count) => count > budget);
  work.return();
  return done;
}

/** A removal in progress. It yields before each entry, with the number of entries so far. */
type Emptying = Generator<number, void>;

/**
 * Deletes an entry of the trash. Each folder is moved directly below the trash before it is read. Nobody else can
 * replace entries there, so the folder's path is safe, even if another process still changes its content.
 */
function* emptying(trash: string, first: string, callbacks: Pick<RemoveCallbacks, 'beforeRead'>): Emptying {
  let count = 0;
  const waiting = [first];
  for (let name = waiting.pop(); name !== undefined; name = waiting.pop()) {
    yield count;
    const path = join(trash, name);
    const status = statusOf(path);
    if (!status?.isDirectory()) {
      if (status) tryTo(() => unlinkSync(path));
      continue;
    }
    callbacks.beforeRead?.(path);
    for (const child of children(path)) {
      yield ++count;
      // `unlink` neither follows links nor removes folders, so files can be deleted in place.
      if (!child.folder && tryTo(() => unlinkSync(child.path))) continue;
      const next = randomName();
      if (tryTo(() => renameSync(child.path, join(trash, next)))) waiting.push(next);
    }
    tryTo(() => rmdirSync(path));
  }
}

function* children(folder: string): Generator<{ path: Buffer; folder: boolean }, void> {
  let list: Dir;
  try {
    // `latin1` keeps one character per byte, so names with invalid text stay intact.
    list = opendirSync(folder, { encoding: 'latin1', bufferSize: 256 });
  } catch {
    return;
  }
  try {
    for (let entry = nextOf(list); entry; entry = nextOf(list)) {
      yield { path: joinBytes(folder, Buffer.from(entry.name, 'latin1')), folder: entry.isDirectory() };
    }
  } finally {
    list.closeSync();
  }
}

function nextOf(list: Dir): Dirent | null {
  try {
    return list.readSync();
  } catch {
    return null;
  }
}

/** Continues a removal. Returns true when everything is deleted, or false when `enough` returns true. */
function advance(work: Emptying, enough: (count: number) => boolean): boolean {
  for (let step = work.next(); !step.done; step = work.next()) {
    if (enough(step.value)) return false;
  }
  return true;
}

/** A removal deletes up to `atMost` entries before it returns, or fewer after `ms`, but always `atLeast`. */
const AT_ONCE = { atLeast: 200, atMost: 2_000, ms: 40 };
/** The remaining entries are deleted in slices of this length, with a pause after each for other work. */
const SLICE_MS = 5;
const PAUSE_MS = 10;

const unfinished: Emptying[] = [];

function finishLater(work: Emptying): void {
  unfinished.push(work);
  if (unfinished.length === 1) setTimeout(slice, PAUSE_MS).unref();
}

function slice(): void {
  const end = performance.now() + SLICE_MS;
  for (let work = unfinished[0]; work && performance.now() < end; work = unfinished[0]) {
    try {
      if (work.next().done) unfinished.shift();
    } catch (error) {
      unfinished.shift();
      console.warn('[norvd] Papierkorb nicht ganz geleert, der Rest folgt beim nächsten Start:', error);
    }
  }
  if (unfinished.length > 0) setTimeout(slice, PAUSE_MS).unref();
}

/** Compares the entry at the destination with the examined one, without following links. */
function arrival(
  to: string,
  toAnchor: string,
  seen: BigIntStats,
  trash: string,
  access: FolderAccess,
): MoveResult {
  try {
    return access.withFolder(realPath(toAnchor), foldersOf(to, toAnchor), false, (folder) => {
      const arrived = statusOf(folder.at(basename(to)));
      if (!arrived) return { status: 'lost' };
      if (sameObject(arrived, seen)) return { status: 'moved' };
      // Don't move it back, because something else may be at its old place by now.
      mkdirSync(trash, { recursive: true });
      const kept = join(trash, `keep-${randomName()}`);
      renameSync(folder.at(basename(to)), kept);
      return { status: 'swapped', kept };
    });
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || refusal(error) === LINK) return { status: 'lost' };
    throw error;
  }
}

function refusal(error: unknown): Refused | undefined {
  return error instanceof Misplaced ? LINK : REFUSALS[errorCode(error) ?? ''];
}

/** The names of the folders between an anchor and an entry below it. */
function foldersOf(path: string, anchor: string): string[] {
  return names(relative(anchor, dirname(path)));
}

function randomName(): string {
  return randomBytes(8).toString('hex');
}
