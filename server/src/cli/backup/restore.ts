import { existsSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { DAEMON_LOCK } from '@norv/shared/installation/package-check';
import { VERSION } from '@norv/shared/version';
import { acquireLock } from '#base/processes/lock.ts';
import { endLeftovers } from '#runtime/leftovers.ts';
import { helpLink } from '#services/installation/help-codes.ts';
import {
  announceImport,
  applyPendingImport,
  assertSpaceForUnpack,
  type ImportOutcome,
  importDir,
  importPending,
  lastImport,
  stageLocalPackage,
  versionAllowed,
} from '#services/installation/import/index.ts';
import { inspectPackage, LOCAL_FILE_LIMITS, type PackageInfo } from '#services/installation/package/index.ts';
import type { Installation } from '#services/installation/record.ts';
import { Api } from '../api.ts';
import { CliError, gray, ok, printText, safeLine, warn } from '../output.ts';
import { assertNoImport, controlService, serviceCommand } from '../service.ts';
import { assertKeyFits, hasMasterKey } from './master-key-check.ts';

export interface RestoreOptions {
  /** Doesn't start the service afterwards. */
  noStart?: boolean;
}

/**
 * Replaces the data of this installation by those of a package. The service is stopped meanwhile, and stays stopped
 * after a failure. If the import is interrupted, the daemon's next start completes or reverts it.
 */
export async function restoreBackup(
  installation: Installation,
  file: string,
  { noStart = false }: RestoreOptions = {},
): Promise<void> {
  const { dataDir, kind } = installation;
  const path = resolve(file);
  if (!existsSync(path)) throw new CliError(`${path} nicht gefunden`);
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const info = await inspectPackage(path, LOCAL_FILE_LIMITS);
  if (!versionAllowed(info.version, VERSION)) {
    throw new CliError(
      `Das Backup ist von Norvd ${info.version}, hier läuft ${VERSION}. Erst Norvd aktualisieren: norvd update`,
    );
  }
  assertSpaceForUnpack(dataDir, info.unpackedBytes);
  assertNoImport(dataDir);
  if (importPending(dataDir)) {
    throw new CliError(
      `Im Datenordner wartet noch ein Import (${importDir(dataDir)}). Erst norvd starten — der Start bringt ihn zu Ende oder zurück.`,
    );
  }
  // Stopping fails if the service isn't running. The next step checks whether a daemon is running.
  if (kind !== 'source') await controlService(installation, 'stop').catch(() => {});
  await assertStopped(installation);
  await replaceData(installation, path, info);
  assertKeyFits(installation);
  if (!noStart && kind !== 'source') await serviceCommand(installation, 'start');
}

/**
 * Throws if a daemon is running. On a Mac, it may have been started by the desktop app, and no service manager can stop
 * it.
 */
async function assertStopped(installation: Installation): Promise<void> {
  if (!(await new Api(installation).isRunning())) return;
  throw new CliError(
    installation.kind === 'source'
      ? 'norvd läuft noch — erst anhalten (Strg+C bzw. launchctl bootout gui/$(id -u)/io.ostrel.norvd).'
      : 'norvd läuft noch — erst anhalten (läuft es in der Norvd-App, dann die App beenden).',
  );
}

/** Replaces the data while holding the daemon's lock, so that no daemon can start meanwhile. */
async function replaceData(installation: Installation, path: string, info: PackageInfo): Promise<void> {
  const { dataDir } = installation;
  const release = acquireLock(join(dataDir, DAEMON_LOCK), {
    held: (pid) => `Für diesen Datenordner läuft noch ein norvd (PID ${pid}) — erst ihn beenden.`,
    contested: 'Für diesen Datenordner startet gerade ein norvd — erst ihn beenden.',
  });
  const endAnnouncement = announceImport(dataDir);
  try {
    await endLeftovers(dataDir);
    stageLocalPackage(dataDir, path, info);
    const outcome = await applyPendingImport(dataDir, (line) => printText(gray(safeLine(line))));
    reportOutcome(installation, outcome, info);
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
  if (!withKey && !hasMasterKey(installation)) {
    warn(
      'Im Archiv ist kein Master-Key und hier gibt es keinen — gespeicherte Zugänge (Tresor) sind nicht lesbar.',
    );
  }
}
