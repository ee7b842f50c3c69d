/** Identifies a process beyond its id, which the system reuses. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { errorCode } from '@norv/shared/errors';
import { childEnv } from './child-env.ts';

/**
 * The tolerance when comparing boot times. Each process computes the boot time from the clock, which may have been
 * corrected.
 */
const SAME_BOOT_SEC = 60;

export interface ProcessIdentity {
  pid: number;
  boot: number;
  /** Undefined if the system doesn't provide them. */
  bootId?: string | undefined;
  start?: string | undefined;
}

export function identifyProcess(pid: number): ProcessIdentity {
  return { pid, boot: bootTime(), bootId: bootId(), start: startOf(pid) };
}

/** Like `identifyProcess`, but on systems without `/proc` it also asks `ps`, which takes some milliseconds. */
export function identifyProcessExactly(pid: number): ProcessIdentity {
  const identity = identifyProcess(pid);
  return { ...identity, start: identity.start ?? startByPs(pid) };
}

/** Whether the process may still be running. True in case of doubt. */
export function mayBeRunning(identity: ProcessIdentity): boolean {
  const { pid, start } = identity;
  if (!sameBoot(identity) || !exists(pid)) return false;
  // Compare the start times, because containers reuse the same few process ids at each start.
  const now = startOf(pid);
  return start === undefined || now === undefined || now === start;
}

/** Whether the process is certainly still running. Only for identities from `identifyProcessExactly`. */
export function isCertainlyRunning(identity: ProcessIdentity): boolean {
  const { pid, start } = identity;
  return Boolean(start) && sameBoot(identity) && exists(pid) && (startOf(pid) ?? startByPs(pid)) === start;
}

/** When the system was started, in seconds since 1970. */
export function bootTime(): number {
  return Math.round(Date.now() / 1000 - uptime());
}

/**
 * Compares boot ids if possible. The boot time changes when the clock is set, so a living process could then count as
 * ended.
 */
function sameBoot(identity: ProcessIdentity): boolean {
  const now = bootId();
  return identity.bootId && now
    ? identity.bootId === now
    : Math.abs(identity.boot - bootTime()) <= SAME_BOOT_SEC;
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
    // A process of another user exists, too.
    return errorCode(error) === 'EPERM';
  }
}

/** The start time of a process. Empty for a zombie, which has ended but was not yet reaped by its parent. */
function startOf(pid: number): string | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The second field is the program's name in brackets, and may contain any characters.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return fields[0] === 'Z' ? '' : fields[19];
  } catch {
    return undefined;
  }
}

/** The start time of a process in seconds, as `ps` prints it. */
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
