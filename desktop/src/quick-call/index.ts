/**
 * The quick call: a shortcut that works in every program, or the spoken wake word, shows an agent in a corner of the
 * screen. The panel is a second window, which floats over all others. Its page is loaded as soon as the main window
 * shows a connection, so that it can be shown at once. The page itself listens, talks and draws.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { QuickCallSettings } from '@norv/shared/installation/desktop-bridge';
import { isRecord } from '@norv/shared/json';
import { hasOrigin, isTrustedPath } from '../channels/guards.ts';
import { push } from '../channels/index.ts';
import type { AppWindow, Page, PlatformName } from '../platform/index.ts';
import type { QuickCall } from '../services.ts';
import type { Shell } from '../shell.ts';
import { forwardCallLogs } from '../window/main-window.ts';
import { ListeningHolds } from './holds.ts';
import { modelBytes } from './model.ts';
import { clampSeconds, cleanWakeword, readSettings, type StoredSettings, writeSettings } from './settings.ts';

export interface PanelOptions {
  /** The key under which the last agent is stored. */
  connectionId: () => string;
  /** Resolves to the main window once it shows something, and creates it when there is none. */
  openMain: () => Promise<AppWindow>;
}

type OpenedBy = 'shortcut' | 'wakeword';

const WIDTH = 380;
const HEIGHT = 620;
/** The distance to the edges of the display's free area, in pixels. */
const MARGIN = 8;
/** How long the page may take for its closing animation. */
const CLOSE_MS = 900;
/** The routes that the panel may open in the main window. */
const MAIN_ROUTE = /^\/(chats|call)\/[\w.-]{1,80}$/;
const AGENT_ID_MAX = 80;
const RECORDINGS_MAX = 5;
const WAV_HEADER_BYTES = 44;
const WAV_MAX_BYTES = 2_000_000;

/** Shortcuts to suggest on a Mac. The system uses the obvious ones itself, but doesn't report them as taken. */
const FREE_ON_MAC = [
  'Alt+Space',
  'Control+Alt+Space',
  'Alt+Shift+Space',
  'Command+Shift+Space',
  'Control+Alt+K',
];
const FREE_ELSEWHERE = ['Control+Alt+Space', 'Control+Shift+Space', 'Alt+Shift+Space', 'Control+Alt+K'];

function fallbackShortcuts(platform: PlatformName): readonly string[] {
  return platform === 'darwin' ? FREE_ON_MAC : FREE_ELSEWHERE;
}

export class QuickCallPanel implements QuickCall {
  readonly #shell: Shell;
  readonly #options: PanelOptions;
  readonly #file: string;
  readonly #settings: StoredSettings;
  readonly #holds = new ListeningHolds(() => this.#tellPanel());
  #window: AppWindow | null = null;
  /** Null while no connection is shown. */
  #origin: string | null = null;
  /** The address that the panel shows or is loading. */
  #address: string | null = null;
  #loading: Promise<void> = Promise.resolve();
  /** Identifies each time that the panel is opened, so that a late timer doesn't close it the next time. */
  #opened: object | null = null;
  #isOpening = false;
  /** The window of this app that gets the focus back. */
  #previous: AppWindow | null = null;
  /** The shortcut that works at the moment. */
  #shortcut: string | null = null;
  #isLocked = false;

