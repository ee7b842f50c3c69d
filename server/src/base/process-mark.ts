/** Tells a process from every other one that has had its id or will get it. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from './child-env.ts';

/** The boot time is computed anew by each process, and clocks get corrected. */
const SAME_BOOT_SEC = 60;

export interface ProcessMark {
  pid: number;
  boot: number;
  /** Both are missing where the system doesn't tell. */
  bootId?: string | undefined;
  start?: string | undefined;
}

export function markOf(pid: number): ProcessMark {
  return { pid, boot: bootTime(), bootId: bootId(), start: startOf(pid) };
}

/** Like `markOf`, and also asks `ps`, which takes some milliseconds, where the system has no `/proc`. */
export function certainMarkOf(pid: number): ProcessMark {
  const mark = markOf(pid);
  return { ...mark, start: mark.start ?? startByPs(pid) };
}

/** Whether the process still runs. In doubt it does. */
export function mayRun(mark: ProcessMark): boolean {
  const { pid, start } = mark;
  if (!sameBoot(mark) || !exists(pid)) return false;
  // In a container the same few ids are given out again at each start.
  const now = startOf(pid);
  return start === undefined || now === undefined || now === start;
}

/** Whether the process still runs, without any doubt that it is the same one. For marks of `certainMarkOf`. */
export function surelyRuns(mark: ProcessMark): boolean {
  const { pid, start } = mark;
  return Boolean(start) && sameBoot(mark) && exists(pid) && (startOf(pid) ?? startByPs(pid)) === start;
}

/** When the system was started, in seconds since 1970. */
export function bootTime(): number {
  return Math.round(Date.now() / 1000 - uptime());
}

/** The boot time is only the last resort: it moves with the clock, and a living process would count as dead. */
function sameBoot(mark: ProcessMark): boolean {
  const now = bootId();
  return mark.bootId && now ? mark.bootId === now : Math.abs(mark.boot - bootTime()) <= SAME_BOOT_SEC;
}

function bootId(): string | undefined {
  try {
    return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
  } catch {
    return undefined;
  }
}

function exists(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    // Somebody else's process exists, too.
    return errorCode(error) === 'EPERM';
  }
}

/** A process that has ended and only isn't cleared away has an empty one. */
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

/** The second in which the process began. */
function startByPs(pid: number): string | undefined {
  try {
    return execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], {
      cwd: '/',
      env: { ...childEnv(), LC_ALL: 'C', TZ: 'UTC' },
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 2000,
    }).trim();
  } catch {
    return undefined;
  }
}
