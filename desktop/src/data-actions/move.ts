/**
 * Moves the data of this computer to a server: ask the server, stop the local daemon, write, check and upload a
 * package, wait until the server has applied it, and move the local installation aside. Until the server has
 * confirmed the import, every failure starts the local installation again.
 */
import { createHash, randomBytes } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, rmSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { LastImport } from '@norv/shared/api/system';
import { errorText } from '@norv/shared/errors';
import type { DataResult } from '@norv/shared/installation/desktop-bridge';
import { describeSkippedLinks, fileStamp, type SkippedLink } from '@norv/shared/installation/package-check';
import { adoptImport } from '../connection/after-import.ts';
import {
  checkLocalPackage,
  fetchSummary,
  importStatus,
  importTarget,
  importTimeoutMs,
  preflight,
  type SummarySource,
  sha256File,
  uploadPackage,
  waitForImport,
} from '../connection/move-client.ts';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import type { Shell } from '../shell.ts';
import { assertImportable } from './archive.ts';
import { movePath, stashDataDir } from './folders.ts';
import { lastLine, type reportTo } from './frame.ts';
import { type LocalData, STILL_RUNNING } from './local-data.ts';
import {
  EXPORT_MS,
  runInWsl,
  SERVICE_MS,
  UNINSTALL_MS,
  WSL_DATA_DIR,
  type WslOptions,
  windowsToWslPath,
} from './wsl.ts';

const VERSION_MS = 4000;
const SUMMARY_MS = 5000;
const STATE_MS = 8000;

/** The operations on the local installation that a move needs. */
export interface MovedInstallation {
  /** Rejects if the app can't move this installation. Called before anything is changed. */
  check(): Promise<void>;
  /** Rejects if it is still running afterwards. */
  stop(): Promise<void>;
  writePackage(file: string, signal: AbortSignal): Promise<void>;
  /** Starts it again after a failure. Never rejects. */
  restart(): Promise<void>;
  /**
   * Moves the installation aside. Never rejects, because the server already has the data: `hint` tells the person
   * what is left to do on this computer.
   */
  putAside(): Promise<{ archive: string | null; hint: string | null }>;
}

export interface MoveParts {
  shell: Shell;
  store: Profile;
  installation: MovedInstallation;
  report: ReturnType<typeof reportTo>;
  /** Aborted when the app quits. */
  signal: AbortSignal;
}

/** Runs the move. Resolves when the connection has its new login and the local installation is moved aside. */
export async function moveDataToServer(
  parts: MoveParts,
  server: ProfileRecord,
  { code, confirmReplace }: { code: string | null; confirmReplace: boolean },
): Promise<DataResult> {
  const { shell, store, installation, report, signal } = parts;
  const target = targetOf(store, server, store.token(server));
  if (!target) throw new Error('Für diesen Server geht der Umzug nur über das Terminal.');
  const version = await localNorvdVersion(shell);
  const { blockers } = preflight(await fetchSummary(target), version, { code, confirmReplace });
  if (blockers.length > 0) throw new Error(blockers.join(' '));
  await installation.check();

  let localHint: string | null = null;
  let result: LastImport;
  try {
    report.progress('Lokale Installation wird angehalten…');
    await installation.stop();
    const onSkipped = (links: SkippedLink[]) => {
      localHint = describeSkippedLinks(links);
      if (localHint) report.notice(localHint);
    };
    const upload = await sendPackage(parts, { target, code, onSkipped });
    // Store the token before waiting, so that the next opening of the connection can complete the import if the app
    // ends now.
    store.setPendingToken(server.id, upload.token, upload.importId);
    report.progress('Server spielt die Daten ein…');
    result = await confirmImport(parts, server, upload);
    // If the app is quitting, the next opening of the connection completes the import.
    signal.throwIfAborted();
  } catch (error) {
    await installation.restart();
    throw new Error(localHint ? `${errorText(error)} (${localHint})` : errorText(error));
  }

  // The server now has the data, so the local installation must not be started again.
  await adoptImport(store, server).catch((error) => console.warn('[norv-app] Umzug', errorText(error)));
  report.progress('Lokale Installation wird beiseitegelegt…');
  const { archive, hint } = await installation.putAside();
  const links = describeSkippedLinks(result.warnings ?? []) ?? localHint;
  return { archive, hint: [hint, links].filter(Boolean).join(' ') || null };
}

