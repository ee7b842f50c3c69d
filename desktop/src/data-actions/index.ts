/**
 * Resets the installation of this computer, or moves its data to a server. Only one such action runs at a time. Each
 * begins with a native dialog, and deletes or moves nothing until a copy has been read completely or a server has
 * applied it.
 *
 * Keep in mind:
 * - On a Mac, `LocalData` holds the lock of the data folder from the stop until `release` or `restart`, because
 *   whatever a daemon wrote after the export would be lost.
 * - Nothing is deleted before its archive was read to the end, and nothing is put aside before the server has confirmed
 *   the import.
 * - The next start of the app removes what is left of an action during which the app was killed.
 * - On Windows the same steps run in the WSL distribution through `norvd`.
 * - `test/desktop/data-actions.test.ts` tests the actions in the whole app, and `windows-data.test.ts` runs the real
 *   tool in place of WSL.
 */

import { homedir } from 'node:os';
import { join } from 'node:path';
import { transportAllowed } from '@norv/nostr/transport';
import { buildPath } from '@norv/shared/api/path';
import { errorText } from '@norv/shared/errors';
import type {
  DataInfo,
  DataResult,
  MigrationCancelled,
  MigrationCheck,
  PairedServer,
} from '@norv/shared/installation/desktop-bridge';
import { describeSkippedLinks } from '@norv/shared/installation/package-check';
import { fields } from '@norv/shared/json';
import type { LocalNorvd } from '../children/local-norvd.ts';
import { cliCommands, fetchSummary, preflight } from '../connection/move-client.ts';
import { pairWithServer } from '../connection/pairing.ts';
import type { Profile, ProfileRecord } from '../connection/profiles.ts';
import { type Opener, WINDOWS_INSTALL } from '../opener.ts';
import type { Page } from '../platform/index.ts';
import { profileKind } from '../services.ts';
import type { Shell } from '../shell.ts';
import { confirmSkippedLinks } from './archive.ts';
import { removeDeleted } from './folders.ts';
import { confirmNatively, handleShowInFolder, reportTo, thisDevice } from './frame.ts';
import { LocalData } from './local-data.ts';
import {
  localNorvdVersion,
  macInstallation,
  moveDataToServer,
  removePackage,
  targetOf,
  windowsInstallation,
} from './move.ts';
import { type Reset, resetLocalMac, resetLocalWindows } from './reset.ts';
import { DISTRO, WSL_DATA_DIR } from './wsl.ts';

/**
 * What the actions need from the rest of the app. `profiles` is a function, and each action calls
 * it again instead of keeping the store from an earlier call.
 */
export interface DataActionParts {
  opener: Opener;
  profiles: () => Profile;
  daemon: LocalNorvd;
}

/**
 * Limit for the request that revokes this device. A server that doesn't answer in time counts as
 * not having confirmed, so the person gets a warning instead of waiting longer.
 */
const REVOKE_MS = 6000;

/**
 * Answers the pages' requests for data actions. A reset, a fresh start and a move hold
 * `#isRunning` from before their dialog until they end. Pairing and checking only refuse to begin
 * meanwhile, and cancelling reports `blocked` instead of throwing.
 */
export class DataActions {
  readonly #shell: Shell;
  readonly #parts: DataActionParts;
  readonly #data: LocalData;
  /**
   * Aborted once, when the app quits, and then stays aborted. Its signal ends a running export, a
   * move or a reset in WSL.
   */
  readonly #quit = new AbortController();
  /**
   * Set only by `#runExclusive`. It lives in memory, so after a crash the next start begins idle.
   */
  #isRunning = false;

