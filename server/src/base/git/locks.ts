/** A git process that is killed leaves its locks behind, and every later change of the repository would fail. */

import { lstatSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** Longer than a command may take while everything waits for it. */
const OLD_MS = 2 * 60_000;
/** A command that has outlived its daemon is through by then. */
const ORPHAN_MS = 1500;
const LOOK_MS = 20;

/** Those that nobody can still be working under. True when there was one. */
export function removeOldLocks(gitDir: string): boolean {
  const old = locksIn(gitDir).filter((path) => {
    const status = lstatSync(path, { throwIfNoEntry: false });
    // Either way: the clock may have been set back since.
    return status !== undefined && Math.abs(Date.now() - status.mtimeMs) > OLD_MS;
  });
  for (const path of old) rmSync(path, { force: true });
  return old.length > 0;
}

/** For the start after a kill, when even fresh ones are the last daemon's. Blocks while there are any. */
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
