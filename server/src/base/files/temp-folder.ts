/**
 * Short-lived folders of the daemon in the system's temporary folder. Remaining ones are deleted when the daemon ends.
 * Their names contain its process id, so that the next start can delete those of a daemon that was killed.
 */

import { lstatSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isMainThread } from 'node:worker_threads';

/**
 * The purposes of these folders: a run's secrets, a private key in use, a new key pair, the index of a commit, rules
 * for ignored files, and the temporary files of the browser that reviews pages.
 */
const USES = ['run', 'ssh', 'key', 'index', 'rules', 'review'] as const;

let goAtEnd = false;

/** Creates a folder that only the daemon's user can open. The caller removes it. */
export function makeTempFolder(use: (typeof USES)[number]): string {
  // Threads have the same process id, so only the main thread may delete the folders.
  if (isMainThread && !goAtEnd) process.once('exit', () => removeTempFoldersOf(process.pid));
  goAtEnd = true;
  return mkdtempSync(join(tmpdir(), prefix(use, process.pid)));
}

/** Deletes the folders of a daemon that was killed. Those of other daemons on this machine stay. */
export function removeTempFoldersOf(pid: number): void {
  const prefixes = USES.map((use) => prefix(use, pid));
  for (const name of readdirSync(tmpdir())) {
    if (!prefixes.some((start) => name.startsWith(start))) continue;
    const folder = join(tmpdir(), name);
    if (lstatSync(folder).uid !== process.getuid?.()) continue;
    try {
      // A browser that is still shutting down may write into its folder.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      console.warn(`[norvd] ${folder} nicht entfernt`, error);
    }
  }
}

function prefix(use: string, pid: number): string {
  return `norv-${use}-${pid}-`;
}
