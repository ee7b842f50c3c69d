import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { removeTempFoldersOf } from '#base/files/temp-folder.ts';
import { removeOrphanedLocks } from '#base/git/locks.ts';
import { acquireLock } from '#base/processes/lock.ts';
import { attempt } from '#db/attempt.ts';
import { openDb } from '#db/open.ts';
import { guardFileWrite, retryUntilStored, type StorageError, toStorageError } from '#db/outage.ts';
import { Store } from '#db/store/index.ts';
import { agentContainerIds, stopContainers } from '#services/computers/agent-containers.ts';
import { instanceId } from '#services/computers/instance.ts';
import { helpLink } from '#services/installation/help-codes.ts';
import {
  applyPendingImport,
  type ImportOutcome,
  isImportRunning,
} from '#services/installation/import/index.ts';
import { relocateStoredPaths } from '#services/installation/import/stored-paths.ts';
import { migrateDataDir } from '#services/installation/legacy-data/index.ts';
import type { Settings } from './env.ts';

/** The exit code after an import whose rollback failed. The data folder may be inconsistent. */
const EXIT_BROKEN_IMPORT = 78;
/** The exit code after an interrupted import. The next start continues it. */
const EXIT_INTERRUPTED_IMPORT = 75;

/** Takes the lock of the data folder until the process ends. Ends the process if another daemon has it. */
export function lockData(dataDir: string): void {
  if (isImportRunning(dataDir)) {
    console.error(
      '[norvd] Im Datenordner wird gerade ein Paket eingespielt (norvd import oder restore). norvd beendet sich; danach starten.',
    );
    process.exit(EXIT_INTERRUPTED_IMPORT);
  }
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
    const failure = toStorageError(error);
    if (failure) exitUnusable(failure);
    const message = errorText(error);
    // Only errors of the operating system have a code.
    const unusable = error instanceof Error && 'code' in error;
    console.error(`[norvd] ${unusable ? `Der Datenordner ist nicht benutzbar: ${message}` : message}`);
    process.exit(1);
  }
}

/**
 * Applies an imported data package if one is waiting. Ends the process if the import failed in a state from which it
 * can't continue.
 */
export async function importData({
  dataDir,
  computers,
}: Pick<Settings, 'dataDir' | 'computers'>): Promise<void> {
  const result = await applyImport(dataDir);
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
  if (result === 'applied' && computers) {
    // Agents' containers that are still running have mounted the previous folders, which are in the archive now.
    const { dockerBin } = computers;
    await stopContainers(dockerBin, await agentContainerIds(dockerBin, instanceId(dataDir)));
  }
}

async function applyImport(dataDir: string): Promise<ImportOutcome> {
  try {
    return await applyPendingImport(dataDir, (line) => console.log(`[norvd] ${line}`));
  } catch (error) {
    const failure = toStorageError(error);
    if (failure) exitUnusable(failure);
    throw error;
  }
}

/**
 * Opens the database, migrates it, and marks work that the last process did not finish as interrupted. Waits while
 * another program has locked the database, and ends the process if it can't be written for any other reason.
 */
export async function openStore(dataDir: string): Promise<{ store: Store; workspaceId: string }> {
  const retryWhileLocked = <T>(write: () => T) =>
    retryUntilStored(write, (failure) => failure.fault.kind === 'locked' || exitUnusable(failure));
  const database = join(dataDir, 'norv.db');
  await retryWhileLocked(() =>
    guardFileWrite(() => {
      assertWritable(database);
      migrateDataDir(dataDir);
    }),
  );
  const store = new Store(await retryWhileLocked(() => guardFileWrite(() => openDb(database))));
  await retryWhileLocked(() => relocateStoredPaths(store, dataDir));
  const { workspace } = await retryWhileLocked(() => store.bootstrap());
  const interrupted = await retryWhileLocked(() => store.recoverAfterRestart());
  if (interrupted > 0) console.log(`[norvd] ${interrupted} unterbrochene Läufe als abgebrochen markiert`);
  return { store, workspaceId: workspace.id };
}

/**
 * Throws if the database is not writable. Call it before anything opens the database, even for reading: SQLite would
 * create its side files read-only, too, and they would stay so after the database was made writable.
 */
function assertWritable(path: string): void {
  if (existsSync(path)) accessSync(path, constants.W_OK);
}

/** Ends the process because nothing can be stored. */
export function exitUnusable({ fault, cause }: StorageError): never {
  console.error(
    `[norvd] Der Datenordner ist nicht benutzbar: ${fault.reason}. ${fault.advice}, dann starte norvd neu. (${errorText(cause)})`,
  );
  process.exit(1);
}