/** The version of the data on this computer. */
export async function localNorvdVersion({ settings, platform }: Shell): Promise<string> {
  try {
    const signal = AbortSignal.timeout(VERSION_MS);
    const response = await fetch(`${settings.localUrl}/api/version`, { signal });
    const { version } = await response.json();
    if (response.ok && typeof version === 'string') return version;
  } catch {
    // If the daemon isn't running, its version is that of the app, which contains it.
  }
  return platform.app.version;
}

export function targetOf(store: Profile, server: ProfileRecord, token: string | null) {
  const { address, route } = server;
  return importTarget({ address, route, token, sk: store.sk(server) });
}

type Target = NonNullable<ReturnType<typeof targetOf>>;

/**
 * The folder for the package. It contains nothing else, so that removing it also removes temporary files of the
 * archiver. Its path is always the same for an installation, so that the next start finds it if the app was killed.
 */
export function packageFolder(dataDir: string): string {
  const installation = createHash('sha256').update(dataDir).digest('hex').slice(0, 12);
  return join(tmpdir(), `norv-migration-${installation}`);
}

export function removePackage({ settings }: Pick<Shell, 'settings'>): void {
  rmSync(packageFolder(settings.dataDir), { recursive: true, force: true, maxRetries: 3 });
}

/** Writes, checks and uploads the package. Always deletes it afterwards, because it contains the master key. */
async function sendPackage(
  { shell, installation, report, signal }: MoveParts,
  options: { target: Target; code: string | null; onSkipped: (links: SkippedLink[]) => void },
): Promise<{ token: string; importId: string; unpackedBytes: number }> {
  const { target, code, onSkipped } = options;
  const remove = () => removePackage(shell);
  signal.addEventListener('abort', remove);
  try {
    remove();
    const folder = packageFolder(shell.settings.dataDir);
    mkdirSync(folder, { mode: 0o700 });
    const file = join(folder, `norv-migration-${randomBytes(6).toString('hex')}.tar.gz`);
    report.progress('Paket wird erstellt…');
    await installation.writePackage(file, signal);
    chmodSync(file, 0o600);
    report.progress('Paket wird geprüft…');
    const { unpackedBytes, skippedLinks } = await checkLocalPackage(file);
    onSkipped(skippedLinks);
    const sha256 = await sha256File(file);
    report.progress('Wird hochgeladen…');
    let shown = -1;
    const onProgress = (sent: number, total: number) => {
      const percent = Math.floor((sent / total) * 100);
      if (percent === shown) return;
      shown = percent;
      report.progress(`Wird hochgeladen… ${percent} %`);
    };
    return { ...(await uploadPackage({ target, file, sha256, code, onProgress })), unpackedBytes };
  } finally {
    signal.removeEventListener('abort', remove);
    remove();
  }
}

/** Waits for the result. Rejects if the server refused the data, or doesn't report a result in time. */
async function confirmImport(
  { store }: MoveParts,
  server: ProfileRecord,
  upload: { token: string; importId: string; unpackedBytes: number },
): Promise<LastImport> {
  const { token, importId, unpackedBytes } = upload;
  // The new login is valid after a successful import, and the old one after a failure. So try both.
  const summaries = [token, store.token(server)].flatMap((login): SummarySource[] => {
    const target = targetOf(store, server, login);
    return target ? [() => fetchSummary(target, SUMMARY_MS)] : [];
  });
  try {
    return await waitForImport({
      summaries,
      importId,
      timeoutMs: importTimeoutMs(unpackedBytes),
      ...(server.route === 'direct' && { extraCheck: () => isLetIn(server.address, token) }),
    });
  } catch (error) {
    const { state } = await importStatus(summaries, importId);
    if (state === 'failed') store.clearPendingToken(server.id);
    const later =
      state === 'unknown'
        ? ' Die App prüft beim nächsten Öffnen der Verbindung, ob der Import doch noch durchgelaufen ist.'
        : '';
    throw new Error(`${errorText(error)} Die lokale Installation bleibt unverändert.${later}`);
  }
}

