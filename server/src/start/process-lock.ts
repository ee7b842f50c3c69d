import { randomBytes } from 'node:crypto';
import { linkSync, lstatSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { errorCode } from '@norv/shared/errors';

/** The lock in the data folder. It belongs to the running daemon: whoever replaces the folder's content leaves it. */
export const DAEMON_LOCK = 'norvd.lock';

const ATTEMPTS = 5;
/** The boot time is computed anew by each process, and clocks get corrected. */
const SAME_BOOT_SEC = 60;

interface Holder {
  pid: number;
  boot: number;
  /** Missing where the system doesn't tell. */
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
 * Returns the release, which never takes away somebody else's lock.
 */
export function acquireLock(file: string, refusals: LockRefusals): () => void {
  const mine = `${file}.${process.pid}.${randomBytes(6).toString('hex')}.tmp`;
  const holder: Holder = { pid: process.pid, boot: bootTime(), start: startOf(process.pid) };
  writeFileSync(mine, JSON.stringify(holder), { mode: 0o600, flag: 'wx' });
  try {
    const { ino } = lstatSync(mine);
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      // A link makes name and content appear at once: nobody ever reads a lock that is half written.
      if (succeeds(() => linkSync(mine, file), 'EEXIST')) return () => release(file, ino);
      const holder = holderOf(file);
      if (typeof holder === 'number') throw new Error(refusals.held(holder));
      removeStale(file, refusals.contested);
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

/**
 * Needs a lock of its own, under which the file is judged once more: between a look and the removal, others could
 * have removed it and taken the lock already.
 */
function removeStale(file: string, contested: string): void {
  const done = acquireLock(`${file}.takeover`, { held: () => contested, contested });
  try {
    if (holderOf(file) === 'dead') rmSync(file);
  } finally {
    done();
  }
}

/** The process id of the lock's living holder. */
function holderOf(file: string): number | 'dead' | 'none' {
  let content = '';
  const found = succeeds(() => {
    content = readFileSync(file, 'utf8');
  }, 'ENOENT');
  if (!found) return 'none';
  try {
    const holder: Holder = JSON.parse(content);
    const { pid, boot } = holder;
    const valid = Number.isInteger(pid) && pid > 0 && Number.isFinite(boot);
    return valid && lives(holder) ? pid : 'dead';
  } catch {
    return 'dead';
  }
}

function lives({ pid, boot, start }: Holder): boolean {
  // A process that had this very id is gone: the id is ours now.
  if (pid === process.pid || Math.abs(boot - bootTime()) > SAME_BOOT_SEC) return false;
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