  constructor(shell: Shell, parts: DataActionParts) {
    this.#shell = shell;
    this.#parts = parts;
    this.#data = new LocalData(shell, parts.daemon);
    // Abort first: its listeners run at once, among them the one in `sendPackage` that deletes the
    // package with the master key. Then give up the lock, so that a daemon can use the data folder
    // again.
    shell.platform.app.onQuit(() => {
      this.#quit.abort();
      this.#data.release();
    });
    // Not awaited, because the constructor can't wait, and `#clearUp` catches its own errors. Its
    // first step, `removePackage`, is synchronous and so ends before the handlers below exist.
    // Otherwise it could delete the package of a new move, which uses the same folder.
    void this.#clearUp();
    const { channels } = shell;
    handleShowInFolder(shell);
    channels.handle('norv:data-info', () => this.#info());
    // Options come from a page and have no reliable type. Only the exact value `true` forgets the
    // servers; 'true' or 1 doesn't.
    channels.handle('norv:local-reset', ({ page }, options) =>
      this.#runExclusive(() => this.#reset(page, fields(options).forgetServers === true)),
    );
    channels.handle('norv:migration-pair', ({ page }, input, address) =>
      this.#pair(page, String(input), String(address)),
    );
    channels.handle('norv:migration-check', (_sender, id) => this.#check(id));
    channels.handle('norv:migration-run', ({ page }, id, option, options) =>
      this.#run(page, id, option, fields(options)),
    );
    channels.handle('norv:migration-cancel', (_sender, id) => this.#cancel(id));
  }

  /**
   * Removes the remains of a data action during which the app was killed, most importantly a package with the master
   * key.
   */
  async #clearUp(): Promise<void> {
    try {
      removePackage(this.#shell);
      await removeDeleted(this.#data.dataDir);
    } catch (error) {
      // Only warn, because remains that can't be removed must not keep the app from starting.
      console.warn('[norv-app] Reste einer Daten-Aktion', errorText(error));
    }
  }

  /**
   * Describes the active connection for the page, or returns null if there is none. For a server,
   * `dataDir` is null, because its data aren't in a folder of this computer.
   */
  #info(): DataInfo | null {
    const { settings, platform } = this.#shell;
    const store = this.#parts.profiles();
    const active = store.active();
    if (!active) return null;
    const isLocal = active.kind === 'local';
    // On Windows the data are inside the WSL distribution, so show its name and the path there
    // instead of a path of this computer.
    const dataDir =
      platform.name === 'win32' ? `WSL-Distribution „${DISTRO}“ (${WSL_DATA_DIR})` : this.#data.dataDir;
    return {
      kind: profileKind(active),
      name: active.name,
      platform: platform.name,
      address: isLocal ? settings.localUrl : active.address,
      dataDir: isLocal ? dataDir : null,
      serverVersion: active.serverVersion ?? null,
      archiveDir: this.#archiveDir(),
      serverProfiles: store.list().filter(({ kind }) => kind === 'server').length,
    };
  }

  #archiveDir(): string {
    return join(this.#shell.platform.app.documentsDir, 'Norv-Archiv');
  }

  #assertIdle(): void {
    if (this.#isRunning) throw new Error('Es läuft schon eine Daten-Aktion.');
  }

  /** Runs one data action, and refuses all others until it has ended. */
  async #runExclusive<T>(action: () => Promise<T>): Promise<T> {
    // No `await` may come between this check and setting the flag. Otherwise two requests could
    // both find the app idle.
    this.#assertIdle();
    this.#isRunning = true;
    try {
      // The `await` matters: with a plain `return`, `finally` would clear the flag as soon as the
      // action had started, and a second one could run beside it.
      return await action();
    } finally {
      this.#isRunning = false;
    }
  }

  /**
   * Runs inside `#runExclusive`, so a second reset is refused even while the dialog is still open.
   * The connections are forgotten last: if archiving or deleting fails, the profile of the local
   * installation is still there.
   */
  async #reset(page: Page, forgetServers: boolean): Promise<DataResult> {
    const servers = forgetServers ? '\n\nAuch alle gespeicherten Serververbindungen werden vergessen.' : '';
    await this.#assertDataShown();
    await confirmNatively(
      this.#shell,
      `Norvd auf ${thisDevice(this.#shell)} zurücksetzen?`,
      `Agenten, Chats, Projekte und Tresor werden gelöscht. Vorher entsteht ein Archiv mit Master-Key in ${this.#archiveDir()}; frühere Backups und Stände (backups/, archiv/) werden daneben abgelegt.${servers}`,
      'Zurücksetzen',
    );
    const result = await this.#archiveAndDeleteLocal(page);
    await this.#forgetLocalProfiles(forgetServers);
    return result;
  }

  /** Throws before asking the person if the action would fail anyway. */
  async #assertDataShown(): Promise<void> {
    // The check looks for the daemon's lock in the data folder of a Mac. On Windows the data are
    // in WSL, so it would say nothing about them.
    if (this.#shell.platform.name !== 'win32') await this.#data.assertShown();
  }

  /**
   * The common part of a reset and of a fresh start on a server. The caller must have asked the
   * person before, because this deletes the local installation.
   */
  async #archiveAndDeleteLocal(page: Page): Promise<DataResult> {
    const { revealablePaths, platform } = this.#shell;
    const isWindows = platform.name === 'win32';
    const reset = isWindows ? await this.#resetWindows(page) : await this.#resetMac(page);
    // The handler for `norv:show-in-folder` refuses paths that aren't in this set, so without this
    // step the page couldn't show the archive.
    for (const path of [reset.archive, ...reset.keptDirs]) revealablePaths.add(path);
    const install = isWindows && `Für eine neue lokale Installation in PowerShell: ${WINDOWS_INSTALL}`;
    // `install` is `false` on a Mac, and the filter drops it. With no skipped links to describe
    // either, the joined text is empty and the hint becomes null.
    const hint = [install, describeSkippedLinks(reset.skippedLinks)].filter(Boolean).join(' ');
    return { archive: reset.archive, keptDirs: reset.keptDirs, hint: hint || null };
  }

