/**
 * Deletes the installation of this computer. Before anything is deleted, a package with the master key is stored in a
 * folder outside the data and read completely. Packages don't contain earlier backups, so these are moved beside the
 * package.
 */
import { chmodSync, existsSync, mkdirSync, statSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { fileStamp, type SkippedLink } from '@norv/shared/installation/package-check';
import { assertImportable, verifyArchive } from './archive.ts';
import { assertDeletableDataDir, deleteDataDir, isInside, movePath } from './folders.ts';
import { lastLine } from './frame.ts';
import {
  EXPORT_MS,
  type RunCommand,
  runInWsl,
  SERVICE_MS,
  UNINSTALL_MS,
  WSL_DATA_DIR,
  windowsToWslPath,
} from './wsl.ts';

interface ResetOptions {
  archiveDir: string;
  now?: Date;
  verify?: typeof verifyArchive;
  /** Rejects unless the person accepts that these links can't be restored. */
  confirmSkipped: (links: SkippedLink[]) => Promise<void>;
  log: (line: string) => void;
}

export interface Reset {
  archive: string;
  skippedLinks: SkippedLink[];
  keptDirs: string[];
}

export interface MacResetOptions extends ResetOptions {
  dataDir: string;
  home: string;
  /** Stops the daemon. Rejects if it is still running. Afterwards this process holds the folder's lock. */
  stopNorvd: () => Promise<void>;
  releaseLock: () => void;
  exportPackage: (target: string) => Promise<void>;
  /** The launch agent file with which the Mac starts the daemon; null if there is none. */
  launchdPlist: string | null;
  removeAgentContainers: () => Promise<void>;
}

/** Folders that packages don't contain, with their current and earlier names. */
const KEPT_FOLDERS = ['backups', 'archive', 'archiv'];

/** Deletes the installation of a Mac. If this rejects, the caller has to start the daemon again. */
export async function resetLocalMac(options: MacResetOptions): Promise<Reset> {
  const { home, log, launchdPlist, verify = verifyArchive } = options;
  const [dataDir, archiveDir] = [resolve(options.dataDir), resolve(options.archiveDir)];
  if (isInside(archiveDir, dataDir)) throw new Error('Das Archiv muss außerhalb des Datenordners liegen.');
  assertDeletableDataDir(dataDir, home);
  if (!existsSync(join(dataDir, 'norv.db')))
    throw new Error(`Unter ${dataDir} liegt keine Norvd-Datenbank — es gibt nichts zurückzusetzen.`);

  const stamp = fileStamp(options.now);
  log('norvd wird angehalten…');
  await options.stopNorvd();
  mkdirSync(archiveDir, { recursive: true, mode: 0o700 });
  chmodSync(archiveDir, 0o700);

  // The export itself creates an empty folder for backups.
  const keptNames = KEPT_FOLDERS.filter((name) => existsSync(join(dataDir, name)));
  const archive = join(archiveDir, `norv-${stamp}.tar.gz`);
  log('Archiv wird angelegt…');
  await options.exportPackage(archive);
  if (!statSync(archive, { throwIfNoEntry: false })?.size)
    throw new Error('Das Archiv wurde nicht angelegt — es wird nichts gelöscht.');
  chmodSync(archive, 0o600);
  log('Archiv wird geprüft…');
  const { skippedLinks } = await verify(archive);
  if (skippedLinks.length > 0) await options.confirmSkipped(skippedLinks);

  const keptDirs: string[] = [];
  for (const name of keptNames) {
    log(`${name}/ wird neben das Archiv gelegt…`);
    const kept = join(archiveDir, `norv-${stamp}-${name}`);
    await movePath(join(dataDir, name), kept);
    keptDirs.push(kept);
  }
  if (launchdPlist && existsSync(launchdPlist)) {
    log('Dienst wird abgemeldet…');
    await movePath(launchdPlist, join(archiveDir, `${basename(launchdPlist)}.${stamp}`));
  }
  log('Agent-Container werden entfernt…');
  await options.removeAgentContainers().catch((error) => log(`Agent-Container: ${errorText(error)}`));
  log('Datenordner wird gelöscht…');
  try {
    await deleteDataDir(dataDir, options.releaseLock);
  } catch (error) {
    throw new Error(
      `Der Datenordner ${dataDir} ließ sich nicht vollständig löschen (${errorText(error)}). Deine Daten sind sicher im Archiv: ${archive}. Den Rest bitte von Hand entfernen.`,
    );
  }
  return { archive, skippedLinks, keptDirs };
}

export interface WindowsResetOptions extends ResetOptions {
  run?: RunCommand;
  distro?: string;
  /** Aborted when the app quits. */
  signal?: AbortSignal;
  exists?: (path: string) => boolean;
}

/** Deletes the installation in the WSL distribution. If it fails before the deletion, starts the daemon again. */
export async function resetLocalWindows(options: WindowsResetOptions): Promise<Reset> {
  const { archiveDir, log, exists = existsSync, verify = verifyArchive } = options;
  const inWsl = (args: string[], timeoutMs = EXPORT_MS) => runInWsl(args, timeoutMs, options);
  mkdirSync(archiveDir, { recursive: true });
  const stamp = fileStamp(options.now);
  const archive = join(archiveDir, `norv-${stamp}.tar.gz`);
  log('norvd wird angehalten…');
  const stopped = await inWsl(['norvd', 'stop'], SERVICE_MS);
  if (stopped.code !== 0)
    throw new Error(
      `norvd in WSL ließ sich nicht anhalten — es wird nichts gelöscht. ${lastLine(stopped.err)}`.trim(),
    );

  const keptDirs: string[] = [];
  let skippedLinks: SkippedLink[];
  try {
    log('Archiv wird angelegt…');
    const exported = await inWsl(['norvd', 'export', windowsToWslPath(archive)]);
    if (exported.code !== 0 || !exists(archive))
      throw new Error(`Export in WSL fehlgeschlagen — es wird nichts gelöscht. ${lastLine(exported.err)}`);
    assertImportable(archive, exported.out);
    log('Archiv wird geprüft…');
    ({ skippedLinks } = await verify(archive));
    if (skippedLinks.length > 0) await options.confirmSkipped(skippedLinks);
    for (const name of KEPT_FOLDERS) {
      const kept = join(archiveDir, `norv-${stamp}-${name}`);
      const folder = `${WSL_DATA_DIR}/${name}`;
      // Remove an empty folder, because the export itself creates one for backups. Pass the target as an argument,
      // because its path could contain characters that the shell interprets.
      const script = `[ ! -d ${folder} ] || rmdir ${folder} 2>/dev/null || { mv ${folder} "$1" && echo moved; }`;
      const moved = await inWsl(['/bin/sh', '-c', script, 'sh', windowsToWslPath(kept)]);
      if (moved.code !== 0)
        throw new Error(`${name}/ ließ sich nicht sichern — es wird nichts gelöscht. ${lastLine(moved.err)}`);
      if (moved.out.includes('moved')) keptDirs.push(kept);
    }
  } catch (error) {
    await inWsl(['norvd', 'start'], SERVICE_MS);
    throw error;
  }
  log('Norvd in WSL wird entfernt…');
  const removed = await inWsl(['norvd', 'uninstall', '--yes'], UNINSTALL_MS);
  if (removed.code !== 0)
    throw new Error(
      `norvd uninstall fehlgeschlagen: ${lastLine(removed.err)} — das Archiv liegt in ${archive}.`,
    );
  return { archive, skippedLinks, keptDirs };
}
