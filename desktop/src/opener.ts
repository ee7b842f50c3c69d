import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { RELEASES_URL } from '@norv/shared/installation/publisher';
import { fields } from '@norv/shared/json';
import type { VersionInfo } from '@norv/shared/version';
import { hasOrigin, START_PAGE } from './channels/guards.ts';
import { push } from './channels/index.ts';
import type { LocalNorvd } from './children/local-norvd.ts';
import { COOKIE as BRIDGE_COOKIE, Bridge } from './connection/bridge/index.ts';
import { hasPairingEnded } from './connection/pairing.ts';
import type { Profile, ProfileRecord } from './connection/profiles.ts';
import type { AppWindow } from './platform/index.ts';
import type { Children } from './services.ts';
import { NO_ORIGIN, type Shell } from './shell.ts';

export interface OpenerParts {
  profiles: () => Profile;
  daemon: LocalNorvd;
  children: Children;
  buildWindow: () => AppWindow;
  buildMenu: () => void;
  resolvePendingImport: (profile: ProfileRecord) => Promise<ProfileRecord>;
  checkVersion: (profile: ProfileRecord, info: VersionInfo) => void;
}

/** How a person installs the daemon on Windows, where the app never starts one. */
export const WINDOWS_INSTALL = `irm ${RELEASES_URL}/install.ps1 | iex`;

const HEALTH = '/api/health';
const START_SECONDS = 90;
const DEVELOPMENT_SECONDS = 120;
const VERSION_MS = 8000;
const BRIDGE_PORT = 4327;
/** The cookie with which a server recognises this device. */
const DEVICE_COOKIE = 'norv_device';

/**
 * Opens connections in the main window. A new opening aborts the earlier ones. These stop at their next step without
 * showing a dialog, and end the processes and connections that they have started.
 */
export class Opener {
  readonly #shell: Shell;
  readonly #parts: OpenerParts;
  #opening = new AbortController();
  #bridge: Bridge | null = null;
  /** A pairing link that waits for the start page. */
  pendingInvitation: string | null = null;

  constructor(shell: Shell, parts: OpenerParts) {
    this.#shell = shell;
    this.#parts = parts;
  }

  /** The main window, or a new one. */
  window(): AppWindow {
    const { mainWindow } = this.#shell;
    return mainWindow && !mainWindow.isDestroyed() ? mainWindow : this.#parts.buildWindow();
  }

  /** Opens the connection or start page that the app shows at its start, and when it is activated without a window. */
  async openNorv(): Promise<void> {
    const { daemon, profiles, buildMenu } = this.#parts;
    const window = this.window();
    const opening = this.#begin();
    if (this.#shell.settings.developmentUrl) return this.#openDevelopment(window, opening);

    const store = profiles();
    if (!store.active() && !this.pendingInvitation && (await this.#hasLocalNorv(daemon))) {
      if (opening.aborted) return;
      this.createLocalProfile();
    }
    if (opening.aborted) return;
    buildMenu();
    const active = store.active();
    if (!active || this.pendingInvitation) await this.showStart(window);
    else await this.openProfile(active, window);
  }

  /** Creates the connection to the daemon on this computer, which becomes the active one. */
  createLocalProfile(): ProfileRecord {
    return this.#parts.profiles().create({
      name: this.#shell.platform.name === 'win32' ? 'Dieser PC' : 'Dieser Mac',
      kind: 'local',
      address: this.#shell.settings.localUrl,
      route: 'direct',
      relay: null,
      norvdPub: null,
      deviceId: null,
      token: null,
      sk: null,
      pairedAt: new Date().toISOString(),
    });
  }

