/**
 * Exchanges the content of the data folder for that of a package, and undoes the exchange. Every step is reported
 * before it is taken and can be repeated, so that the next start can continue a rollback after a crash. Entries are
 * only moved, and a rollback removes only entries that certainly came from the package.
 */
import {
  chmodSync,
  copyFileSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import {
  fileStamp,
  IGNORED_TOP_KEYS,
  isProtectedTopName,
  nameKey,
} from '@norv/shared/installation/package-check';
import { flushFile, flushFolder } from '#base/files/durable-file.ts';
import { HttpError } from '#base/http-error.ts';
import { ARCHIVE, ARCHIVED_PROJECTS } from '#services/config/layout.ts';
import { isPackedArchive } from '#services/config/top-entries.ts';
import { extractTarGz, type TarLimits } from '../package/index.ts';
import { importDir, type SwapState } from './marker.ts';

/** Stores the state before each step. If this throws, the step is not taken. */
export type Persist = (swap: SwapState) => void;

export interface SwapOptions {
  now?: Date;
  onPhase?: Persist;
  limits?: TarLimits;
}

/** Thrown when the progress of a rollback cannot be recorded, for example because the disk is full. */
export class MarkerWriteError extends Error {}

const MASTER_KEY = 'master.key';
const DATABASE = 'norv.db';

/**
 * Throws `HttpError` 409 if a folder of the data folder lies on another disk, because entries can't be moved between
 * disks. Links are moved as they are, except for the archive, which receives the previous state.
 */
export function assertOnOneDisk(dataDir: string): void {
  const { dev } = statSync(dataDir);
  const absent = { throwIfNoEntry: false } as const;
  const elsewhere = readdirSync(dataDir).find((name) => {
    if (name === ARCHIVE) return statSync(join(dataDir, name), absent)?.dev !== dev;
    const status = staysInPlace(name) ? undefined : lstatSync(join(dataDir, name), absent);
    return status?.isDirectory() && status.dev !== dev;
  });
  if (elsewhere === undefined) return;
  const path = join(dataDir, elsewhere);
  const solution = lstatSync(path).isSymbolicLink()
    ? `Benenn die Verknüpfung vorher um: sudo mv ${path} ${path}-alt`
    : `Halte Norvd vorher an, streich die Platte aus /etc/fstab und häng sie aus: sudo umount ${path}`;
  throw new HttpError(409, `${path} liegt auf einer anderen Platte. ${solution}`);
}

/**
 * Unpacks the package, moves the previous state into an archive folder and the new one in. After a failure the previous
 * state is back, unless the rollback has failed too. The package's archive stays in the staging folder, for
 * `addArchive`.
 */
export async function swapInPackage(
  dataDir: string,
  file: string,
  { now = new Date(), onPhase = () => {}, limits }: SwapOptions = {},
): Promise<SwapState> {
  const stamp = fileStamp(now);
  const staging = join(importDir(dataDir), `unpacked-${stamp}`);
  const { skippedLinks, ignoredNote } = await unpack(file, staging, limits);
  const swap: SwapState = {
    archive: join(dataDir, ARCHIVE, `before-import-${stamp}`),
    phase: 'out',
    incoming: [],
    staging,
    skippedLinks,
    ignoredNote,
  };
  try {
    moveOut(dataDir, swap, onPhase);
    moveIn(dataDir, swap, onPhase);
  } catch (error) {
    rollbackSwap(dataDir, swap, onPhase);
    throw error;
  }
  return { ...swap };
}

/**
 * Adds the archived work from the unpacked package to the server's own archive, which keeps what it has under the same
 * names. Call this once nothing can roll the import back any more. It may be repeated after a kill.
 */
export function addArchive(dataDir: string, staging: string): void {
  const from = join(staging, ARCHIVE);
  const to = join(dataDir, ARCHIVE);
  if (!exists(from)) return;
  mkdirSync(to, { recursive: true, mode: 0o700 });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const { name } = entry;
    if (!entry.isDirectory() || !isPackedArchive(name)) continue;
    const isShared = name === ARCHIVED_PROJECTS && exists(join(to, name));
    for (const path of isShared
      ? readdirSync(join(from, name)).map((project) => join(name, project))
      : [name]) {
      moveUnlessThere(join(from, path), join(to, path));
    }
  }
  flushFolder(to);
}

/** Restores the previous state, beginning with the recorded step. */
export function rollbackSwap(dataDir: string, swap: SwapState, persist: Persist = () => {}): void {
  const record = (rollbackStep: SwapState['rollbackStep']) => {
    swap.rollbackStep = rollbackStep;
    try {
      persist({ ...swap });
    } catch (error) {
      throw new MarkerWriteError(`Markierung nicht schreibbar: ${errorText(error)}`);
    }
  };
  const trash = join(importDir(dataDir), `trash-${basename(swap.archive)}`);
  const step = swap.rollbackStep ?? 'trash';
  if (step === 'trash') {
    record('trash');
    if (swap.phase === 'in') removeIncoming(dataDir, swap, trash);
    record('restore');
  }
  if (step !== 'done') {
    restoreArchive(dataDir, swap.archive);
    record('done');
  }
  remove(swap.staging);
  remove(trash);
}

