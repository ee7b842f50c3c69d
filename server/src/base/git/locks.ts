/**
 * Removes git's lock files. A killed git process leaves them behind, and every later change of the repository would
 * fail.
 */

import { lstatSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** The age from which a lock counts as abandoned. It is longer than the time limit of a synchronous git command. */
const OLD_MS = 2 * 60_000;
/** How long a git command may still run after its daemon was killed. */
const ORPHAN_MS = 1500;
const LOOK_MS = 20;

/** Removes the locks that are too old to belong to a running command. Returns whether there were any. */
export function removeOldLocks(gitDir: string): boolean {
  const old = locksIn(gitDir).filter((path) => {
    const status = lstatSync(path, { throwIfNoEntry: false });
    // A lock with a time in the future is old, too: the clock was set back after it was created.
    return status !== undefined && Math.abs(Date.now() - status.mtimeMs) > OLD_MS;
  });
  for (const path of old) rmSync(path, { force: true });
  return old.length > 0;
}

/**
 * Removes all locks. Call it at a start after a kill, when even new locks belong to the killed daemon's commands.
 * Blocks for a moment, so that commands that still run can finish.
 */
export function removeOrphanedLocks(gitDir: string): void {
  const limit = performance.now() + ORPHAN_MS;
  const pause = new Int32Array(new SharedArrayBuffer(4));
  while (locksIn(gitDir).length > 0 && performance.now() < limit) Atomics.wait(pause, 0, 0, LOOK_MS);
  for (const path of locksIn(gitDir)) rmSync(path, { force: true });
}

function locksIn(gitDir: string): string[] {
  return ['', 'refs/heads', 'objects'].flatMap((part) => {
    const folder = join(gitDir, part);
    try {
      return readdirSync(folder).flatMap((name) => (name.endsWith('.lock') ? [join(folder, name)] : []));
    } catch {
      return [];
    }
  });
}