  #resetWindows(page: Page): Promise<Reset> {
    return resetLocalWindows({
      archiveDir: this.#archiveDir(),
      confirmSkipped: (links) => confirmSkippedLinks(this.#shell, links),
      log: reportTo(page).progress,
      signal: this.#quit.signal,
    });
  }

  /**
   * Stopping takes the lock, so any failure after it must give the lock back and start the daemon
   * again.
   */
  async #resetMac(page: Page): Promise<Reset> {
    const data = this.#data;
    try {
      return await resetLocalMac({
        dataDir: data.dataDir,
        archiveDir: this.#archiveDir(),
        home: homedir(),
        // Ends the sentence in `STILL_RUNNING`, which has no full stop of its own: “Bitte erst
        // anhalten, dann erneut versuchen.”
        stopNorvd: () => data.stop(', dann erneut versuchen.'),
        releaseLock: () => data.release(),
        exportPackage: (target) => data.exportLocalPackage(target, this.#quit.signal),
        launchdPlist: this.#parts.daemon.serviceFile(),
        removeAgentContainers: () => data.removeContainers(),
        confirmSkipped: (links) => confirmSkippedLinks(this.#shell, links),
        log: reportTo(page).progress,
      });
    } catch (error) {
      // `restart` ignores a failed start, so the person sees the error that stopped the reset.
      // While the app is quitting it only releases the lock.
      await data.restart();
      throw error;
    }
  }

  /**
   * Removes the local profiles, and those of servers only if `alsoServers` is true. After a move
   * or a fresh start it must be false, or the new server's connection would be lost too.
   */
  async #forgetLocalProfiles(alsoServers: boolean): Promise<void> {
    const profiles = this.#parts.profiles().list();
    for (const profile of profiles.filter(({ kind }) => alsoServers || kind === 'local'))
      await this.#parts.opener.removeProfile(profile);
  }

