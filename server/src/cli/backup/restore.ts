import { mkdirSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { DOCS_URL } from '@norv/shared/installation/publisher';
import { VERSION } from '@norv/shared/version';
import { acquireLock, isLockHeld, type LockRefusals } from '#base/processes/lock.ts';
import { endLeftovers } from '#runtime/leftovers.ts';
import { helpLink } from '#services/installation/help-codes.ts';
import {
  announceImport,
  applyPendingImport,
  assertOnOneDisk,
  assertSpaceForUnpack,
  type ImportOutcome,
  INTERRUPTED,
  importDir,
  type KnownDevice,
  lastImport,
  restoreLock,
  returningDevices,
  returningMembers,
  stageLocalPackage,
  versionAllowed,
} from '#services/installation/import/index.ts';
import { inspectPackage, LOCAL_FILE_LIMITS, type PackageInfo } from '#services/installation/package/index.ts';
import type { Installation } from '#services/installation/record.ts';
import { stopAgentContainers } from '../agent-containers.ts';
import { Api } from '../api.ts';
import { contactTime } from '../devices.ts';
import { catchInterruption, type Interruption } from '../interruption.ts';
import { CliError, gray, info, ok, printText, safeLine, table, warn } from '../output.ts';
import { assertImportEnded, assertNoImport, controlService, serviceCommand } from '../service.ts';
import { updateLock } from '../update/unfinished.ts';
import { assertKeyFits, hasMasterKey } from './master-key-check.ts';
import { isDiskFull } from './room.ts';

export interface RestoreOptions {
  /** Doesn't start the service afterwards. */
  noStart?: boolean;
}

/**
 * Replaces the data of this installation by those of a package. The service is stopped meanwhile, and stays stopped
 * after a failure. Until the new data are in place, an interruption restores everything. If the command is killed, the
 * daemon's next start completes or reverts the import.
 */
export async function restoreBackup(
  installation: Installation,
  file: string,
  options: RestoreOptions = {},
): Promise<void> {
  const path = resolve(file);
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) throw new CliError(`${path} nicht gefunden`);
  if (status.isDirectory()) {
    throw new CliError(
      `${path} ist ein Ordner. Wie der vorherige Stand zurückkommt, steht hier: ${DOCS_URL}/guides/backup`,
    );
  }
  const { dataDir } = installation;
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  assertNoImport(dataDir);
  const running = 'Gerade wird ein Paket eingespielt. Danach noch einmal versuchen.';
  const unlock = lock(restoreLock(dataDir), { held: () => running, contested: running });
  const interruption = catchInterruption();
  const { signal } = interruption;
  try {
    await restore(installation, path, options, interruption);
  } catch (error) {
    throw signal.aborted && error === signal.reason ? new CliError(INTERRUPTED) : error;
  } finally {
    interruption.release();
    unlock();
  }
}

async function restore(
  installation: Installation,
  path: string,
  { noStart = false }: RestoreOptions,
  interruption: Interruption,
): Promise<void> {
  const { dataDir, kind } = installation;
  const { signal } = interruption;
  // An update takes its lock first and then looks for a restore, so one of the two always notices the other.
  if (isLockHeld(updateLock(installation.base))) {
    throw new CliError('Gerade läuft ein Update. Danach noch einmal versuchen.');
  }
  assertOnOneDisk(dataDir);
  const content = await inspectPackage(path, { ...LOCAL_FILE_LIMITS, signal });
  if (!versionAllowed(content.version, VERSION)) {
    throw new CliError(
      `Das Backup ist von Norvd ${content.version}, hier läuft ${VERSION}. Erst Norvd aktualisieren: norvd update`,
    );
  }
  assertSpaceForUnpack(dataDir, content.neededBytes);
  assertImportEnded(dataDir);

  const api = new Api(installation);
  const ranBefore = await api.isRunning();
  const startAgain = async () => {
    if (kind === 'source' || (await api.isRunning())) return;
    // A daemon that was not running is left stopped, because crashes at every start are a usual reason for a restore.
    if (!ranBefore) return info('norvd ist angehalten: norvd start');
    await interruption
      .complete(() => serviceCommand(installation, 'start'))
      .catch((error: unknown) => warn(errorText(error)));
  };
  let outcome: ImportOutcome;
  try {
    // Stopping fails if the service isn't running. The next step checks whether a daemon is running.
    if (kind !== 'source') {
      await interruption.complete(() => controlService(installation, 'stop')).catch(() => {});
    }
    signal.throwIfAborted();
    await assertStopped(installation);
    outcome = await replaceData(installation, path, content, signal);
  } catch (error) {
    // Nothing has been replaced.
    await startAgain();
    throw error;
  }
  if (outcome === 'failed' && signal.aborted) {
    await startAgain();
    throw signal.reason;
  }
  reportOutcome(installation, outcome, content);
  assertKeyFits(installation);
  if (!noStart && kind !== 'source') {
    await interruption.complete(() => serviceCommand(installation, 'start'));
  }
}

