import { randomBytes } from 'node:crypto';
import { linkSync, lstatSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { errorCode } from '@norv/shared/errors';

const ATTEMPTS = 5;
/** The boot time is computed anew by each process, and clocks get corrected. */
const SAME_BOOT_SEC = 60;

interface Holder {
  pid: number;
  boot: number;
  /** Both are missing where the system doesn't tell. */
  bootId?: string | undefined;
  start?: string | undefined;
}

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
  const holder: Holder = {
    pid: process.pid,
    boot: bootTime(),
    bootId: bootId(),
    start: startOf(process.pid),
  };
  try {
    writeFileSync(mine, JSON.stringify(holder), { mode: 0o600, flag: 'wx' });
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

/** When the system was started, in seconds since 1970. */
export function bootTime(): number {
  return Math.round(Date.now() / 1000 - uptime());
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
    const holder: Holder = JSON.parse(content);
    const { pid, boot } = holder;
    const valid = Number.isInteger(pid) && pid > 0 && Number.isFinite(boot);
    if (valid) return { pid, lives: lives(holder) };
  } catch {}
  return { pid: 0, lives: false };
}

function lives(holder: Holder): boolean {
  const { pid, start } = holder;
  // A process that had this very id is gone: the id is ours now.
  if (pid === process.pid || !sameBoot(holder)) return false;
  try {
    process.kill(pid, 0);
  } catch (error) {
    // Somebody else's process lives, too.
    if (errorCode(error) !== 'EPERM') return false;
  }
  // In a container the same few ids are given out again at each start.
  const now = startOf(pid);
  return start === undefined || now === undefined || now === start;
}

/** The boot time is only the last resort: it moves with the clock, and a living holder would count as dead. */
function sameBoot(holder: Holder): boolean {
  const now = bootId();
  return holder.bootId && now ? holder.bootId === now : Math.abs(holder.boot - bootTime()) <= SAME_BOOT_SEC;
}

function bootId(): string | undefined {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
  } catch {
    return undefined;
  }
}

/** What tells a process from a later one with the same id. One that has ended and only isn't cleared away has none. */
function startOf(pid: number): string | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The second field is the program's name in brackets, with whatever it holds.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return fields[0] === 'Z' ? '' : fields[19];
  } catch {
    return undefined;
  }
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
