/** Starts, stops and restarts the installation's service, whatever manages it. Backups and updates use this, too. */

import { join } from 'node:path';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { isLockHeld } from '#base/processes/lock.ts';
import { run } from '#base/processes/run-program.ts';
import {
  endKilledImport,
  importDir,
  importPending,
  isRestoring,
  lastImport,
} from '#services/installation/import/index.ts';
import type { Installation } from '#services/installation/record.ts';
import { stopAgentContainers } from './agent-containers.ts';
import { Api } from './api.ts';
import { loadLaunchAgent, unloadLaunchAgent } from './launchd.ts';
import { CliError, ok, warn } from './output.ts';
import { compose } from './programs.ts';
import { bringUpStack, stopStack } from './stack.ts';
import { DAEMON_LABEL } from './templates/launchd.ts';
import { unfinishedUpdate, updateLock } from './update/unfinished.ts';

export type ServiceAction = 'start' | 'stop' | 'restart';

const DONE: Record<ServiceAction, string> = {
  start: 'norvd läuft',
  stop: 'norvd angehalten',
  restart: 'norvd neu gestartet',
};

const START_MS = 30_000;

/**
 * The commands `norvd start`, `stop` and `restart`. A service manager reports success even if the daemon ends at once, so
 * this waits until it answers.
 */
export async function serviceCommand(installation: Installation, action: ServiceAction): Promise<void> {
  const { kind, dataDir } = installation;
  const before = lastImport(dataDir)?.id;
  if (action !== 'stop') assertNoImport(dataDir);
  const answers = action !== 'stop' && kind !== 'relay';
  try {
    await changeService(installation, action);
    if (answers && !(await new Api(installation).waitUntilRunning(START_MS))) {
      throw new CliError('norvd antwortet noch nicht. Woran es liegt, zeigt: norvd logs', 'D201');
    }
  } catch (error) {
    const update = action === 'stop' ? null : unfinishedUpdate(installation);
    if (!update || isLockHeld(updateLock(installation.base))) throw error;
    throw new CliError(
      `norvd antwortet nicht, und das Update auf ${update.to} wurde unterbrochen. Zurück auf ${update.from}: norvd update`,
    );
  }
  ok(DONE[action]);
  // The start has reverted or completed a restore that was interrupted, for example by a lost connection to the server.
  const last = lastImport(dataDir);
  if (!last || last.id === before) return;
  if (last.error) warn(last.error);
  else ok(`Eingespielt. Vorheriger Stand: ${last.archive}`);
}

/**
 * Returns a warning if the daemon that answers keeps its data in another folder, and otherwise null. A checkout has no
 * settings file with the folder's path, so people name the folder when they start the daemon and forget it here.
 */
export async function otherFolderWarning(installation: Installation): Promise<string | null> {
  const { kind, dataDir } = installation;
  if (kind !== 'source' || isLockHeld(join(dataDir, DAEMON_LOCK))) return null;
  if (!(await new Api(installation).isRunning())) return null;
  return `Norvd läuft mit einem anderen Datenordner als ${dataDir}. Nenne ihn auch diesem Befehl: export NORV_DATA_DIR=<ordner>`;
}

/** Throws while another command restores a package. */
export function assertNoImport(dataDir: string): void {
  endKilledImport(dataDir);
  if (!isRestoring(dataDir)) return;
  throw new CliError(
    'Gerade wird ein Paket eingespielt (norvd import oder restore). Warte, bis das fertig ist.',
  );
}

/** Throws if an import has not ended. The next start completes or reverts it; until then, the data may be incomplete. */
export function assertImportEnded(dataDir: string): void {
  if (!importPending(dataDir)) return;
  throw new CliError(
    `Im Datenordner wartet noch ein Import (${importDir(dataDir)}). Erst norvd starten — der Start bringt ihn zu Ende oder zurück.`,
  );
}

/** Rejects if the service does not reach the desired state. Stopping it also stops the agents' containers. */
export async function controlService(installation: Installation, action: ServiceAction): Promise<void> {
  await changeService(installation, action);
  ok(DONE[action]);
}

async function changeService(installation: Installation, action: ServiceAction): Promise<void> {
  switch (installation.kind) {
    case 'server':
    case 'relay':
      await controlStack(installation, action);
      break;
    case 'local-linux': {
      if (action === 'stop') await stopAgentContainers(installation);
      const { code, err } = await run('systemctl', [action, 'norvd'], { timeout: 120_000 });
      if (code !== 0) throw new CliError(`systemctl ${action} norvd: ${err.trim()}`);
      break;
    }
    case 'mac':
      if (action !== 'start') await unloadLaunchAgent(DAEMON_LABEL);
      if (action !== 'stop') await loadLaunchAgent(DAEMON_LABEL);
      break;
    case 'source':
      throw new CliError(
        'Keine Norvd-Installation gefunden. Aus dem Quellcode: npm start startet norvd, Strg-C beendet es.',
      );
  }
  // Stop the containers after the daemon: it would start the container of a working agent again.
  if (action === 'stop') await stopAgentContainers(installation);
}

async function controlStack(installation: Installation, action: ServiceAction): Promise<void> {
  if (action === 'stop') {
    await stopAgentContainers(installation);
    return stopStack(installation);
  }
  const isRelay = installation.kind === 'relay';
  // On a relay server this also removes a guard service of an older name.
  if (action === 'start' || isRelay) await bringUpStack(installation);
  if (action === 'restart') {
    await compose(installation, ['up', '-d', '--force-recreate', isRelay ? 'guard' : 'norvd']);
  }
}