/** Takes a lock, or throws an error without a stack trace. */
function lock(file: string, refusals: LockRefusals): () => void {
  try {
    return acquireLock(file, refusals);
  } catch (error) {
    // The program words a full disk itself.
    throw isDiskFull(error) ? error : new CliError(errorText(error));
  }
}

/**
 * Throws if a daemon is running. On a Mac, it may have been started by the desktop app, and no service manager can stop
 * it.
 */
async function assertStopped(installation: Installation): Promise<void> {
  if (!(await new Api(installation).isRunning())) return;
  throw new CliError(
    installation.kind === 'source'
      ? 'norvd läuft noch — erst anhalten (Strg+C bzw. die Norvd-App beenden).'
      : 'norvd läuft noch — erst anhalten (läuft es in der Norvd-App, dann die App beenden).',
  );
}

/** Replaces the data while holding the daemon's lock, so that no daemon can start meanwhile. */
async function replaceData(
  installation: Installation,
  path: string,
  info: PackageInfo,
  signal: AbortSignal,
): Promise<ImportOutcome> {
  const { dataDir } = installation;
  const release = lock(join(dataDir, DAEMON_LOCK), {
    held: (pid) => `Für diesen Datenordner läuft noch ein norvd (PID ${pid}) — erst ihn beenden.`,
    contested: 'Für diesen Datenordner startet gerade ein norvd — erst ihn beenden.',
  });
  const endAnnouncement = announceImport(dataDir);
  const log = (line: string) => printText(gray(safeLine(line)));
  try {
    await endLeftovers(dataDir);
    // A checkout and the desktop app leave the agents' containers running when they end. These have mounted the folders
    // that are about to be replaced, and agents would go on working in them.
    await stopAgentContainers(installation);
    signal.throwIfAborted();
    stageLocalPackage(dataDir, path, info);
    return await applyPendingImport(dataDir, log, new Date(), signal);
  } finally {
    await endAnnouncement();
    release();
  }
}

function reportOutcome(installation: Installation, outcome: ImportOutcome, { withKey }: PackageInfo): void {
  const { dataDir } = installation;
  const last = lastImport(dataDir);
  switch (outcome) {
    case 'none':
      throw new CliError(
        `Die Import-Markierung in ${importDir(dataDir)} ist nicht lesbar — es wurde nichts eingespielt, der Datenordner ist unverändert.`,
      );
    case 'interrupted':
      throw new CliError(
        'Rückfall unterbrochen: Die Markierung ließ sich nicht schreiben (Platte voll?). Platz schaffen und norvd starten — der Start setzt den Rückfall fort.',
      );
    case 'fatal':
      throw new CliError(
        `D602: Einspielen und Rückfall sind gescheitert — ${last?.error}. norvd startet nicht, bis das von Hand gelöst ist (Hilfe: ${helpLink('D602')}).`,
      );
    case 'failed':
      throw new CliError(
        `${last?.error ?? 'Einspielen gescheitert'} — der vorherige Stand wurde wiederhergestellt. norvd ist noch angehalten: norvd start`,
      );
    case 'applied':
  }
  for (const { name, target, reason } of last?.warnings ?? []) {
    warn(`Verknüpfung nicht übernommen: ${safeLine(name)} -> ${safeLine(target)} (${reason})`);
  }
  ok(`Eingespielt${withKey ? ' (mit Master-Key)' : ''}. Vorheriger Stand: ${last?.archive ?? '–'}`);
  listReturning(returningDevices(dataDir, last?.archive ?? ''));
  const members = returningMembers(dataDir, last?.archive ?? '').map(safeLine);
  if (members.length > 0) {
    warn(
      `Seit dem Backup entfernt und jetzt wieder dabei: ${members.join(', ')}. Wer nicht bleiben soll, wird noch einmal entfernt: Einstellungen › Menschen`,
    );
  }
  if (!withKey && !hasMasterKey(installation)) {
    warn(
      'Im Archiv ist kein Master-Key und hier gibt es keinen — gespeicherte Zugänge (Tresor) sind nicht lesbar.',
    );
  }
}

function listReturning(devices: readonly KnownDevice[]): void {
  if (devices.length === 0) return;
  warn(
    'Diese Geräte dürfen wieder herein. Was nicht mehr hereindarf, widerrufen: norvd devices remove <gerät>',
  );
  table(
    ['ID', 'NAME', 'LETZTER KONTAKT'],
    devices.map(({ id, name, lastSeen }) => [id, safeLine(name), contactTime(lastSeen)]),
    1,
  );
}
