import type { AppUpdateState } from '@norv/shared/installation/desktop-bridge';
import { RELEASES_URL } from '@norv/shared/installation/publisher';
import { hasOrigin } from '../channels/guards.ts';
import { push } from '../channels/index.ts';
import type { UpdateEvent, Updater } from '../platform/index.ts';
import type { Shell } from '../shell.ts';

const UPDATE_INTERVAL_MS = 4 * 60 * 60_000;
const ERROR_MAX = 300;

/**
 * Keeps the app up to date. An update is downloaded in the background and installed when the app quits, or earlier if
 * the person asks for it in the interface. Errors of the release server are not shown to people.
 */
export class Updates {
  readonly #shell: Shell;
  #state: AppUpdateState = { state: 'none', version: null, percent: null, error: null };
  #updater: Promise<Updater> | null = null;
  #hasChecked = false;
  /** Whether a page shows the state, so that no system notification is needed. */
  #isWatched = false;

  constructor(shell: Shell) {
    this.#shell = shell;
    shell.channels.handle('norv:update-status', (_sender, options) => {
      this.#isWatched = true;
      const retry =
        typeof options === 'object' && options !== null && 'retry' in options && options.retry === true;
      if (retry && this.#state.state === 'error') {
        this.#reportUpdate({ state: 'available', percent: 0, error: null });
        void this.autoUpdate(true);
      }
      return this.#state;
    });
    shell.channels.handle('norv:update-install', () => this.#install());
  }

  /** Starts the checks: at once, every four hours, and when the computer wakes up. */
  watch(): void {
    void this.autoUpdate(false);
    setInterval(() => void this.autoUpdate(true), UPDATE_INTERVAL_MS).unref();
    this.#shell.platform.power.onWake(() => void this.autoUpdate(true));
  }

  /** Checks for an update. Never rejects. Without `now`, only the first call since the app's start does anything. */
  async autoUpdate(now: boolean): Promise<void> {
    if (!this.#shell.platform.app.packaged || (!now && this.#hasChecked)) return;
    this.#hasChecked = true;
    try {
      const updater = await this.#load();
      if (this.#state.state !== 'downloading' && this.#state.state !== 'ready') await updater.check();
    } catch (error) {
      this.#updateError(error);
    }
  }

  /** Loads the updater once. After a failure the next call tries again. */
  #load(): Promise<Updater> {
    this.#updater ??= this.#shell.platform.loadUpdater().then(
      (updater) => {
        const isPreRelease = this.#shell.platform.app.version.includes('-');
        updater.onEvent((event) => this.#follow(event));
        updater.configure({ feed: `${RELEASES_URL}/app`, channel: isPreRelease ? 'beta' : 'latest' });
        return updater;
      },
      (error) => {
        this.#updater = null;
        throw error;
      },
    );
    return this.#updater;
  }

  #follow(event: UpdateEvent): void {
    const known = this.#state.version;
    if (event.type === 'error') this.#updateError(event.error);
    else if (event.type === 'none')
      this.#reportUpdate({ state: 'none', version: null, percent: null, error: null });
    else if (event.type === 'available')
      this.#reportUpdate({ state: 'available', version: event.version, percent: 0, error: null });
    else if (event.type === 'progress')
      this.#reportUpdate({ state: 'downloading', percent: Math.round(event.percent) || 0 });
    else {
      this.#reportUpdate({ state: 'ready', version: event.version ?? known, percent: 100, error: null });
      this.#notify();
    }
  }

  #notify(): void {
    if (this.#isWatched) return;
    const { version } = this.#state;
    const update = version ? `Version ${version}` : 'Das Update';
    this.#shell.platform.system.notify(
      'Norvd-Update bereit',
      `${update} wird beim nächsten Beenden installiert.`,
    );
  }

  /** Handles an error. It is shown only if an update is already known; others are only logged. */
  #updateError(error: unknown): void {
    const message = errorText(error);
    console.warn('[norv-app] Update-Prüfung', message);
    if (this.#state.version) this.#reportUpdate({ state: 'error', error: message.slice(0, ERROR_MAX) });
    else this.#reportUpdate({ state: 'none', percent: null, error: null });
  }

  async #install(): Promise<boolean> {
    if (this.#state.state !== 'ready' || !this.#updater) return false;
    try {
      (await this.#updater).install();
      return true;
    } catch (error) {
      this.#reportUpdate({ state: 'error', error: errorText(error).slice(0, ERROR_MAX) });
      return false;
    }
  }

  #reportUpdate(change: Partial<AppUpdateState>): void {
    this.#state = { ...this.#state, ...change };
    const page = this.#shell.mainPage();
    if (page && hasOrigin(page.address(), this.#shell.targetOrigin))
      push(page, 'norv:update-event', this.#state);
  }
}

function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
