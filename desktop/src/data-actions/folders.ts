/** Moves and deletes folders with a person's data. Documents and data may be on different disks. */
import { realpathSync } from 'node:fs';
import { cp, lstat, mkdir, mkdtemp, readdir, readlink, rename, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { DAEMON_LOCK, fileStamp, NODE_FOLDER } from '@norv/shared/installation/package-check';
import { sha256File } from '../connection/move-client.ts';

const DATABASE = 'norv.db';
/**
 * The prefix of the folder in the data folder into which a deletion moves everything first. Packages never contain
 * this folder.
 */
const DELETED = '.tmp-deleted-';

/** Whether `child` is `parent` or inside it, after following links. */
export function isInside(child: string, parent: string): boolean {
  const path = relative(realPathOf(parent), realPathOf(child));
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

/** Throws if deleting the folder would also delete other things than Norvd's data. */
export function assertDeletableDataDir(dataDir: string, home: string): void {
  const folder = realPathOf(dataDir);
  if (folder === parse(folder).root || isInside(home, folder))
    throw new Error(`Datenordner ${resolve(dataDir)} wird nicht gelöscht (zu weit oben).`);
}

/**
 * Moves the data folder below `stashRoot`, and returns its new path. The files of a lent Mac's servers stay. Call this
 * while holding the folder's lock.
 */
export async function stashDataDir(dataDir: string, stashRoot: string, now = new Date()): Promise<string> {
  if (isInside(stashRoot, dataDir)) throw new Error('Ablage darf nicht im Datenordner liegen.');
  await mkdir(stashRoot, { recursive: true, mode: 0o700 });
  const stash = join(stashRoot, fileStamp(now));
  await movePath(dataDir, stash);
  // The lock was moved too, and would prevent a daemon from starting with the moved data.
  await rm(join(stash, DAEMON_LOCK), { force: true });
  if ((await readdir(stash)).includes(NODE_FOLDER)) {
    await mkdir(dataDir, { mode: 0o700 });
    await movePath(join(stash, NODE_FOLDER), join(dataDir, NODE_FOLDER));
  }
  return stash;
}

/**
 * Moves a file or folder. To another disk it is copied, and the original is deleted only after comparing it with the
 * copy.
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
    // Remove the incomplete copy, because the other disk is probably full.
    await rm(unfinished, { recursive: true, force: true, maxRetries: 3 });
    throw error;
  }
  await rm(from, { recursive: true, force: true, maxRetries: 3 });
}

/**
 * Deletes the data folder while its lock is held. First everything is renamed, which is fast, so that an interrupted
 * deletion leaves nothing that a new installation would use. The lock is removed last, and the folder itself only if
 * it is empty then, so that a daemon that was started meanwhile keeps it. The files of a lent Mac's servers stay,
 * because the archive of the local installation does not have them.
 */
export async function deleteDataDir(dataDir: string, releaseLock: () => void): Promise<void> {
  const staying = [DATABASE, DAEMON_LOCK, NODE_FOLDER];
  const names = (await readdir(dataDir)).filter((name) => !staying.includes(name));
  const deleted = await mkdtemp(join(dataDir, DELETED));
  for (const name of [DATABASE, ...names])
    await rename(join(dataDir, name), join(deleted, name)).catch((error) => {
      // A daemon that found the folder locked may have removed its own temporary files meanwhile.
      if (errorCode(error) !== 'ENOENT') throw error;
    });
  await removeDeleted(dataDir);
  releaseLock();
  await rmdir(dataDir).catch(() => {});
}

/** Deletes the remains of an interrupted deletion. */
export async function removeDeleted(dataDir: string): Promise<void> {
  const names = await readdir(dataDir).catch(() => []);
  for (const name of names.filter((one) => one.startsWith(DELETED)))
    await rm(join(dataDir, name), { recursive: true, force: true, maxRetries: 3 });
}

/** The path without links. The last parts need not exist yet. */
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

/** Whether to copy an entry. Others, such as sockets, have no content and belong to programs that have ended. */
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
