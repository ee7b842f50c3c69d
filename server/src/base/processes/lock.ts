import { randomBytes } from 'node:crypto';
import { linkSync, lstatSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { identifyProcess, mayBeRunning, type ProcessIdentity } from './identity.ts';

const ATTEMPTS = 5;

export interface LockRefusals {
  /** The error message if another process has the lock. */
  held(pid: number): string;
  /** The error message if another process is taking the lock at this moment. */
  contested: string;
}

/**
 * Takes a lock that only one living process can have, or throws. Returns the function that releases it, which never
 * removes another process's lock.
 *
 * The lock of a killed process is replaced. `clearUp` is called with that process's id before its lock is removed, so
 * if this process is killed meanwhile, the next one repeats the cleanup.
 */
export function acquireLock(
  file: string,
  refusals: LockRefusals,
  clearUp?: (pid: number) => void,
): () => void {
  const mine = `${file}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
  try {
    writeFileSync(mine, JSON.stringify(identifyProcess(process.pid)), { mode: 0o600, flag: 'wx' });
    const { ino } = lstatSync(mine);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      // Creating a link makes name and content appear at once, so nobody can read an incomplete lock.
      if (succeeds(() => linkSync(mine, file), 'EEXIST')) return () => release(file, ino);
      const holder = holderOf(file);
      if (holder?.isRunning) throw new Error(refusals.held(holder.pid));
      removeStale(file, refusals.contested, clearUp);
    }
    throw new Error(refusals.contested);
  } finally {
    rmSync(mine, { force: true });
  }
}

/** Whether another living process has the lock. */
export function isLockHeld(file: string): boolean {
  return lockHolder(file) !== null;
}

/** The other living process that has the lock, or null. */
export function lockHolder(file: string): number | null {
  const holder = holderOf(file);
  return holder?.isRunning ? holder.pid : null;
}

function release(file: string, ino: number): void {
  succeeds(() => {
    if (lstatSync(file).ino === ino) rmSync(file);
  }, 'ENOENT');
}

/**
 * Removes the lock of an ended process. This needs a lock of its own, under which the file is checked again: others may
 * already have removed the file and taken the lock.
 */
function removeStale(file: string, contested: string, clearUp?: (pid: number) => void): void {
  const done = acquireLock(`${file}.takeover`, { held: () => contested, contested });
  try {
    const holder = holderOf(file);
    if (!holder || holder.isRunning) return;
    clearUp?.(holder.pid);
    rmSync(file);
  } finally {
    done();
  }
}

/** Reads the holder of the lock. Null if there is no lock. An unreadable lock has the process id 0. */
function holderOf(file: string): { pid: number; isRunning: boolean } | null {
  let content = '';
  const found = succeeds(() => {
    content = readFileSync(file, 'utf8');
  }, 'ENOENT');
  if (!found) return null;
  try {
    const holder: ProcessIdentity = JSON.parse(content);
    const { pid, boot } = holder;
    const valid = Number.isInteger(pid) && pid > 0 && Number.isFinite(boot);
    // A holder with this process's own id has ended, and its id was reused.
    if (valid) return { pid, isRunning: pid !== process.pid && mayBeRunning(holder) };
  } catch {}
  return { pid: 0, isRunning: false };
}

/** Returns false if `work` failed with the expected error code. Other errors are thrown. */
function succeeds(work: () => void, expected: string): boolean {
  try {
    work();
    return true;
  } catch (error) {
    if (errorCode(error) === expected) return false;
    throw error;
  }
}