async function unpack(file: string, staging: string, limits: TarLimits | undefined) {
  remove(staging);
  mkdirSync(staging, { recursive: true, mode: 0o700 });
  try {
    return await extractTarGz(file, staging, limits);
  } catch (error) {
    remove(staging);
    throw new Error(`Entpacken fehlgeschlagen: ${errorText(error)}`);
  }
}

function moveOut(dataDir: string, swap: SwapState, onPhase: Persist): void {
  // Record the archive folder before creating it, so that a rollback also removes an empty one.
  onPhase({ ...swap });
  mkdirSync(swap.archive, { recursive: true, mode: 0o700 });
  for (const name of readdirSync(dataDir)) {
    if (!staysInPlace(name)) renameSync(join(dataDir, name), join(swap.archive, name));
  }
}

function moveIn(dataDir: string, swap: SwapState, onPhase: Persist): void {
  const { staging, archive } = swap;
  const incoming = readdirSync(staging).filter(isTakenFromPackage);
  if (incoming.includes(MASTER_KEY) && exists(join(dataDir, MASTER_KEY))) {
    copyKey(join(dataDir, MASTER_KEY), join(archive, MASTER_KEY));
  }
  // After a power cut, files that were renamed but not flushed can be empty.
  for (const name of [DATABASE, MASTER_KEY]) {
    if (incoming.includes(name)) flushFile(join(staging, name));
  }
  swap.phase = 'in';
  swap.incoming = incoming;
  swap.incomingIds = Object.fromEntries(incoming.map((name) => [name, idOf(join(staging, name))]));
  onPhase({ ...swap });
  for (const name of incoming) renameSync(join(staging, name), join(dataDir, name));
  flushFolder(dataDir);
}

/** Whether an import leaves this entry of the data folder alone. */
function staysInPlace(name: string): boolean {
  const key = nameKey(name);
  return isProtectedTopName(key) && !IGNORED_TOP_KEYS.has(key);
}

function isTakenFromPackage(name: string): boolean {
  const key = nameKey(name);
  return key === MASTER_KEY || !isProtectedTopName(key);
}

/** The key may be a link to a file that is kept elsewhere. */
function copyKey(from: string, to: string): void {
  if (lstatSync(from).isSymbolicLink()) {
    symlinkSync(readlinkSync(from), to);
    return;
  }
  copyFileSync(from, to);
  chmodSync(to, 0o600);
  flushFile(to);
}

/** Moves the entries that came from the package out of the data folder again. */
function removeIncoming(dataDir: string, { incoming, incomingIds }: SwapState, trash: string): void {
  mkdirSync(trash, { recursive: true, mode: 0o700 });
  const isFromPackage = (name: string) => {
    const id = incomingIds?.[name];
    return Boolean(id) && idOf(join(dataDir, name)) === id;
  };
  if (isFromPackage(DATABASE) || exists(join(trash, DATABASE))) {
    // Also move journals and copies of the new database. Those of the previous one are in the archive.
    for (const name of readdirSync(dataDir)) {
      if (/^norv\.db[-.]/.test(name)) moveUnlessThere(join(dataDir, name), join(trash, name));
    }
  }
  for (const name of incoming) {
    if (isFromPackage(name)) moveUnlessThere(join(dataDir, name), join(trash, name));
  }
}

/** Moves the previous state back. Never overwrites: an entry whose name is taken stays in the archive. */
function restoreArchive(dataDir: string, archive: string): void {
  if (!exists(archive)) return;
  for (const name of readdirSync(archive)) moveUnlessThere(join(archive, name), join(dataDir, name));
  // The key is copied to the archive before it is replaced. If it was not replaced, remove the copy.
  const [key, copy] = [join(dataDir, MASTER_KEY), join(archive, MASTER_KEY)];
  if (exists(copy) && hasSameContent(key, copy)) rmSync(copy);
  if (readdirSync(archive).length === 0) rmdirSync(archive);
}

function hasSameContent(one: string, other: string): boolean {
  try {
    return readFileSync(one).equals(readFileSync(other));
  } catch {
    return false;
  }
}

function moveUnlessThere(from: string, to: string): void {
  if (!exists(to)) renameSync(from, to);
}

function exists(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

/** The device and inode number of the entry at this path; empty if there is none. */
function idOf(path: string): string {
  const status = lstatSync(path, { throwIfNoEntry: false, bigint: true });
  return status ? `${status.dev}:${status.ino}` : '';
}

function remove(path: string): void {
  rmSync(path, { recursive: true, force: true });
}
