/** Reads the system's list of processes, to see the children of a daemon. */

import { readFileSync } from 'node:fs';
import type { TestDaemon } from './start.ts';

/** Returns a file's text, or an empty text if it doesn't exist, as for a process that has ended. */
export function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Returns whether the process runs, with this text in its command line. A process that has ended has no command line,
 * even before its parent has collected it.
 */
export function isRunning(pid: string | number, command = ''): boolean {
  const commandLine = readIfThere(`/proc/${pid}/cmdline`);
  return commandLine !== '' && commandLine.includes(command);
}

/** Returns the process ids of a daemon's running children with this text in their command lines. */
export function childrenOf({ process: { pid } }: TestDaemon, command: string): string[] {
  return readIfThere(`/proc/${pid}/task/${pid}/children`)
    .split(' ')
    .filter((child) => child && isRunning(child, command));
}
