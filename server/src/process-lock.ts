import { randomBytes } from 'node:crypto';
import {
  closeSync,
  fstatSync,
  linkSync,
  lstatSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { uptime } from 'node:os';

/** The lock in the data folder. It belongs to the running daemon: whoever replaces the folder's content leaves it. */
export const DAEMON_LOCK = 'norvd.lock';

const ATTEMPTS = 5;
/** The boot time is computed anew by each process, and clocks get corrected. */
const SAME_BOOT_SEC = 60;

interface Holder {
  pid: number;
  boot: number;
}

export interface LockRefusals {
  /** Somebody else has it. */
  held(pid: number): string;
  /** Others take it over again and again. */
  contested: string;
}

/**
 * Takes a lock that only one living process can have, or throws. What a killed process left behind counts for nothing.
 * Returns the release, which never takes away somebody else's lock.
 */
export function acquireLock(file: string, refusals: LockRefusals): () => void {
  const mine = asideOf(file, 'tmp');
  // A link makes name and content appear at once: nobody ever reads a lock that is half written.
  writeFileSync(mine, JSON.stringify({ pid: process.pid, boot: bootTime() }), { mode: 0o600, flag: 'wx' });
  try {
    const { ino } = lstatSync(mine);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      if (succeeds(() => linkSync(mine, file), 'EEXIST')) return () => release(file, ino);
      clearStale(file, refusals);
    }
    throw new Error(refusals.contested);
  } finally {
    rmSync(mine, { force: true });
  }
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

/** Throws when the lock's holder lives. */
function clearStale(file: string, refusals: LockRefusals): void {
  let found: { ino: number; content: string } | undefined;
  if (!succeeds(() => (found = read(file)), 'ENOENT') || !found) return;
  const holder = parse(found.content);
  if (holder && lives(holder)) throw new Error(refusals.held(holder.pid));

  // Of two that take over at once, one succeeds. The other may have moved a lock that is already the next one's.
  const aside = asideOf(file, 'old');
  if (!succeeds(() => renameSync(file, aside), 'ENOENT')) return;
  try {
    if (lstatSync(aside).ino !== found.ino) linkSync(aside, file);
  } catch {
    // There is one again: the next attempt judges it.
  }
  rmSync(aside, { force: true });
}

function read(file: string): { ino: number; content: string } {
  const descriptor = openSync(file, 'r');
  try {
    return { ino: fstatSync(descriptor).ino, content: readFileSync(descriptor, 'utf8') };
  } finally {
    closeSync(descriptor);
  }
}

function parse(content: string): Holder | null {
  try {
    const { pid, boot } = JSON.parse(content);
    return Number.isInteger(pid) && pid > 0 && Number.isFinite(boot) ? { pid, boot } : null;
  } catch {
    return null;
  }
}

/** A process with this very id is long gone: the id is ours now. */
function lives({ pid, boot }: Holder): boolean {
  if (pid === process.pid || Math.abs(boot - bootTime()) > SAME_BOOT_SEC) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // Somebody else's process lives, too.
    return hasCode(error, 'EPERM');
  }
}

function asideOf(file: string, kind: 'tmp' | 'old'): string {
  return `${file}.${process.pid}.${randomBytes(6).toString('hex')}.${kind}`;
}

/** False when it failed for the one expected reason; any other is thrown. */
function succeeds(work: () => unknown, expected: string): boolean {
  try {
    work();
    return true;
  } catch (error) {
    if (hasCode(error, expected)) return false;
    throw error;
  }
}

function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}
