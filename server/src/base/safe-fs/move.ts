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
import { Misplaced, realPath, sameObject, statusOf, tryTo, under, WAY, type Way } from './handles.ts';
import { liesInside, mkdirInside, NO_SYMLINKS, names, symlinkOnPath } from './open.ts';

/** The daemon's trash, directly under the data folder: no container mounts it. */
export const TRASH = '.trash';

type Refused = { status: 'refused'; reason: 'link' | 'device' };

export type MoveResult =
  | { status: 'moved' }
  | { status: 'missing' }
  | Refused
  /** Something else than the seen entry arrived; it now lies in the trash, at `kept`. */
  | { status: 'swapped'; kept: string }
  /** The way to the destination was swapped; the entry lies somewhere else. */
  | { status: 'lost' };

export type RemoveResult =
  | { status: 'removed' | 'missing' | 'lost' }
  | Refused
  /** Something else arrived in the trash; it was not deleted and lies at `kept`. */
  | { status: 'kept'; kept: string };

/** Fixed points of a move, where a test can put what a container would do at that moment. */
export interface MoveCallbacks {
  beforeMove?(): void;
  afterMove?(): void;
  /** In place of the rename itself. */
  rename?(from: PathLike, to: PathLike): void;
}

export interface RemoveCallbacks extends MoveCallbacks {
  /** With each folder in the trash before it is listed. */
  beforeRead?(folder: string): void;
}

const LINK: Refused = { status: 'refused', reason: 'link' };

/** What a failed rename, or a way that cannot be held, means for the caller. Everything else is raised. */
const REFUSALS: Partial<Record<string, Refused>> = {
  EXDEV: { status: 'refused', reason: 'device' },
  EEXIST: LINK,
  ENOTEMPTY: LINK,
  EISDIR: LINK,
  ENOTDIR: LINK,
  ELOOP: LINK,
};

/**
 * Moves an entry from a place below one anchor to a free place below another, never through a link. What arrives
 * is compared with what was there before: containers may swap entries and folders at any moment.
 */
export function moveInside(
  from: string,
  to: string,
  fromAnchor: string,
  toAnchor: string,
  trash: string,
  callbacks: MoveCallbacks = {},
  way: Way = WAY,
): MoveResult {
  const status = statusOf(from);
  if (!status) return { status: 'missing' };
  if (!liesInside(relative(fromAnchor, from)) || symlinkOnPath(dirname(from), fromAnchor)) return LINK;
  // Where no open can refuse links, the link itself is all that is safe to touch.
  if (NO_SYMLINKS === null && !status.isSymbolicLink()) return LINK;
  if (!liesInside(relative(toAnchor, to)) || statusOf(to)) return LINK;

  let seen: BigIntStats | undefined;
  try {
    if (!mkdirInside(dirname(to), toAnchor, way)) return LINK;
    seen = way.hold(realPath(fromAnchor), foldersOf(from, fromAnchor), false, (folder) => {
      const found = statusOf(folder.at(basename(from)));
      if (!found) return undefined;
      callbacks.beforeMove?.();
      way.beside(realPath(toAnchor), foldersOf(to, toAnchor), (at) =>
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
  return arrival(to, toAnchor, seen, trash, way);
}

/**
 * Removes an entry below the anchor by way of the trash, and deletes only what was seen at its place. A large
 * tree counts as removed as soon as it lies there; the rest of it goes between the other work of the process.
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
 * Deletes an entry of the trash with everything in it, also while a process works inside. False when there are
 * more than `budget` entries: the rest stays in the trash for the next time.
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

/** A removal in progress. It rests before each entry and tells how many it has come to. */
type Emptying = Generator<number, void>;

/**
 * Folders are brought directly under the trash before they are read. Nobody else can replace anything there, so
 * their paths lead nowhere else, though a process inside may go on changing what they hold.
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
      // An unlink follows no link and takes no folder, so files can go where they are.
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
    // One character per byte: a name that is no valid text survives that.
    list = opendirSync(folder, { encoding: 'latin1', bufferSize: 256 });
  } catch {
    return;
  }
  try {
    for (let entry = nextOf(list); entry; entry = nextOf(list)) {
      yield { path: under(folder, Buffer.from(entry.name, 'latin1')), folder: entry.isDirectory() };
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

/** Goes on until everything is deleted (true) or until that many entries are enough. */
function advance(work: Emptying, enough: (count: number) => boolean): boolean {
  for (let step = work.next(); !step.done; step = work.next()) {
    if (enough(step.value)) return false;
  }
  return true;
}

/** How many entries a removal deletes before it returns: fewer than the most when they take this long. */
const AT_ONCE = { atLeast: 200, atMost: 2_000, ms: 40 };
/** The rest is deleted for this long at a time, with a pause for everything else after it. */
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

/** What arrived at the destination, reached without a link. */
function arrival(to: string, toAnchor: string, seen: BigIntStats, trash: string, way: Way): MoveResult {
  try {
    return way.hold(realPath(toAnchor), foldersOf(to, toAnchor), false, (folder) => {
      const arrived = statusOf(folder.at(basename(to)));
      if (!arrived) return { status: 'lost' };
      if (sameObject(arrived, seen)) return { status: 'moved' };
      // Not moved back: nobody knows what lies at the old place by now.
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

/** The folders between an anchor and an entry below it. */
function foldersOf(path: string, anchor: string): string[] {
  return names(relative(anchor, dirname(path)));
}

function randomName(): string {
  return randomBytes(8).toString('hex');
}