  /** Call this once the platform is ready. */
  constructor(shell: Shell, options: PanelOptions) {
    this.#shell = shell;
    this.#options = options;
    this.#file = join(shell.platform.app.userDataDir(), 'quick-call.json');
    this.#settings = readSettings(this.#file, shell.platform.name);
    const { shortcut } = this.#settings;
    if (!this.#register(shortcut))
      console.warn(`[norv-app] Zuruf-Kürzel ${shortcut} ist belegt — Einstellungen › Zuruf`);
    shell.platform.power.onBatteryChange(() => this.#tellPanel());
    shell.platform.power.onLockChange((locked) => {
      this.#isLocked = locked;
      this.#tellPanel();
    });
    this.#handleChannels();
  }

  preload(origin: string | null): void {
    this.#origin = origin;
    if (origin) void this.#load();
    else this.destroy();
  }

  page(): Page | null {
    return this.#window && !this.#window.isDestroyed() ? this.#window.page : null;
  }

  destroy(): void {
    const window = this.#window;
    this.#forget();
    if (window && !window.isDestroyed()) window.destroy();
  }

  stop(): void {
    this.#register('');
  }

  #handleChannels(): void {
    const { channels, settings, platform } = this.#shell;
    channels.handle('norv:quick-call-settings', ({ page }) =>
      // Only the main window gets a suggestion: searching for a free shortcut registers each candidate for a moment.
      page === this.#shell.mainPage() && !this.#isShortcutActive()
        ? { ...this.#publicSettings(), suggestion: this.#freeShortcut(this.#settings.shortcut) }
        : this.#publicSettings(),
    );
    channels.handle('norv:quick-call-update-settings', (_sender, changes) =>
      isRecord(changes) ? this.#update(changes) : null,
    );
    channels.handleMessage('norv:quick-call-hold-listening', ({ page }, key, isOn) => {
      if (key === 'call' || key === 'settings') this.#holds.set(page, key, isOn === true);
    });
    const modelDir = join(platform.app.userDataDir(), 'vosk');
    channels.handle('norv:quick-call-vosk-model', () =>
      modelBytes(modelDir).catch((error) => {
        console.warn('[norv-app] Vosk-Modell', errorText(error));
        return { error: errorText(error) };
      }),
    );
    if (settings.isDevelopment)
      channels.handle('norv:quick-call-save-recordings', (_sender, files) =>
        saveRecordings(join(platform.app.userDataDir(), 'quick-call-recordings'), files),
      );
    channels.handleMessage('norv:quick-call-wakeword', () => {
      if (!this.#opened && this.#settings.wakeword.enabled && !this.#pauseReason())
        void this.#show('wakeword');
    });
    channels.handle('norv:quick-call-close', () => this.#hide());
    channels.handleMessage('norv:quick-call-interactive', (_sender, isOn) => {
      if (this.#opened) this.#window?.ignoreMouse(isOn !== true);
    });
    channels.handleMessage('norv:quick-call-remember', (_sender, agentId) => this.#remember(agentId));
    channels.handle('norv:quick-call-open-main', (_sender, route) => this.#openInMain(route));
  }

  #publicSettings(): QuickCallSettings {
    const { lastAgentIds, ...settings } = this.#settings;
    const id = this.#options.connectionId();
    return {
      ...settings,
      lastAgentId: Object.hasOwn(lastAgentIds, id) ? (lastAgentIds[id] ?? null) : null,
      platform: this.#shell.platform.name,
      shortcutActive: this.#isShortcutActive(),
      listenPaused: this.#pauseReason(),
    };
  }

  #update(changes: Record<string, unknown>): QuickCallSettings {
    const settings = this.#settings;
    const { shortcut, agent, corner, followUpSeconds, wakeword } = changes;
    // Try the same shortcut again if it isn't active, because another program may have released it.
    const isNew = shortcut !== settings.shortcut || !this.#isShortcutActive();
    const failure = typeof shortcut === 'string' && isNew ? this.#changeShortcut(shortcut) : {};
    if (typeof agent === 'string' && agent) settings.agent = agent.slice(0, AGENT_ID_MAX);
    if (corner === 'left' || corner === 'right') settings.corner = corner;
    if (followUpSeconds !== undefined)
      settings.followUpSeconds = clampSeconds(followUpSeconds, settings.followUpSeconds);
    if (isRecord(wakeword)) {
      Object.assign(settings.wakeword, cleanWakeword(wakeword));
      if (settings.wakeword.templates.length === 0) settings.wakeword.enabled = false;
    }
    writeSettings(this.#file, settings);
    this.#tellPanel();
    return { ...this.#publicSettings(), ...failure };
  }

  /** Changes the shortcut. If the new one can't be used, keeps the previous one and returns an error for the answer. */
  #changeShortcut(wished: string): Pick<QuickCallSettings, 'error' | 'suggestion'> {
    const shortcut = wished.trim();
    if (this.#register(shortcut)) {
      this.#settings.shortcut = shortcut;
      return {};
    }
    this.#register(this.#settings.shortcut);
    return {
      error: `„${wished}“ ist schon von einer anderen App belegt oder ungültig.`,
      suggestion: this.#freeShortcut(shortcut),
    };
  }

  #isShortcutActive(): boolean {
    return this.#shortcut !== null && this.#shortcut === this.#settings.shortcut;
  }

  /**
   * Replaces the registered shortcut. An empty text only removes it. Returns false if the system refuses the new one.
   */
  #register(shortcut: string): boolean {
    const { shortcuts } = this.#shell.platform;
    if (this.#shortcut) shortcuts.release(this.#shortcut);
    this.#shortcut = null;
    if (!shortcut) return true;
    if (!shortcuts.register(shortcut, () => this.#toggle())) return false;
    this.#shortcut = shortcut;
    return true;
  }

  #freeShortcut(except: string): string | null {
    const { shortcuts, name } = this.#shell.platform;
    const candidates = fallbackShortcuts(name).filter((one) => one !== except && one !== this.#shortcut);
    for (const shortcut of candidates) {
      if (!shortcuts.register(shortcut, () => {})) continue;
      shortcuts.release(shortcut);
      return shortcut;
    }
    return null;
  }

  /** The reason why the panel doesn't listen for the wake word; null if it may listen. */
  #pauseReason(): string | null {
    if (this.#holds.has('call')) return 'Anruf läuft';
    if (this.#holds.has('settings')) return 'Einsprechen oder Test läuft';
    if (this.#isLocked) return 'Bildschirm gesperrt';
    const { pauseOnBattery } = this.#settings.wakeword;
    return pauseOnBattery && this.#shell.platform.power.isOnBattery() ? 'auf Akku' : null;
  }

  /** Sends the state to the panel, which starts or stops listening accordingly. */
  #tellPanel(): void {
    push(this.page(), 'norv:quick-call-state', this.#publicSettings());
  }

  #toggle(): void {
    const opened = this.#opened;
    if (!opened) return void this.#show('shortcut');
    push(this.page(), 'norv:quick-call-close-request', undefined);
    setTimeout(() => {
      if (this.#opened === opened) this.#hide();
    }, CLOSE_MS);
  }

  async #show(via: OpenedBy): Promise<void> {
    if (this.#isOpening) return;
    this.#isOpening = true;
    try {
      if (this.#origin) await this.#showPanel(via);
      else {
        const main = await this.#options.openMain();
        if (!main.isDestroyed()) bringUp(main);
      }
    } finally {
      this.#isOpening = false;
    }
  }

  async #showPanel(via: OpenedBy): Promise<void> {
    await this.#load();
    const window = this.#window;
    if (!window || window.isDestroyed() || this.#shell.isQuitting) return;
    const { system, windows } = this.#shell.platform;
    const area = system.workAreaAtPointer();
    const left = area.x + MARGIN;
    const right = area.x + area.width - WIDTH - MARGIN;
    window.setBounds({
      x: Math.round(this.#settings.corner === 'left' ? left : right),
      y: Math.round(area.y + area.height - HEIGHT - MARGIN),
      width: WIDTH,
      height: HEIGHT,
    });
    const focused = windows.focused();
    this.#previous = focused === window ? null : focused;
    this.#opened = {};
    if (via === 'wakeword') {
      // Don't take the focus, because the person may be typing in another program.
      window.showInactive();
    } else {
      window.show();
      window.focus();
    }
    push(window.page, 'norv:quick-call-open', { agentId: null, via });
  }

  #hide(): void {
    const window = this.#window;
    const previous = this.#previous;
    this.#opened = null;
    this.#previous = null;
    if (!window || window.isDestroyed()) return;
    const hadFocus = window.isFocused();
    window.ignoreMouse(true);
    window.hide();
    if (hadFocus && previous && !previous.isDestroyed() && previous.isVisible()) previous.focus();
  }

  /** Loads the panel's page. Resolves when it is loaded or can't be loaded. */
  #load(): Promise<void> {
    const window = this.#window ?? this.#createWindow();
    const address = `${this.#origin}/#/quick-call`;
    if (this.#address === address) return this.#loading;
    this.#address = address;
    this.#loading = window.page.load(address).catch((error) => {
      console.warn('[norv-app] Zuruf laden', errorText(error));
      // Clear the address, so that the next call tries again.
      if (this.#address === address) this.#address = null;
    });
    return this.#loading;
  }

  #createWindow(): AppWindow {
    const window = this.#shell.platform.windows.create({
      width: WIDTH,
      height: HEIGHT,
      title: 'Zuruf',
      panel: true,
      bridgeScript: this.#shell.file('bridge.js'),
    });
    const { page } = window;
    this.#window = window;
    if (this.#shell.settings.isDevelopment) forwardCallLogs(window);
    // Let clicks through until the page reports that the pointer is over something visible.
    window.ignoreMouse(true);
    page.onNavigate(
      ({ address, isMainFrame }) =>
        !isMainFrame || (hasOrigin(address, this.#shell.targetOrigin) && isTrustedPath(address)),
    );
    page.onNewDocument(() => this.#opened && this.#hide());
    page.onGone(() => {
      if (this.#window !== window) return;
      this.#address = null;
      if (this.#opened) this.#hide();
    });
    window.onClosed(() => {
      if (this.#window === window) this.#forget();
    });
    return window;
  }

  #forget(): void {
    this.#window = null;
    this.#address = null;
    this.#opened = null;
    this.#previous = null;
  }

  #remember(agentId: unknown): void {
    if (typeof agentId !== 'string' || agentId === '' || agentId.length > AGENT_ID_MAX) return;
    this.#settings.lastAgentIds[this.#options.connectionId()] = agentId;
    writeSettings(this.#file, this.#settings);
  }

  async #openInMain(route: unknown): Promise<void> {
    if (typeof route !== 'string' || !MAIN_ROUTE.test(route)) return;
    const main = await this.#options.openMain();
    if (main.isDestroyed()) return;
    const address = main.page.address();
    if (hasOrigin(address, this.#shell.targetOrigin) && isTrustedPath(address))
      await main.page.setFragment(route).catch(() => {});
    bringUp(main);
    if (this.#shell.platform.name === 'darwin') this.#shell.platform.app.focus();
  }
}

function bringUp(window: AppWindow): void {
  window.restore();
  window.show();
  window.focus();
}

/** Stores recordings of the wake word, with which its developers tune the detection. Returns their folder. */
function saveRecordings(folder: string, files: unknown): string | null {
  if (!Array.isArray(files) || files.length > RECORDINGS_MAX) return null;
  const stamp = new Date().toISOString().replace(/[:.]/g, '-');
  mkdirSync(folder, { recursive: true });
  for (const [index, file] of files.entries()) {
    const bytes = toBytes(file);
    const isWav = bytes?.subarray(0, 4).toString('latin1') === 'RIFF';
    if (!bytes || !isWav || bytes.length <= WAV_HEADER_BYTES || bytes.length >= WAV_MAX_BYTES) continue;
    writeFileSync(join(folder, `${stamp}-${index + 1}.wav`), bytes);
  }
  return folder;
}

function toBytes(value: unknown): Buffer | null {
  if (value instanceof ArrayBuffer) return Buffer.from(value);
  return ArrayBuffer.isView(value) ? Buffer.from(value.buffer, value.byteOffset, value.byteLength) : null;
}