  async #pair(page: Page, input: string, address: string): Promise<PairedServer> {
    this.#assertIdle();
    const store = this.#parts.profiles();
    const profile = await pairWithServer(this.#shell.platform.name, store, {
      input,
      address,
      onStatus: reportTo(page).progress,
      // The window stays with its current connection, since the person hasn't yet chosen what
      // happens to the local data. `#cancel` also relies on this, because it keeps a server that
      // is active.
      shouldActivate: () => false,
    });
    this.#parts.opener.buildMenu();
    return {
      id: profile.id,
      name: profile.name,
      route: profile.route === 'nostr' ? 'relay' : 'direct',
      address: profile.address,
      serverVersion: profile.serverVersion ?? null,
    };
  }

  /**
   * A trial run that changes nothing. The result is `upload` with the server's objections, or
   * `cli` with a reason and the commands for the terminal.
   */
  async #check(id: unknown): Promise<MigrationCheck> {
    this.#assertIdle();
    const store = this.#parts.profiles();
    const server = this.#migrationTarget(id);
    const cli = cliCommands(new URL(server.address).hostname);
    const target = targetOf(store, server, store.token(server));
    const inTerminal = (reason: string): MigrationCheck => ({ mode: 'cli', reason, cli });
    if (!target)
      return inTerminal(
        'Dieser Server ist unsichtbar (kein Web-Zugang) — der Umzug läuft über das Terminal.',
      );
    // Ask this before contacting the server, with the address to which the package would later go.
    if (!transportAllowed(`${target.base}/api/data/import`))
      return inTerminal(
        'Der Server ist nur unverschlüsselt (http) erreichbar — das Paket mit Master-Key geht nur über HTTPS oder Tailscale.',
      );
    try {
      const summary = await fetchSummary(target);
      const localVersion = await localNorvdVersion(this.#shell);
      // Pretend that code and confirmation are given, because the page asks for them later. Only the server's other
      // objections matter here.
      const checked = preflight(summary, localVersion, { code: 'x', confirmReplace: true });
      return {
        mode: 'upload',
        cli,
        serverVersion: summary.version ?? '',
        localVersion,
        empty: summary.empty === true,
        counts: summary.counts ?? {},
        masterKeyFromEnv: summary.masterKeyFromEnv === true,
        ...checked,
      };
    } catch (error) {
      // A server or summary that can't be read isn't an error for the page: the terminal remains
      // as a way, with the message as the reason.
      return inTerminal(errorText(error));
    }
  }

  async #run(
    page: Page,
    id: unknown,
    option: unknown,
    { code, confirmReplace }: Record<string, unknown>,
  ): Promise<DataResult> {
    const server = this.#migrationTarget(id);
    // `keep` returns without `#runExclusive`, so check here too that nothing is running.
    this.#assertIdle();
    if (option === 'keep') return { archive: null, hint: null };
    if (option === 'fresh') return this.#runExclusive(() => this.#startFresh(page, server));
    if (option !== 'move') throw new Error('Unbekannte Option');
    // Anything but a string counts as no code, and anything but `true` as no consent to replace
    // the server's data. `preflight` then decides whether that is enough.
    const consent = { code: typeof code === 'string' ? code : null, confirmReplace: confirmReplace === true };
    return this.#runExclusive(() => this.#move(page, server, consent));
  }

  /**
   * Nothing is sent to the server, whose name only appears in the question. Only the local
   * installation is archived and deleted.
   */
  async #startFresh(page: Page, server: ProfileRecord): Promise<DataResult> {
    await this.#assertDataShown();
    await confirmNatively(
      this.#shell,
      `Norvd auf ${thisDevice(this.#shell)} archivieren und löschen?`,
      `Der Server ${server.name} startet leer. Vorher entsteht ein Archiv mit Master-Key in ${this.#archiveDir()} (frühere Backups und Stände daneben), dann wird die lokale Installation gelöscht.`,
      'Archivieren und löschen',
    );
    const result = await this.#archiveAndDeleteLocal(page);
    await this.#forgetLocalProfiles(false);
    return result;
  }

  async #move(
    page: Page,
    server: ProfileRecord,
    consent: { code: string | null; confirmReplace: boolean },
  ): Promise<DataResult> {
    const { settings, platform } = this.#shell;
    const isWindows = platform.name === 'win32';
    const kept = isWindows
      ? `in der WSL-Distribution „${DISTRO}“ behalten`
      : `nach ${settings.stashDir} gelegt`;
    // `moveDataToServer` checks this again through `installation.check`, but only after the
    // dialog. Here it spares the person a question that leads nowhere.
    await this.#assertDataShown();
    await confirmNatively(
      this.#shell,
      `Daten nach ${new URL(server.address).host} umziehen?`,
      `Chats, Agenten, Projekte und Tresor (mit Master-Key) werden hochgeladen nach:\n${server.address}\n\nDie lokale Installation wird angehalten und danach ${kept}.`,
      'Umziehen',
    );
    const { daemon, profiles } = this.#parts;
    const installation = isWindows
      ? windowsInstallation(() => this.#data.isRunning())
      : macInstallation(this.#shell, this.#data, () => daemon.serviceFile());
    const parts = { shell: this.#shell, store: profiles(), installation, report: reportTo(page) };
    // Needs no `catch` like `#resetMac`, because `moveDataToServer` itself restarts the
    // installation if it fails after the stop. A rejection also skips the next line, so the local
    // profile stays.
    const result = await moveDataToServer({ ...parts, signal: this.#quit.signal }, server, consent);
    await this.#forgetLocalProfiles(false);
    return result;
  }

  /**
   * Takes back a pairing that was made for a move. The connection is removed even if the server
   * can't be told, and `warning` then says where to remove this device by hand.
   */
  async #cancel(id: unknown): Promise<MigrationCancelled> {
    if (this.#isRunning)
      return {
        status: 'blocked',
        reason: 'Es läuft gerade ein Umzug oder Zurücksetzen — die Server-Verbindung bleibt bestehen.',
      };
    const { opener, profiles } = this.#parts;
    const store = profiles();
    const server = findServer(store, id);
    // Compares the objects themselves, so `list()` and `active()` must return the same record for
    // the same profile.
    if (!server || server === store.active()) return { status: 'kept', warning: null };
    // The import may still succeed, and the new login for it is stored with this connection.
    // Removing it now could lock the person out of the moved data.
    if (server.pendingImportId)
      return {
        status: 'blocked',
        reason: `Ein Datenumzug nach ${server.name} ist noch nicht bestätigt — die Verbindung bleibt, die App prüft beim nächsten Öffnen nach.`,
      };
    // A hidden server could be told only over its relay, which is not supported.
    const isRevoked = server.route === 'direct' && (await revoke(store, server));
    // If the person was already connected to this server before, restore that connection.
    if (server.replaced) {
      store.restoreReplaced(server.id);
      opener.buildMenu();
    } else await opener.removeProfile(server);
    return {
      status: 'removed',
      warning: isRevoked
        ? null
        : `Dieses Gerät ist auf ${server.name} noch gekoppelt — dort unter Einstellungen › Geräte entfernen (oder per SSH: norvd devices).`,
    };
  }

  #migrationTarget(id: unknown): ProfileRecord {
    const server = findServer(this.#parts.profiles(), id);
    if (!server) throw new Error('Server-Verbindung nicht gefunden — bitte neu koppeln.');
    return server;
  }
}

/**
 * Finds only servers, so the id of a local profile from a page can't become the target of a move
 * or be removed by `#cancel`.
 */
function findServer(store: Profile, id: unknown): ProfileRecord | undefined {
  return store.list().find((profile) => profile.id === id && profile.kind === 'server');
}

/** Revokes this device on the server. False if the server didn't confirm that. */
async function revoke(store: Profile, server: ProfileRecord): Promise<boolean> {
  const token = store.token(server);
  if (!token || !server.deviceId) return false;
  const url = new URL(server.address).origin + buildPath('/api/devices/:id', { id: server.deviceId });
  const headers = { authorization: `Bearer ${token}` };
  const signal = AbortSignal.timeout(REVOKE_MS);
  // A network error or the time limit gives null, which the last line turns into false. So
  // `#cancel` goes on without a `catch`.
  const response = await fetch(url, { method: 'DELETE', headers, signal }).catch(() => null);
  // The answer's content isn't needed. Cancelling the body frees the connection, and a failure to
  // do so doesn't change the result.
  await response?.body?.cancel().catch(() => {});
  return response?.ok === true;
}