  async showStart(window = this.window()): Promise<void> {
    const opening = this.#begin();
    this.#stopBridge();
    this.#parts.children.syncNode(null, null);
    this.#shell.targetOrigin = new URL(this.#shell.settings.localUrl).origin;
    this.#shell.quickCall?.preload(null);
    await window.page.loadFile(this.#shell.file(START_PAGE));
    if (opening.aborted || !this.pendingInvitation) return;
    push(window.page, 'norv:start-invitation', this.pendingInvitation);
    this.pendingInvitation = null;
  }

  /** Never rejects: a failure is shown in a dialog, which leads to another attempt or to the start page. */
  async openProfile(profile: ProfileRecord, window = this.window()): Promise<void> {
    const opening = this.#begin();
    const isAborted = () => opening.aborted || window.isDestroyed();
    this.#stopBridge();
    // From now on the old page can't use any channel.
    this.#shell.targetOrigin = NO_ORIGIN;
    try {
      await this.#showLoading(window);
      if (isAborted()) return;
      await this.#connect(profile, window, isAborted);
    } catch (error) {
      if (isAborted()) return;
      this.#stopBridge();
      this.#parts.children.syncNode(null, null);
      await this.#reportFailure(profile, error, window, opening);
    }
  }

  /** Switches to a stored connection. */
  async activate(profile: ProfileRecord): Promise<void> {
    this.#parts.profiles().activate(profile.id);
    this.buildMenu();
    await this.openProfile(profile);
  }

  /** Deletes a connection with all its secrets. This does not revoke the device on the server. */
  async removeProfile({ id, kind, address }: ProfileRecord): Promise<void> {
    this.#parts.profiles().remove(id);
    if (kind === 'server') await this.#shell.platform.cookies.remove(new URL(address).origin, DEVICE_COOKIE);
    this.buildMenu();
  }

  /** Shows the active connection, or the start page when there is none. */
  async openActive(): Promise<void> {
    const active = this.#parts.profiles().active();
    await (active ? this.openProfile(active) : this.showStart());
  }

  /** Call this whenever a connection was added, removed or activated. */
  buildMenu(): void {
    this.#parts.buildMenu();
  }

  /** Ends everything that belongs to the shown connection. Call when the app quits. */
  stop(): void {
    this.#opening.abort();
    this.#stopBridge();
  }

  #begin(): AbortSignal {
    this.#opening.abort();
    this.#opening = new AbortController();
    if (this.#shell.isQuitting) this.#opening.abort();
    return this.#opening.signal;
  }

  #stopBridge(): void {
    this.#bridge?.stop();
    this.#bridge = null;
  }

