/**
 * Ends the command lines of agents that a killed daemon has left running. They would otherwise continue, without
 * approvals, beside the run that resumes their task. Each command line is recorded in a file beside the daemon's lock,
 * and the next daemon ends it.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import {
  identifyProcessExactly,
  isCertainlyRunning,
  type ProcessIdentity,
} from '#base/processes/identity.ts';

/**
 * The prefix of the files. Because it begins with the lock's name, the files are excluded from backups and are kept
 * when a backup is restored.
 */
const PREFIX = `${DAEMON_LOCK}.cli-`;
/** How long a command line may take to end after SIGTERM, and again after SIGKILL. */
const ORDERLY_END_MS = 3000;
const LOOK_MS = 20;

/** The data folder. Undefined in programs that start a command line without being the daemon. */
let folder: string | undefined;

/**
 * Ends the command lines that an earlier daemon of this data folder has left running, and begins to record those of
 * this one. Call it while holding the folder's lock. A process is only ended if it is certainly the recorded one.
 */
export async function endLeftovers(dataDir: string): Promise<void> {
  folder = dataDir;
  const notes = readdirSync(dataDir).filter((name) => name.startsWith(PREFIX));
  await Promise.all(notes.map((name) => endNoted(join(dataDir, name))));
}

/**
 * Records a started command line and returns a function that removes the record. If the record can't be written, for
 * example on a full disk, the command line still runs.
 */
export function noteProcess(pid: number | undefined): () => void {
  if (folder === undefined || pid === undefined) return () => {};
  const file = join(folder, `${PREFIX}${pid}`);
  try {
    writeFileSync(file, JSON.stringify(identifyProcessExactly(pid)), { mode: 0o600 });
  } catch (error) {
    console.warn('[norvd] Agenten-CLI nicht vermerkt', error);
  }
  return () => remove(file);
}

async function endNoted(file: string): Promise<void> {
  const identity = read(file);
  if (identity && isCertainlyRunning(identity)) {
    console.log(`[norvd] Agenten-CLI eines früheren norvd läuft noch (PID ${identity.pid}) — wird beendet`);
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (await ended(identity, signal)) break;
    }
  }
  // Keep the record of a process that can't be ended, so that the next start tries again.
  if (identity && isCertainlyRunning(identity))
    console.warn(`[norvd] PID ${identity.pid} lässt sich nicht beenden`);
  else remove(file);
}

async function ended(identity: ProcessIdentity, signal: NodeJS.Signals): Promise<boolean> {
  try {
    process.kill(identity.pid, signal);
  } catch {
    // The process has just ended, or its id belongs to another user now.
  }
  for (const end = Date.now() + ORDERLY_END_MS; Date.now() < end; await wait(LOOK_MS)) {
    if (!isCertainlyRunning(identity)) return true;
  }
  return false;
}

/** Reads a record. Null if it is incomplete because the disk was full. */
function read(file: string): ProcessIdentity | null {
  try {
    const identity: ProcessIdentity = JSON.parse(readFileSync(file, 'utf8'));
    return Number.isInteger(identity.pid) && identity.pid > 1 ? identity : null;
  } catch {
    return null;
  }
}

function remove(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {
    // The next start will notice that the process has ended.
  }
}