async function isLetIn(address: string, token: string): Promise<boolean> {
  const response = await fetch(`${new URL(address).origin}/api/state`, {
    headers: { authorization: `Bearer ${token}` },
    signal: AbortSignal.timeout(STATE_MS),
  });
  await response.body?.cancel();
  return response.ok;
}

/**
 * The operations for a Mac. `serviceFile` returns the launch agent file with which the Mac starts the daemon, or null
 * if there is none.
 */
export function macInstallation(
  shell: Shell,
  data: LocalData,
  serviceFile: () => string | null,
): MovedInstallation {
  return {
    check: () => data.assertShown(),
    stop: () => data.stop(),
    writePackage: (file, signal) => data.exportLocalPackage(file, signal),
    restart: () => data.restart(),
    async putAside() {
      const aside = await putDataAside(data.dataDir, shell.settings.stashDir, serviceFile());
      if (aside.archive) shell.revealablePaths.add(aside.archive);
      data.release();
      return aside;
    },
  };
}

/**
 * Moves the data aside, and removes the file that starts the daemon. Data that can't be moved stay where they are.
 * Never rejects.
 */
export async function putDataAside(
  dataDir: string,
  stashDir: string,
  serviceFile: string | null,
): Promise<{ archive: string | null; hint: string | null }> {
  const now = new Date();
  let archive: string | null = null;
  let hint: string | null = null;
  try {
    archive = await stashDataDir(dataDir, stashDir, now);
  } catch (error) {
    hint = `Die alten Daten liegen weiter unter ${dataDir} (${errorText(error)}).`;
  }
  if (serviceFile) await retire(serviceFile, archive, fileStamp(now));
  return { archive, hint };
}

/**
 * Moves the launch agent's file away. Otherwise the Mac would start the old daemon at the next login, and every
 * routine would run twice.
 */
async function retire(plist: string, folder: string | null, stamp: string): Promise<void> {
  const beside = `${plist}.${stamp}`;
  await movePath(plist, folder ? join(folder, basename(plist)) : beside)
    .catch(() => rename(plist, beside))
    .catch((error) => console.warn('[norv-app] Umzug', errorText(error)));
}

/** The operations for a PC, whose data stay in the WSL distribution. */
export function windowsInstallation(
  isRunning: () => Promise<boolean>,
  wsl: WslOptions = {},
): MovedInstallation {
  return {
    check: async () => {},
    async stop() {
      const { code, err } = await runInWsl(['norvd', 'stop'], SERVICE_MS, wsl);
      if (code !== 0) throw new Error(`norvd in WSL ließ sich nicht anhalten: ${lastLine(err)}`);
      if (await isRunning()) throw new Error(`${STILL_RUNNING}.`);
    },
    async writePackage(file, signal) {
      const command = ['norvd', 'export', windowsToWslPath(file)];
      const { code, out, err } = await runInWsl(command, EXPORT_MS, { ...wsl, signal });
      if (code !== 0 || !existsSync(file)) throw new Error(`Export in WSL fehlgeschlagen: ${lastLine(err)}`);
      assertImportable(file, out);
    },
    async restart() {
      await runInWsl(['norvd', 'start'], SERVICE_MS, wsl);
    },
    async putAside() {
      const { code, err } = await runInWsl(['norvd', 'uninstall', '--keep-data', '--yes'], UNINSTALL_MS, wsl);
      const hint =
        code === 0
          ? `Die alten Daten liegen weiter in der WSL-Distribution „norv“ unter ${WSL_DATA_DIR}.`
          : `Der Umzug ist fertig, aber norvd in der WSL-Distribution „norv“ ließ sich nicht entfernen (${lastLine(err) || `Exit ${code}`}) — dort läuft bzw. liegt noch die alte lokale Installation. Von Hand: wsl -d norv -u root -e /usr/local/bin/norvd uninstall --keep-data --yes`;
      return { archive: null, hint };
    },
  };
}
