import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { openDb } from '../db/open.ts';
import { Store } from '../db/store/index.ts';
import { applyPendingImport, helpLink, migrateDataDir } from '../neighbours/installation.ts';
import { acquireLock, DAEMON_LOCK } from './process-lock.ts';

/** The data folder is in a state that nobody can vouch for. */
const EXIT_BROKEN_IMPORT = 78;
/** The next start goes on. */
const EXIT_INTERRUPTED_IMPORT = 75;

/** Makes sure that this is the folder's only daemon, until the process ends. Ends it when there is another one. */
export function lockData(dataDir: string): void {
  try {
    mkdirSync(dataDir, { recursive: true, mode: 0o700 });
    const release = acquireLock(join(dataDir, DAEMON_LOCK), {
      held: (pid) => `Für diesen Datenordner läuft schon ein norvd (PID ${pid}) — erst ihn beenden.`,
      contested: `Für den Datenordner ${dataDir} startet gerade ein anderer norvd.`,
    });
    process.once('exit', release);
  } catch (error) {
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

/** The database with the newest names and schema, and without what the last process left half done. */
export function openStore(dataDir: string): { store: Store; workspaceId: string } {
  migrateDataDir(dataDir);
  const store = new Store(openDb(join(dataDir, 'norv.db')));
  const { workspace } = store.bootstrap();
  const interrupted = store.recoverAfterRestart();
  if (interrupted > 0) console.log(`[norvd] ${interrupted} unterbrochene Läufe als abgebrochen markiert`);
  return { store, workspaceId: workspace.id };
}
