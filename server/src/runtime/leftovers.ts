/**
 * Agents' command lines outlive a daemon that is killed, and would go on working, without anybody to ask, beside the run
 * that takes up their task. So each one is noted beside the daemon's lock, and the next daemon ends it.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DAEMON_LOCK } from '@norv/shared/package-check';
import { certainMarkOf, type ProcessMark, surelyRuns } from '#base/process-mark.ts';

/** Files that begin like the lock stay out of backups, and in place when a backup is put back. */
const PREFIX = `${DAEMON_LOCK}.cli-`;
/** How long a command line may take to end in order, and then to be gone after SIGKILL. */
const ORDERLY_END_MS = 3000;
const LOOK_MS = 20;

/** Unset in programs that run a command line without being the daemon. */
let folder: string | undefined;

/**
 * Ends what an earlier daemon of this data folder has left running, and notes from now on what this one starts. Call it
 * while the folder's lock is held. A process is only ended if it is surely the noted one.
 */
export async function endLeftovers(dataDir: string): Promise<void> {
  folder = dataDir;
  const notes = readdirSync(dataDir).filter((name) => name.startsWith(PREFIX));
  await Promise.all(notes.map((name) => endNoted(join(dataDir, name))));
}

/** Returns what removes the note. A full disk keeps no command line from starting. */
export function noteProcess(pid: number | undefined): () => void {
  if (folder === undefined || pid === undefined) return () => {};
  const file = join(folder, `${PREFIX}${pid}`);
  try {
    writeFileSync(file, JSON.stringify(certainMarkOf(pid)), { mode: 0o600 });
  } catch (error) {
    console.warn('[norvd] Agenten-CLI nicht vermerkt', error);
  }
  return () => remove(file);
}

async function endNoted(file: string): Promise<void> {
  const mark = read(file);
  if (mark && surelyRuns(mark)) {
    console.log(`[norvd] Agenten-CLI eines früheren norvd läuft noch (PID ${mark.pid}) — wird beendet`);
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (await ended(mark, signal)) break;
    }
  }
  // One that can't be ended keeps its note for the next start.
  if (mark && surelyRuns(mark)) console.warn(`[norvd] PID ${mark.pid} lässt sich nicht beenden`);
  else remove(file);
}

async function ended(mark: ProcessMark, signal: NodeJS.Signals): Promise<boolean> {
  try {
    process.kill(mark.pid, signal);
  } catch {
    // The process has just ended, or its id belongs to another user now.
  }
  for (const end = Date.now() + ORDERLY_END_MS; Date.now() < end; await wait(LOOK_MS)) {
    if (!surelyRuns(mark)) return true;
  }
  return false;
}

/** Null for a note that a full disk cut off. */
function read(file: string): ProcessMark | null {
  try {
    const mark: ProcessMark = JSON.parse(readFileSync(file, 'utf8'));
    return Number.isInteger(mark.pid) && mark.pid > 1 ? mark : null;
  } catch {
    return null;
  }
}

function remove(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {
    // The next start finds that the process has ended.
  }
}
