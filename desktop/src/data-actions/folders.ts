/** Moving and deleting folders that hold a person's data. Documents and data may lie on different disks. */
import { realpathSync } from 'node:fs';
import { cp, lstat, mkdir, mkdtemp, readdir, readlink, rename, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { DAEMON_LOCK, fileStamp } from '@norv/shared/package-check';
import { sha256File } from '../connection/move-client.ts';

const DATABASE = 'norv.db';
/** Begins the name of a folder in the data folder that holds what is being deleted. No package contains it. */
const DELETED = '.tmp-deleted-';

/** Whether a path is a folder or lies in it, links followed. */
export function isInside(child: string, parent: string): boolean {
  const path = relative(realPathOf(parent), realPathOf(child));
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

/** Throws for a folder whose deletion would take more than Norvd's data with it. */
export function assertDeletableDataDir(dataDir: string, home: string): void {
  const folder = realPathOf(dataDir);
  if (folder === parse(folder).root || isInside(home, folder))
    throw new Error(`Datenordner ${resolve(dataDir)} wird nicht gelöscht (zu weit oben).`);
}

/** Puts the data folder aside and returns its new path. Call this while holding the folder's lock. */
export async function stashDataDir(dataDir: string, stashRoot: string, now = new Date()): Promise<string> {
  if (isInside(stashRoot, dataDir)) throw new Error('Ablage darf nicht im Datenordner liegen.');
  await mkdir(stashRoot, { recursive: true, mode: 0o700 });
  const stash = join(stashRoot, fileStamp(now));
  await movePath(dataDir, stash);
  // The lock has moved along, and would keep a daemon from starting on the stashed data.
  await rm(join(stash, DAEMON_LOCK), { force: true });
  return stash;
}

/**
 * Moves a file or folder. To another disk it is copied, and the original goes only once the copy was compared with it.
 */
export async function movePath(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
    return;
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  const unfinished = `${to}.part`;
  try {
    await cp(from, unfinished, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      filter: async (path) => isCopied(await lstat(path)),
    });
    await assertSame(from, unfinished);
    await rename(unfinished, to);
  } catch (error) {
    // Most likely the other disk is full, and half a copy must not keep it so.
    await rm(unfinished, { recursive: true, force: true, maxRetries: 3 });
    throw error;
  }
  await rm(from, { recursive: true, force: true, maxRetries: 3 });
}

/**
 * Deletes the data folder while its lock is held. Everything is renamed first, which takes no time, so that a deletion that
 * is broken off leaves nothing that a new installation would take for its own. The lock goes last: a daemon that was
 * started since then keeps its new folder.
 */
export async function deleteDataDir(dataDir: string, releaseLock: () => void): Promise<void> {
  const names = (await readdir(dataDir)).filter((name) => name !== DATABASE && name !== DAEMON_LOCK);
  const deleted = await mkdtemp(join(dataDir, DELETED));
  for (const name of [DATABASE, ...names])
    await rename(join(dataDir, name), join(deleted, name)).catch((error) => {
      // A daemon that has just found the lock held removes its own traces.
      if (errorCode(error) !== 'ENOENT') throw error;
    });
  await removeDeleted(dataDir);
  releaseLock();
  await rmdir(dataDir).catch(() => {});
}

/** Deletes what a deletion has left that was broken off. */
export async function removeDeleted(dataDir: string): Promise<void> {
  const names = await readdir(dataDir).catch(() => []);
  for (const name of names.filter((one) => one.startsWith(DELETED)))
    await rm(join(dataDir, name), { recursive: true, force: true, maxRetries: 3 });
}

/** The real path of something that need not exist yet. */
function realPathOf(path: string): string {
  const absolute = resolve(path);
  try {
    return realpathSync.native(absolute);
  } catch {
    const parent = dirname(absolute);
    return parent === absolute ? absolute : join(realPathOf(parent), basename(absolute));
  }
}

type Status = Awaited<ReturnType<typeof lstat>>;

/** Sockets and the like have no content, and belong to programs that have ended. */
function isCopied(status: Status): boolean {
  return status.isFile() || status.isDirectory() || status.isSymbolicLink();
}

async function assertSame(original: string, copy: string): Promise<void> {
  const [status, copied] = [await lstat(original), await lstat(copy).catch(() => null)];
  if (!isCopied(status)) return;
  let isSame = copied !== null && copied.mode === status.mode;
  if (isSame && status.isSymbolicLink()) isSame = (await readlink(original)) === (await readlink(copy));
  if (isSame && status.isFile())
    isSame = copied?.size === status.size && (await sha256File(original)) === (await sha256File(copy));
  if (!isSame) throw new Error(`Die Kopie von ${original} ist nicht vollständig. Das Original bleibt.`);
  if (!status.isDirectory()) return;
  for (const name of await readdir(original)) await assertSame(join(original, name), join(copy, name));
}
