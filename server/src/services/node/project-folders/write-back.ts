/**
 * Writes an agent's changes into the person's folder. If the person has changed a file meanwhile, it is kept, and the
 * agent's version is saved beside it. A version that exists nowhere else outlives its replacement (`kept-versions.ts`).
 * Nothing is written through a link, into a repository or outside the folder, and nothing at all while git is busy.
 */

import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync, rmSync, unlinkSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { foldName, realPath, statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';
import { sha256Hex } from '#base/sha256.ts';
import { isBusy } from './device-git.ts';
import { homeProtection, isOnOtherDisk } from './home.ts';
import { KeptVersions, NoRoom } from './kept-versions.ts';
import {
  CONFLICT_SUFFIX,
  FINDER_FILE,
  fileHash,
  hasHash,
  listMirrorFiles,
  mirrorSkipped,
  safeRel,
} from './mirror-files.ts';
import { isWithin, resolveInside } from './roots.ts';
import { ignoredElsewhere, repositoriesOf } from './surrounding-rules.ts';
import { FolderError, type WriteEntry, type WriteResult } from './types.ts';

const NAME_MAX_BYTES = 250;
const COPIES_MAX = 100;
const PART_PREFIX = '.norv-tmp-';
const LEFTOVER = /^\.norv-tmp-[0-9a-f]{8}-/;

type Outcome = 'written' | 'deleted' | 'conflicts' | 'open' | 'skipped';

/** The data of one write-back. */
interface WriteBack {
  folder: string;
  isProtected: (path: string) => boolean;
  /**
   * Whether written files get the date that they have on the hub, because people find their documents by it. In a
   * repository, builds would overlook a changed file whose date is older than their last result.
   */
  keepsDates: boolean;
  /** The folders in which leftovers were already removed. */
  cleaned: Set<string>;
  versions: KeptVersions;
  /** The names of the kept versions, in the folder `versions.place`. */
  kept: string[];
  /** The files for which there was no room. */
  unkept: string[];
}

/** The temporary files that this process is currently writing. */
const parts = new Set<string>();

/** Applies the hub's changes in order. Throws `FolderError`. If a single change fails, it is reported as `skipped`. */
export async function deviceWrite(rootsFile: string, path: string, entries: unknown): Promise<WriteResult> {
  const folder = resolveInside(rootsFile, path);
  const changes: WriteEntry[] = Array.isArray(entries) ? entries : [];
  const paths = changes.flatMap((entry) => (safeRel(entry?.path) ? entry.path : []));
  const repositories = repositoriesOf(folder, paths);
  for (const repository of repositories) {
    if (!(await isBusy(repository))) continue;
    throw new FolderError('git_busy', 'Git ist im Ordner gerade beschäftigt (etwa mit einem Rebase).');
  }
  const versions = new KeptVersions(dirname(rootsFile), folder);
  const work: WriteBack = {
    folder,
    isProtected: homeProtection(),
    keepsDates: repositories.length === 0,
    cleaned: new Set(),
    versions,
    kept: [],
    unkept: [],
  };
  const result: WriteResult = { written: [], deleted: [], conflicts: [], open: [], skipped: [] };
  for (const entry of changes) {
    if (typeof entry?.path !== 'string') continue;
    const outcome = await apply(work, entry).catch(() => 'skipped' as const);
    if (outcome) result[outcome].push(entry.path);
  }
  const { kept, unkept } = work;
  return {
    ...result,
    ...(kept.length > 0 && { kept: { folder: versions.place, paths: kept } }),
    ...(unkept.length > 0 && { unkept }),
  };
}

/** Applies one change. Returns null if there was nothing to do. */
async function apply(work: WriteBack, entry: WriteEntry): Promise<Outcome | null> {
  const { folder, isProtected, cleaned } = work;
  const { path } = entry;
  if (!safeRel(path) || !isWritable(folder, path, isProtected)) return 'skipped';
  const target = join(folder, path);
  const status = statusOf(target);
  if (typeof entry.folder === 'boolean') {
    if (!entry.folder) removeEmptyFolders(folder, path, entry.keepsFolder);
    else if (!status) mkdirSync(target, { recursive: true });
    return null;
  }
  if (status && !status.isFile()) return 'skipped';
  const parent = dirname(target);
  if (typeof entry.b64 === 'string' && !cleaned.has(parent)) {
    removeLeftovers(parent);
    cleaned.add(parent);
  }

  if (foldName(basename(path)) !== '.gitignore') return await carryOut(work, entry);
  const list = async () => {
    const files = await listMirrorFiles(folder, { allowed: (at) => !isProtected(at) });
    const ignored = new Set(await ignoredElsewhere(folder, files));
    return files.filter((file) => !ignored.has(file));
  };
  return await changeRules(work, entry, list);
}

async function carryOut(work: WriteBack, entry: WriteEntry): Promise<Outcome | null> {
  const { folder } = work;
  const { path, b64, expect } = entry;
  const target = join(folder, path);
  if (typeof b64 !== 'string') {
    const current = await fileHash(folder, path);
    if (expect !== undefined && current !== expect) return 'conflicts';
    if (current === null) return null;
    if (await isOpenInOffice(target)) return 'open';
    const isKept = await keepVersion(work, entry, current);
    if (!isKept || !(await hasHash(folder, path, current))) return 'conflicts';
    unlinkSync(target);
    removeEmptyFolders(folder, dirname(path), entry.keepsFolder);
    return 'deleted';
  }

  const data = Buffer.from(b64, 'base64');
  // The hub uses this suffix if it already knows of the conflict.
  if (expect === undefined && path.endsWith(CONFLICT_SUFFIX)) {
    await writeCopy(folder, path.slice(0, -CONFLICT_SUFFIX.length), data, entry.x === true);
    return 'written';
  }
  const current = await fileHash(folder, path);
  // The person may have put the same file there meanwhile, such as one from the bin.
  const isSame = current === sha256Hex(data);
  const isExpected = expect === undefined || current === expect || isSame;
  const isReplaced = current !== null && !isSame;
  if (isExpected && isReplaced && (await isOpenInOffice(target))) return 'open';
  const isReplaceable = isExpected && (!isReplaced || (await keepVersion(work, entry, current)));
  const isCurrent = () => hasHash(folder, path, current);
  const mode = modeFor(target, entry.x === true);
  const mtimeMs = work.keepsDates ? entry.mtimeMs : undefined;
  if (isReplaceable && (await replaceFile(target, data, mode, isCurrent, mtimeMs))) return 'written';
  await writeCopy(folder, path, data, entry.x === true);
  return 'conflicts';
}

/**
 * Whether Word, Excel, PowerPoint or LibreOffice has the file open. The person would go on seeing the old version
 * there, and send or save it. A lock from before the computer's last start was left behind by a crash. That does not
 * hold on another disk, because a colleague may have had the file open on a network drive for days.
 */
export async function isOpenInOffice(target: string): Promise<boolean> {
  const name = basename(target);
  // Word leaves out the first one or two letters of a longer name.
  const locks = [0, 1, 2].map((omitted) => `~$${name.slice(omitted)}`);
  const startedMs = (await isOnOtherDisk(dirname(target))) ? 0 : Date.now() - uptime() * 1000;
  return [...locks, `.~lock.${name}#`].some((lock) => {
    const status = statusOf(join(dirname(target), lock));
    return status?.isFile() === true && Number(status.mtimeMs) > startedMs;
  });
}

/** Makes sure that the person's version still exists after its replacement. Returns false if that is impossible. */
async function keepVersion(work: WriteBack, { path, moved }: WriteEntry, hash: string): Promise<boolean> {
  if (moved) return true;
  try {
    const kept = await work.versions.keep(path, hash);
    if (kept !== null) work.kept.push(relative(work.versions.place, kept));
    return true;
  } catch (error) {
    if (error instanceof NoRoom) work.unkept.push(path);
    return false;
  }
}

/**
 * Changes an ignore file, unless this would reveal files that the person had excluded, such as `.env`, to agents. Only
 * git can evaluate its rules, so the change is made, checked with git, and undone if necessary.
 */
async function changeRules(
  work: WriteBack,
  entry: WriteEntry,
  list: () => Promise<string[]>,
): Promise<Outcome | null> {
  const { folder } = work;
  const { path, b64 } = entry;
  const target = join(folder, path);
  const listed = new Set([...(await list()), path]);
  const before = statusOf(target) && { data: readFileSync(target), mode: modeFor(target, false) };
  const outcome = await carryOut(work, entry);
  if (outcome !== 'written' && outcome !== 'deleted') return outcome;
  const reveals = await list().then(
    (now) => now.some((file) => !listed.has(file)),
    () => true,
  );
  if (!reveals) return outcome;

  const data = typeof b64 === 'string' ? Buffer.from(b64, 'base64') : null;
  const isOurs = () => hasHash(folder, path, data && sha256Hex(data));
  if (before) await replaceFile(target, before.data, before.mode, isOurs);
  else if (await isOurs()) rmSync(target);
  if (data) await writeCopy(folder, path, data, entry.x === true);
  return 'conflicts';
}

/**
 * Whether the path stays in the folder, contains no link and is not protected. Also checks the names as stored on disk.
 */
function isWritable(folder: string, path: string, isProtected: (path: string) => boolean): boolean {
  const target = join(folder, path);
  if (mirrorSkipped(path) || isProtected(target) || symlinkOnPath(dirname(target), folder)) return false;
  let parent = dirname(target);
  while (!statusOf(parent)) parent = dirname(parent);
  const stored = join(realPath(parent), relative(parent, target));
  return isWithin(folder, stored) && !isProtected(stored) && !mirrorSkipped(relative(folder, stored));
}

/**
 * Saves the agent's version beside a file, under the first free name. Does nothing if that version was saved before.
 */
async function writeCopy(folder: string, path: string, data: Buffer, executable: boolean): Promise<void> {
  const hash = sha256Hex(data);
  for (let number = 1; number <= COPIES_MAX; number++) {
    const copy = `${path}${number === 1 ? '' : `.${number}`}${CONFLICT_SUFFIX}`;
    const existing = await fileHash(folder, copy);
    if (existing === hash) return;
    if (existing !== null) continue;
    await replaceFile(join(folder, copy), data, modeFor(join(folder, path), executable), () => true);
    return;
  }
  throw new Error('Zu viele Fassungen');
}

/**
 * Returns the permissions for a file. An existing file keeps its own, so that a private file stays private; only its
 * execute bits follow the agent's version.
 */
function modeFor(path: string, executable: boolean): number {
  const status = statusOf(path);
  if (!status?.isFile()) return executable ? 0o755 : 0o644;
  const mode = Number(status.mode) & 0o777;
  if (!executable) return mode & ~0o111;
  return mode & 0o100 ? mode : mode | ((mode & 0o444) >> 2);
}

/**
 * Writes a temporary file beside the target and renames it, unless the condition fails. The condition is checked last,
 * to leave as little time as possible in which the person could save the file.
 */
async function replaceFile(
  target: string,
  data: Buffer,
  mode: number,
  condition: () => boolean | Promise<boolean>,
  mtimeMs?: number,
): Promise<boolean> {
  mkdirSync(dirname(target), { recursive: true });
  const part = join(dirname(target), partName(basename(target)));
  parts.add(part);
  try {
    const file = await open(part, 'wx', 0o600);
    try {
      await file.writeFile(data);
      await file.chmod(mode);
      // An agent can give a file a date that this disk does not store.
      if (Number.isFinite(mtimeMs)) await file.utimes(new Date(), Number(mtimeMs) / 1000).catch(() => {});
    } finally {
      await file.close();
    }
    if (!(await condition())) return false;
    renameSync(part, target);
    return true;
  } finally {
    rmSync(part, { force: true });
    parts.delete(part);
  }
}

/**
 * Removes the temporary files of a node that was killed, because they would appear as changes in the person's
 * repository. The hub sends their content again. Called before the first write into each folder.
 */
function removeLeftovers(folder: string): void {
  if (!statusOf(folder)) return;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isFile() && LEFTOVER.test(entry.name) && !parts.has(path)) rmSync(path, { force: true });
  }
}

/** Returns the name of the temporary file. File systems limit the length of a name in bytes, not in characters. */
function partName(name: string): string {
  let part = `${PART_PREFIX}${randomBytes(4).toString('hex')}-${name}`;
  while (Buffer.byteLength(part) > NAME_MAX_BYTES) part = part.slice(0, -1);
  return part;
}

/** Removes a folder and those above it while they are empty, up to the one that the mirror still has. */
function removeEmptyFolders(folder: string, from: string, kept: string | undefined): void {
  try {
    for (let path = from; path !== '.' && path !== kept; path = dirname(path)) {
      const at = join(folder, path);
      if (readdirSync(at).join('/') === FINDER_FILE) unlinkSync(join(at, FINDER_FILE));
      rmdirSync(at);
    }
  } catch {
    // The folder is not empty.
  }
}