  async #openDevelopment(window: AppWindow, opening: AbortSignal): Promise<void> {
    const address = this.#shell.settings.developmentUrl ?? '';
    const { origin } = new URL(address);
    await this.#showLoading(window);
    await this.#parts.daemon.waitFor(origin + HEALTH, DEVELOPMENT_SECONDS);
    if (opening.aborted || window.isDestroyed()) return;
    await window.page.load(address);
    this.#shell.quickCall?.preload(origin);
  }

  async #hasLocalNorv(daemon: LocalNorvd): Promise<boolean> {
    const { dataDir, localUrl } = this.#shell.settings;
    return existsSync(join(dataDir, 'norv.db')) || daemon.responds(localUrl + HEALTH);
  }

  async #showLoading(window: AppWindow): Promise<void> {
    const html = await readFile(this.#shell.file('loading.html'), 'utf8');
    await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
  }

  async #connect(given: ProfileRecord, window: AppWindow, isAborted: () => boolean): Promise<void> {
    const { children, profiles, resolvePendingImport } = this.#parts;
    const store = profiles();
    children.stopOtherNode(store, given);
    const profile = given.pendingImportId ? await resolvePendingImport(given) : given;
    if (isAborted()) return;

    const origin = await this.#reach(profile, isAborted);
    if (isAborted() || origin === null) return;
    children.syncNode(store, profile);
    this.#shell.targetOrigin = origin;
    await window.page.load(origin);
    if (isAborted()) return;
    // Redirects to another origin, such as a company's sign-in page, were refused, so the server counts as
    // unreachable.
    if (!hasOrigin(window.page.address(), origin)) throw new Error(`${origin} ist gerade nicht erreichbar.`);
    this.#shell.quickCall?.preload(origin);
  }

  /** Connects, and resolves to the origin that the window shows for the connection. Null if the opening was aborted. */
  #reach(profile: ProfileRecord, isAborted: () => boolean): Promise<string | null> {
    if (profile.kind === 'local') return this.#reachLocal(isAborted);
    return profile.route === 'nostr'
      ? this.#reachHidden(profile, isAborted)
      : this.#reachDirect(profile, isAborted);
  }

  async #reachLocal(isAborted: () => boolean): Promise<string | null> {
    const { daemon } = this.#parts;
    const { localUrl, port, dataDir } = this.#shell.settings;
    await daemon.stopOutdated(this.#shell.platform.app.version);
    if (await daemon.responds(localUrl + HEALTH)) return localUrl;
    if (isAborted()) return null;
    if (this.#shell.platform.name === 'win32')
      throw new Error(`Auf diesem PC läuft Norvd noch nicht. Einrichten: ${WINDOWS_INSTALL}`);
    daemon.nudgeDocker();
    daemon.startNorvd();
    if (await daemon.waitFor(localUrl + HEALTH, START_SECONDS)) return localUrl;
    throw new Error(
      `norvd hat nach ${START_SECONDS} s nicht geantwortet (Port ${port}).\n\nLog: ${join(dataDir, 'norvd-app.log')}`,
    );
  }

  async #reachDirect(profile: ProfileRecord, isAborted: () => boolean): Promise<string | null> {
    const { origin } = new URL(profile.address);
    const token = this.#parts.profiles().token(profile);
    const info = await fetch(`${origin}/api/version`, { signal: AbortSignal.timeout(VERSION_MS) })
      .then((response) => response.json())
      .catch(() => null);
    if (isAborted()) return null;
    if (info === null) throw new Error(`${origin} ist gerade nicht erreichbar.`);
    // The window of a device that was revoked may have been paired anew with a code. That cookie stays.
    if (token && !(await hasPairingEnded(origin, token))) {
      await this.#shell.platform.cookies.set({ origin, name: DEVICE_COOKIE, value: token });
    }
    if (isAborted()) return null;
    this.#parts.checkVersion(profile, readVersion(info));
    return origin;
  }

  async #reachHidden(profile: ProfileRecord, isAborted: () => boolean): Promise<string | null> {
    const { profiles, checkVersion } = this.#parts;
    const bridge = new Bridge({
      webDir: join(this.#shell.platform.app.rootDir, 'web/dist'),
      relay: profile.relay ?? '',
      norvdPub: profile.norvdPub ?? '',
      sk: profiles().sk(profile) ?? '',
      port: BRIDGE_PORT,
      address: profile.address.startsWith('https:') ? profile.address : null,
    });
    this.#bridge = bridge;
    try {
      await bridge.start();
      if (isAborted()) return null;
      const { origin, secret } = bridge;
      await this.#shell.platform.cookies.set({ origin, name: BRIDGE_COOKIE, value: secret });
      const info = await bridge.version().catch(() => null);
      if (isAborted()) return null;
      if (info === null) throw new Error(`Der Server antwortet nicht über den Relay (${profile.relay}).`);
      checkVersion(profile, readVersion(info));
      return origin;
    } finally {
      // If a newer opening has stopped the bridge during its start, stop it again now that it has started.
      if (isAborted()) bridge.stop();
    }
  }

  async #reportFailure(
    profile: ProfileRecord,
    error: unknown,
    window: AppWindow,
    opening: AbortSignal,
  ): Promise<void> {
    const answer = await this.#shell.platform.dialogs.ask(
      window,
      {
        kind: 'warning',
        message: `Keine Verbindung zu „${profile.name}“`,
        detail: error instanceof Error ? error.message : String(error),
        buttons: ['Erneut versuchen', 'Verbindung wechseln', 'Beenden'],
        defaultButton: 0,
        cancelButton: 2,
      },
      opening,
    );
    if (opening.aborted) return;
    if (answer === 0) await this.openProfile(profile, window);
    else if (answer === 1) await this.showStart(window);
    else this.#shell.platform.app.quit();
  }
}

/** Reads the compared fields from a daemon's answer. */
function readVersion(info: unknown): VersionInfo {
  const { version, api } = fields(info);
  return {
    version: typeof version === 'string' ? version : null,
    api: typeof api === 'number' ? api : null,
  };
}
