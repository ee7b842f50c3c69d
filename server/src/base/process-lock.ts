import { randomBytes } from 'node:crypto';
import { linkSync, lstatSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { markOf, mayRun, type ProcessMark } from './process-mark.ts';

const ATTEMPTS = 5;

export interface LockRefusals {
  /** Somebody else has it. */
  held(pid: number): string;
  /** Somebody else is taking it right now. */
  contested: string;
}

/**
 * Takes a lock that only one living process can have, or throws. What a killed process left behind counts for nothing.
 * `clearUp` gets the id of such a process before its lock goes, so that a kill in between only has it done again.
 * Returns the release, which never takes away somebody else's lock.
 */
export function acquireLock(
  file: string,
  refusals: LockRefusals,
  clearUp?: (pid: number) => void,
): () => void {
  const mine = `${file}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
  try {
    writeFileSync(mine, JSON.stringify(markOf(process.pid)), { mode: 0o600, flag: 'wx' });
    const { ino } = lstatSync(mine);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      // A link makes name and content appear at once: nobody ever reads a lock that is half written.
      if (succeeds(() => linkSync(mine, file), 'EEXIST')) return () => release(file, ino);
      const holder = holderOf(file);
      if (holder?.lives) throw new Error(refusals.held(holder.pid));
      removeStale(file, refusals.contested, clearUp);
    }
    throw new Error(refusals.contested);
  } finally {
    rmSync(mine, { force: true });
  }
}

/** Whether a living process has the lock. This process itself doesn't count. */
export function isLockHeld(file: string): boolean {
  return lockHolder(file) !== null;
}

/** The living process that has the lock, or null. This process itself doesn't count. */
export function lockHolder(file: string): number | null {
  const holder = holderOf(file);
  return holder?.lives ? holder.pid : null;
}

function release(file: string, ino: number): void {
  succeeds(() => {
    if (lstatSync(file).ino === ino) rmSync(file);
  }, 'ENOENT');
}

/**
 * Needs a lock of its own, under which the file is judged once more: between a look and the removal, others could
 * have removed it and taken the lock already.
 */
function removeStale(file: string, contested: string, clearUp?: (pid: number) => void): void {
  const done = acquireLock(`${file}.takeover`, { held: () => contested, contested });
  try {
    const holder = holderOf(file);
    if (!holder || holder.lives) return;
    clearUp?.(holder.pid);
    rmSync(file);
  } finally {
    done();
  }
}

/** Null without a lock. One that can't be read has the id 0. */
function holderOf(file: string): { pid: number; lives: boolean } | null {
  let content = '';
  const found = succeeds(() => {
    content = readFileSync(file, 'utf8');
  }, 'ENOENT');
  if (!found) return null;
  try {
    const holder: ProcessMark = JSON.parse(content);
    const { pid, boot } = holder;
    const valid = Number.isInteger(pid) && pid > 0 && Number.isFinite(boot);
    // A process that had this very id is gone: the id is ours now.
    if (valid) return { pid, lives: pid !== process.pid && mayRun(holder) };
  } catch {}
  return { pid: 0, lives: false };
}

/** False when it failed for the one expected reason; any other is thrown. */
function succeeds(work: () => void, expected: string): boolean {
  try {
    work();
    return true;
  } catch (error) {
    if (errorCode(error) === expected) return false;
    throw error;
  }
}
