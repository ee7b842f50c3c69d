import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { removeOrphanedLocks } from '#base/git/locks.ts';
import { acquireLock } from '#base/process-lock.ts';
import { removeTempFoldersOf } from '#base/temp-folder.ts';
import { attempt } from '#db/attempt.ts';
import { type DB, openDb } from '#db/open.ts';
import { type NotStored, notStored, untilStored, writingFiles } from '#db/outage.ts';
import { Store } from '#db/store/index.ts';
import { applyPendingImport, migrateDataDir } from '#neighbours/installation.ts';
import { helpLink } from '#services/installation/help-codes.ts';

/** The lock in the data folder. It belongs to the running daemon: whoever replaces the folder's content leaves it. */
export const DAEMON_LOCK = 'norvd.lock';

/** The data folder is in a state that nobody can vouch for. */
const EXIT_BROKEN_IMPORT = 78;
/** The next start goes on. */
const EXIT_INTERRUPTED_IMPORT = 75;

/** Makes sure that this is the folder's only daemon, until the process ends. Ends it when there is another one. */
export function lockData(dataDir: string): void {
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    const refusals = {
      held: (pid: number) => `Für diesen Datenordner läuft schon ein norvd (PID ${pid}) — erst ihn beenden.`,
      contested: `Für den Datenordner ${dataDir} startet gerade ein anderer norvd.`,
    };
    const release = acquireLock(join(dataDir, DAEMON_LOCK), refusals, (killed) => {
      attempt('Git-Sperren wegräumen', () => removeOrphanedLocks(join(dataDir, '.git')));
      attempt('Laufordner wegräumen', () => removeTempFoldersOf(killed));
    });
    process.once('exit', release);
  } catch (error) {
    const failure = notStored(error);
    if (failure) giveUp(failure);
    const message = errorText(error);
    // Only what the system refuses has a code.
    const unusable = error instanceof Error && 'code' in error;
    console.error(`[norvd] ${unusable ? `Der Datenordner ist nicht benutzbar: ${message}` : message}`);
    process.exit(1);
  }
}

/** Puts an imported data package in place, if one waits. Ends the process when that left the folder half done. */
export async function importData(dataDir: string): Promise<void> {
  const result = await applyPendingImport(dataDir, (line) => console.log(`[norvd] ${line}`));
  if (result === 'fatal') {
    console.error(
      `[norvd] D602 — Datenimport: der Rückfall auf den vorherigen Stand ist gescheitert. norvd startet nicht. Hilfe: ${helpLink('D602')}`,
    );
    process.exit(EXIT_BROKEN_IMPORT);
  }
  if (result === 'interrupted') {
    console.error(
      '[norvd] Datenimport: Rückfall unterbrochen (Markierung nicht schreibbar, Platte voll?). norvd beendet sich; der nächste Start setzt fort.',
    );
    process.exit(EXIT_INTERRUPTED_IMPORT);
  }
}

/**
 * The database with the newest names and schema, and without what the last process left half done. Waits while another
 * program holds it, and ends the process when it can't be written for any other reason.
 */
export async function openStore(dataDir: string): Promise<{ store: Store; workspaceId: string }> {
  const onceFree = <T>(write: () => T) =>
    untilStored(write, (failure) => failure.fault.kind === 'locked' || giveUp(failure));
  migrateDataDir(dataDir);
  const store = new Store(await onceFree(() => writingFiles(() => openWritable(join(dataDir, 'norv.db')))));
  const { workspace } = await onceFree(() => store.bootstrap());
  const interrupted = await onceFree(() => store.recoverAfterRestart());
  if (interrupted > 0) console.log(`[norvd] ${interrupted} unterbrochene Läufe als abgebrochen markiert`);
  return { store, workspaceId: workspace.id };
}

/** SQLite would give its side files the mode of a read-only database, and they would outlast the remedy. */
function openWritable(path: string): DB {
  if (existsSync(path)) accessSync(path, constants.W_OK);
  return openDb(path);
}

/** Ends a start that can't store anything. */
export function giveUp({ fault, cause }: NotStored): never {
  console.error(
    `[norvd] Der Datenordner ist nicht benutzbar: ${fault.reason}. ${fault.advice}, dann starte norvd neu. (${errorText(cause)})`,
  );
  process.exit(1);
}
