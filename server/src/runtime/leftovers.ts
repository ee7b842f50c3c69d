/**
 * Ends the command lines of agents and the local apps that a killed daemon has left running. The command lines would
 * otherwise continue, without approvals, beside the run that resumes their task, and the apps would keep their keys.
 * Each program is recorded in a file beside the daemon's lock, and the next daemon ends it.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { hasGroup, signalGroup } from '#base/processes/group.ts';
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
/** How long a program may take to end after SIGTERM, and again after SIGKILL. */
const ORDERLY_END_MS = 3000;
const LOOK_MS = 20;

/** The data folder. Undefined in programs that start a command line without being the daemon. */
let folder: string | undefined;

interface Note extends ProcessIdentity {
  /** The process leads a group of its own, which ends with it. */
  isGroup?: boolean;
}

/**
 * Ends the programs that an earlier daemon of this data folder has left running, and begins to record those of this one.
 * Call it while holding the folder's lock. A process is only ended if it is certainly the recorded one.
 */
export async function endLeftovers(dataDir: string): Promise<void> {
  folder = dataDir;
  const notes = readdirSync(dataDir).filter((name) => name.startsWith(PREFIX));
  await Promise.all(notes.map((name) => endNoted(join(dataDir, name))));
}

/**
 * Records a started program and returns a function that removes the record. If the record can't be written, for example
 * on a full disk, the program still runs. Set `isGroup` for a process that was started with `detached`: a launcher such
 * as `npx` is then ended together with the program that it has started.
 */
export function noteProcess(pid: number | undefined, { isGroup = false } = {}): () => void {
  if (folder === undefined || pid === undefined) return () => {};
  const file = join(folder, `${PREFIX}${pid}`);
  try {
    const note: Note = { ...identifyProcessExactly(pid), isGroup };
    writeFileSync(file, JSON.stringify(note), { mode: 0o600 });
  } catch (error) {
    console.warn('[norvd] Programm nicht vermerkt', error);
  }
  return () => remove(file);
}

async function endNoted(file: string): Promise<void> {
  const note = read(file);
  if (note && isCertainlyRunning(note)) {
    const program = note.isGroup ? 'Lokale App' : 'Agenten-CLI';
    console.log(`[norvd] ${program} eines früheren norvd läuft noch (PID ${note.pid}) — wird beendet`);
    for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
      if (await ended(note, signal)) break;
    }
  }
  // Keep the record of a process that can't be ended, so that the next start tries again.
  if (note && isCertainlyRunning(note)) console.warn(`[norvd] PID ${note.pid} lässt sich nicht beenden`);
  else remove(file);
}

async function ended(note: Note, signal: NodeJS.Signals): Promise<boolean> {
  const { pid, isGroup } = note;
  if (isGroup) signalGroup(pid, signal);
  else signalProcess(pid, signal);
  // A group keeps its id until its last process has ended, also when its leader ends first.
  const isRunning = () => (isGroup ? hasGroup(pid) : isCertainlyRunning(note));
  for (const end = Date.now() + ORDERLY_END_MS; Date.now() < end; await wait(LOOK_MS)) {
    if (!isRunning()) return true;
  }
  return false;
}

function signalProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // The process has just ended, or its id belongs to another user now.
  }
}

/** Reads a record. Null if it is incomplete because the disk was full. */
function read(file: string): Note | null {
  try {
    const note: Note = JSON.parse(readFileSync(file, 'utf8'));
    return Number.isInteger(note.pid) && note.pid > 1 ? note : null;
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
