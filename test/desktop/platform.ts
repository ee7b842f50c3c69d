/**
 * A platform for the desktop app that uses Chromium instead of Electron. It runs the real main process with real
 * pages, frames, cookies and redirects. Menus, dialogs, shortcuts and the updater are objects that a test reads and
 * answers.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build } from 'esbuild';
import type { Browser, BrowserContext, Page as BrowserPage, Frame, Route } from 'playwright-core';
import { startDesktop } from '../../desktop/src/main.ts';
import type {
  AppWindow,
  FolderQuestion,
  KeyInput,
  KeyStore,
  MenuEntry,
  Navigation,
  OutgoingRequest,
  Page,
  PermissionRequest,
  Platform,
  PlatformName,
  Question,
  Rectangle,
  Sender,
  UpdateEvent,
  WindowOpenRequest,
  WindowOptions,
} from '../../desktop/src/platform/index.ts';
import { buildPages } from '../../tools/build-desktop.mjs';
import { launch } from '../browser/support/launch.ts';
import type { PlayedAnswer } from './bridge-script.ts';

type Handler = (sender: Sender | null, args: unknown[]) => unknown;

export interface PlayedOptions {
  name?: PlatformName;
  packaged?: boolean;
  version?: string;
  /** The folder of the installation that the app brings along. */
  rootDir: string;
  /**
   * The folder for the app's data. It is kept when the app ends, so that a second start finds the same connections.
   */
  appDataDir: string;
  startArguments?: string[];
  env: NodeJS.ProcessEnv;
  dark?: boolean;
  size?: { width: number; height: number };
  /** Runs instead of the whole app, to test single parts. */
  run?: (platform: Platform) => Promise<void>;
}

/** A key store for tests. Its encryption is not secure, but no test can read the texts by accident. */
export const KEY_STORE: KeyStore = {
  canEncrypt: () => true,
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
  decrypt: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString(),
};

/** Built files that all tests share. */
let files: Promise<{ folder: string; bridge: string }> | undefined;
let browser: Promise<Browser> | undefined;

export async function startApp(options: PlayedOptions): Promise<PlayedApp> {
  files ??= buildFiles();
  browser ??= launch(['--disable-site-isolation-trials']);
  const { folder, bridge } = await files;
  const context = await (await browser).newContext({
    viewport: options.size ?? { width: 1440, height: 920 },
    locale: 'de-DE',
    colorScheme: options.dark ? 'dark' : 'light',
  });
  context.setDefaultTimeout(120_000);
  const app = new PlayedApp(context, folder, options);
  await app.prepare(bridge);
  app.started = options.run?.(app.platform) ?? startDesktop(app.platform, options.env);
  return app;
}

/** Closes the shared browser. Call this after all tests of a file. */
export async function stopBrowser(): Promise<void> {
  await (await browser)?.close();
  browser = undefined;
  if (files) await rm((await files).folder, { recursive: true, force: true });
  files = undefined;
}

async function buildFiles(): Promise<{ folder: string; bridge: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'norv-desktop-'));
  await buildPages(folder);
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'bridge-script.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    conditions: ['norv-source'],
  });
  return { folder, bridge: outputFiles[0]?.text ?? '' };
}

/** A dialog that waits for the test's answer. */
export interface OpenDialog extends Question {
  answer(button: string): void;
  isOpen: boolean;
}

export class PlayedApp {
  started: Promise<void> = Promise.resolve();
  readonly platform: Platform;
  readonly dialogs: OpenDialog[] = [];
  /** Addresses that the app has opened in the system's browser or mail program. */
  readonly openedOutside: string[] = [];
  readonly notifications: string[] = [];
  readonly errorBoxes: string[] = [];
  readonly clipboard: string[] = [];
  readonly windows: PlayedWindow[] = [];
  readonly updater = new PlayedUpdater();
  /** The registered shortcuts. Call one to press it. */
  readonly shortcuts = new Map<string, () => void>();
  /** Shortcuts that another program has already registered. */
  readonly takenShortcuts = new Set<string>();
  readonly folderQuestions: FolderQuestion[] = [];
  /** The folder that the person chooses in the next folder dialogs. */
  chosenFolder: string | null = null;
  focusedWindow: PlayedWindow | null = null;
  menu: readonly MenuEntry[] = [];
  hasQuit = false;
  readonly context: BrowserContext;
  readonly #options: PlayedOptions;
  readonly #handlers = new Map<string, Handler>();
  readonly #events = new Map<string, ((...args: never[]) => void)[]>();
  readonly #pages = new Map<BrowserPage, PlayedPage>();
  #headerRule: (request: OutgoingRequest) => Record<string, string> | null = () => null;
  #permissionRule: (request: PermissionRequest) => boolean | Promise<boolean> = () => false;
  #userDataDir: string;

  constructor(context: BrowserContext, filesDir: string, options: PlayedOptions) {
    this.context = context;
    this.#options = options;
    this.#userDataDir = join(options.appDataDir, 'Norv');
    this.platform = this.#platform(filesDir);
  }

  async prepare(bridge: string): Promise<void> {
    const { context } = this;
    // A page that passes through `#navigate` counts as one from the internet, which may not connect to this computer.
    await context.grantPermissions(['local-network-access']);
    await context.exposeBinding('playedChannel', ({ page, frame }, kind, channel, args) =>
      this.#receive(page, frame, kind, channel, args),
    );
    await context.addInitScript(bridge);
    await context.addInitScript(() => {
      try {
        localStorage.setItem('norv.intro.seen', '1');
      } catch {
        // Frames without an origin have no storage.
      }
    });
    await context.route('**/*', (route) => this.#route(route));
    context.on('dialog', async (dialog) => {
      const page = dialog.page();
      const sender = page && this.#sender(page, page.mainFrame());
      const answer =
        dialog.message() === 'played:has-bridge'
          ? Boolean(page && this.#pages.get(page)?.options.bridgeScript)
          : this.#handlers.get(dialog.message())?.(sender, []);
      await dialog.accept(JSON.stringify(answer ?? null)).catch(() => {});
    });
  }

  /** The page of the main window, once there is one. */
  async page(): Promise<BrowserPage> {
    const [window] = this.windows;
    if (!window) throw new Error('The app has no window.');
    return window.page.ready;
  }

  /** Presses an entry of the menu, found by its label at any depth. */
  clickMenu(label: string): void {
    const entry = allEntries(this.menu).find((one) => 'label' in one && one.label === label);
    if (entry?.type !== 'item') throw new Error(`The menu has no entry "${label}".`);
    if (entry.enabled !== false) entry.click();
  }

  emit(event: string, ...args: unknown[]): void {
    for (const listener of this.#events.get(event) ?? []) listener(...(args as never[]));
  }

  async mayUse(page: BrowserPage, request: Partial<PermissionRequest>): Promise<boolean> {
    return this.#permissionRule({
      kind: 'request',
      permission: '',
      page: this.#pages.get(page) ?? null,
      isMainFrame: true,
      address: page.url(),
      media: [],
      ...request,
    });
  }

  async quit(): Promise<void> {
    if (!this.hasQuit) this.platform.app.quit();
    await this.context.close();
    await this.started.catch(() => {});
  }

  pageOf(page: BrowserPage): PlayedPage {
    const known = this.#pages.get(page);
    if (!known) throw new Error(`The app knows no page at ${page.url()}.`);
    return known;
  }

  #on(event: string): (listener: (...args: never[]) => void) => void {
    return (listener) => {
      this.#events.set(event, [...(this.#events.get(event) ?? []), listener]);
    };
  }

  #sender(page: BrowserPage, frame: Frame): Sender | null {
    const own = this.#pages.get(page);
    return own ? { page: own, isMainFrame: frame.parentFrame() === null, address: frame.url() } : null;
  }

  async #receive(
    page: BrowserPage,
    frame: Frame,
    kind: string,
    channel: string,
    args: unknown[],
  ): Promise<PlayedAnswer> {
    try {
      const value = await this.#handlers.get(channel)?.(this.#sender(page, frame), args);
      return kind === 'request' ? { value } : {};
    } catch (error) {
      return { error: `Error invoking remote method '${channel}': ${error}` };
    }
  }

  /** Handles all requests of the browser, so that none leaves this computer. */
  async #route(route: Route): Promise<void> {
    const request = route.request();
    const { hostname, protocol } = new URL(request.url());
    if (protocol !== 'file:' && !['127.0.0.1', 'localhost', 'norvd.test'].includes(hostname)) {
      // A page that may leave for an outside address finds no server there.
      const isRefused = request.isNavigationRequest() && !this.#mayNavigate(route, request.url());
      return route.abort(isRefused ? 'aborted' : 'connectionrefused');
    }
    if (request.isNavigationRequest()) return this.#navigate(route);
    const frame = request.serviceWorker() ? null : request.frame();
    const added = this.#headerRule({
      address: request.url(),
      page: frame ? (this.#pages.get(frame.page()) ?? null) : null,
      isMainFrame: frame?.parentFrame() === null,
      kind: ['xhr', 'fetch'].includes(request.resourceType()) ? 'data' : 'other',
    });
    return route.continue(added ? { headers: { ...request.headers(), ...added } } : {});
  }

  #mayNavigate(route: Route, address: string): boolean {
    const frame = frameOf(route);
    const page = frame && this.#pages.get(frame.page());
    return !page || page.allows({ address, isMainFrame: frame.parentFrame() === null });
  }

  async #navigate(route: Route): Promise<void> {
    const request = route.request();
    if (!this.#mayNavigate(route, request.url())) return route.abort('aborted');
    if (!/^https?:/.test(request.url()) || request.method() !== 'GET') return route.continue();
    // Follow redirects one by one, because the app decides about each of them.
    const response = await route.fetch({ maxRedirects: 0 }).catch(() => null);
    if (!response) return route.abort('connectionrefused').catch(() => {});
    const next = response.status() >= 300 && response.status() < 400 && response.headers().location;
    if (!next) return route.fulfill({ response }).catch(() => {});
    const address = new URL(next, request.url()).href;
    if (!this.#mayNavigate(route, address)) return route.abort('aborted');
    const body = `<script>location.replace(${JSON.stringify(address)})</script>`;
    return route.fulfill({ contentType: 'text/html', body });
  }

  addWindow(options: WindowOptions, ready: Promise<BrowserPage>): PlayedWindow {
    const page = new PlayedPage(this, options, ready, (opened) => this.#pages.set(opened, page));
    const window = new PlayedWindow(this, page);
    this.windows.push(window);
    if (window.isVisible()) window.focus();
    this.emit('page', page);
    return window;
  }

  async #newPage({ panel, width, height }: WindowOptions): Promise<BrowserPage> {
    const page = await this.context.newPage();
    if (panel) await page.setViewportSize({ width, height });
    return page;
  }

  forget(window: PlayedWindow): void {
    if (this.focusedWindow === window) this.focusedWindow = null;
    this.windows.splice(this.windows.indexOf(window), 1);
    if (this.windows.length === 0 && !this.hasQuit) this.emit('all windows closed');
  }

  #platform(filesDir: string): Platform {
    const { name = 'linux', packaged = false, version = '0.39.0', rootDir, appDataDir } = this.#options;
    const notUsed = () => {};
    return {
      name,
      app: {
        packaged,
        version,
        rootDir,
        filesDir,
        appDataDir,
        documentsDir: join(dirname(appDataDir), 'Documents'),
        userDataDir: () => this.#userDataDir,
        setUserDataDir: (path) => {
          this.#userDataDir = path;
        },
        setName: notUsed,
        startArguments: this.#options.startArguments ?? [],
        lockInstance: () => true,
        registerScheme: notUsed,
        ready: async () => {},
        setDockIcon: notUsed,
        focus: notUsed,
        quit: () => {
          if (this.hasQuit) return;
          this.hasQuit = true;
          this.emit('quit');
        },
        onQuit: this.#on('quit'),
        onSecondStart: this.#on('second start'),
        onOpenLink: this.#on('link'),
        onActivate: this.#on('activate'),
        onAllWindowsClosed: this.#on('all windows closed'),
      },
      windows: {
        create: (options) => this.addWindow(options, this.#newPage(options)),
        focused: () => this.focusedWindow,
        onPage: this.#on('page'),
        setPermissionRule: (rule) => {
          this.#permissionRule = rule;
        },
        setHeaderRule: (rule) => {
          this.#headerRule = rule;
        },
      },
      channels: {
        onRequest: (channel, handler) => void this.#handlers.set(channel, handler),
        onSynchronous: (channel, handler) => void this.#handlers.set(channel, handler),
        onMessage: (channel, handler) => void this.#handlers.set(channel, handler),
      },
      cookies: {
        set: ({ origin, name, value, expires }) =>
          this.context.addCookies([
            {
              url: origin,
              name,
              value,
              httpOnly: true,
              sameSite: 'Strict',
              expires: expires ? expires.getTime() / 1000 : -1,
            },
          ]),
        remove: (origin, name) => this.context.clearCookies({ name, domain: new URL(origin).hostname }),
      },
      dialogs: {
        ask: (_window, question, signal) => this.#ask(question, signal),
        showError: (title, text) => void this.errorBoxes.push(`${title}: ${text}`),
        chooseFolder: async (_window, question) => {
          this.folderQuestions.push(question);
          return this.chosenFolder;
        },
      },
      shortcuts: {
        register: (shortcut, action) => {
          if (this.takenShortcuts.has(shortcut)) return false;
          this.shortcuts.set(shortcut, action);
          return true;
        },
        release: (shortcut) => void this.shortcuts.delete(shortcut),
      },
      power: {
        isOnBattery: () => false,
        onBatteryChange: notUsed,
        onLockChange: this.#on('lock'),
        onWake: this.#on('wake'),
      },
      clipboard: {
        writeText: async (text) => void this.clipboard.push(text),
        writePng: async (bytes) => Buffer.from(bytes).subarray(1, 4).toString() === 'PNG',
      },
      keyStore: KEY_STORE,
      system: {
        prefersDark: () => this.#options.dark ?? false,
        openOutside: (address) => void this.openedOutside.push(address),
        openFolder: notUsed,
        showInFolder: notUsed,
        notify: (title, body) => void this.notifications.push(`${title}: ${body}`),
        askMediaAccess: async () => true,
        workAreaAtPointer: () => ({ x: 0, y: 0, width: 1440, height: 900 }),
      },
      setMenu: (menu) => {
        this.menu = menu;
      },
      loadUpdater: async () => this.updater,
    };
  }

  #ask(question: Question, signal?: AbortSignal): Promise<number> {
    return new Promise((resolve) => {
      const close = (answer: number) => {
        dialog.isOpen = false;
        resolve(answer);
      };
      const dialog: OpenDialog = {
        ...question,
        isOpen: true,
        answer: (button) => close(question.buttons.indexOf(button)),
      };
      signal?.addEventListener('abort', () => close(question.cancelButton));
      this.dialogs.push(dialog);
    });
  }
}

function allEntries(menu: readonly MenuEntry[]): MenuEntry[] {
  return menu.flatMap((entry) => [entry, ...(entry.type === 'menu' ? allEntries(entry.entries) : [])]);
}

/** Returns the frame of a request, or null for the first request of a window that a page has just opened. */
function frameOf(route: Route): Frame | null {
  try {
    return route.request().frame();
  } catch {
    return null;
  }
}

class PlayedUpdater {
  channel = '';
  checks = 0;
  hasInstalled = false;
  emit: (event: UpdateEvent) => void = () => {};

  configure({ channel }: { channel: string }): void {
    this.channel = channel;
  }
  async check(): Promise<void> {
    this.checks++;
  }
  install(): void {
    this.hasInstalled = true;
  }
  onEvent(listener: (event: UpdateEvent) => void): void {
    this.emit = listener;
  }
}

export class PlayedWindow implements AppWindow {
  readonly page: PlayedPage;
  bounds: Rectangle | null = null;
  /** Whether clicks pass through the window to those below it. */
  ignoresMouse = false;
  #isVisible: boolean;
  #isFullScreen = false;
  readonly #fullScreenListeners: (() => void)[] = [];
  readonly #app: PlayedApp;

  constructor(app: PlayedApp, page: PlayedPage) {
    this.#app = app;
    this.page = page;
    this.#isVisible = !page.options.panel;
  }

  enterFullScreen(isOn: boolean): void {
    this.#isFullScreen = isOn;
    for (const listener of this.#fullScreenListeners) listener();
  }

  isDestroyed = () => this.page.isDestroyed();
  isVisible = () => this.#isVisible;
  isFocused = () => this.#app.focusedWindow === this;
  isFullScreen = () => this.#isFullScreen;
  show = () => {
    this.#isVisible = true;
    this.focus();
  };
  showInactive = () => {
    this.#isVisible = true;
  };
  hide = () => {
    this.#isVisible = false;
    if (this.isFocused()) this.#app.focusedWindow = null;
  };
  restore = () => {};
  focus = () => {
    this.#app.focusedWindow = this;
  };
  setBounds = (bounds: Rectangle) => {
    this.bounds = bounds;
  };
  ignoreMouse = (ignore: boolean) => {
    this.ignoresMouse = ignore;
  };
  close = () => void this.page.ready.then((page) => page.close());
  destroy = this.close;
  onClosed = (listener: () => void) => void this.page.onGone(listener);
  onFullScreenChange = (listener: () => void) => void this.#fullScreenListeners.push(listener);
}

export class PlayedPage implements Page {
  readonly ready: Promise<BrowserPage>;
  readonly options: WindowOptions;
  #page: BrowserPage | null = null;
  #isGone = false;
  #isLoading = false;
  #expected: string | null = null;
  #openRule: (request: WindowOpenRequest) => WindowOptions | null = () => null;
  readonly #allowed: WindowOptions[] = [];
  readonly #opened: ((window: AppWindow, options: WindowOptions) => void)[] = [];
  readonly #navigations: ((navigation: Navigation) => boolean)[] = [];
  readonly #keys: ((key: KeyInput) => boolean)[] = [];
  readonly #gone = new Set<() => void>();
  pastes = 0;

  constructor(
    app: PlayedApp,
    options: WindowOptions,
    ready: Promise<BrowserPage>,
    register: (page: BrowserPage) => void,
  ) {
    this.options = options;
    this.ready = ready.then(async (page) => {
      this.#page = page;
      register(page);
      page.on('close', () => {
        this.#isGone = true;
        const window = app.windows.find((one) => one.page === this);
        for (const listener of this.#gone) listener();
        if (window) app.forget(window);
      });
      const session = await app.context.newCDPSession(page);
      await session.send('Page.enable');
      session.on('Page.windowOpen', ({ url, windowName }) => {
        const allowed = this.#openRule({ address: url, frameName: windowName, referrer: '' });
        this.#allowed.push(allowed ?? REFUSED);
      });
      page.on('popup', (popup) => {
        const allowed = this.#allowed.shift() ?? REFUSED;
        if (allowed === REFUSED) return void popup.close();
        const window = app.addWindow(allowed, Promise.resolve(popup));
        for (const listener of this.#opened) listener(window, allowed);
        // Playwright dismisses the prompts of the first document, which therefore has no bridge.
        if (allowed.bridgeScript) window.page.ready.then(() => popup.reload()).catch(() => {});
      });
      return page;
    });
  }

  /**
   * Presses a key in the window. Returns true when the app has handled it, so that neither the menu nor the page gets
   * it.
   */
  press(key: Partial<KeyInput>): boolean {
    const input = {
      type: 'keyDown' as const,
      key: '',
      code: '',
      shift: false,
      alt: false,
      control: false,
      meta: false,
    };
    return this.#keys.map((listener) => listener({ ...input, ...key })).includes(true);
  }

  /** Returns whether the app allows a navigation. Its own navigations are always allowed. */
  allows(navigation: Navigation): boolean {
    if (navigation.isMainFrame && navigation.address === this.#expected) return true;
    return this.#navigations.map((listener) => listener(navigation)).every(Boolean);
  }

  isDestroyed = () => this.#isGone;
  isLoading = () => this.#isLoading;
  address = () => this.#page?.url() ?? '';

  async load(address: string): Promise<void> {
    const page = await this.ready;
    this.#expected = address.startsWith('http') ? new URL(address).href : address;
    this.#isLoading = true;
    try {
      await page.goto(address);
      this.#isLoading = false;
    } catch (error) {
      // Ignore errors of a load that was replaced by a newer one.
      if (!this.#isGone && !/interrupted|ERR_ABORTED|detached/.test(String(error))) throw error;
    }
  }

  loadFile = (path: string) => this.load(pathToFileURL(path).href);

  send(channel: string, value?: unknown): void {
    this.#page
      ?.evaluate(([name, detail]) => void dispatchEvent(new CustomEvent(`played:${name}`, { detail })), [
        channel,
        value,
      ] as const)
      .catch(() => {});
  }

  async setFragment(fragment: string): Promise<void> {
    await (await this.ready).evaluate((hash) => {
      location.hash = hash;
    }, fragment);
  }

  async insertCss(css: string): Promise<string> {
    const key = `sheet-${Math.random()}`;
    await (await this.ready).evaluate(
      ([text, name]) => {
        const sheet = Object.assign(new CSSStyleSheet(), { key: name });
        sheet.replaceSync(text);
        document.adoptedStyleSheets.push(sheet);
      },
      [css, key] as const,
    );
    return key;
  }

  async removeCss(key: string): Promise<void> {
    await (await this.ready).evaluate((name) => {
      document.adoptedStyleSheets = document.adoptedStyleSheets.filter(
        (sheet) => Reflect.get(sheet, 'key') !== name,
      );
    }, key);
  }

  paste = () => void this.pastes++;
  setWindowOpenRule(rule: (request: WindowOpenRequest) => WindowOptions | null): void {
    this.#openRule = rule;
  }
  onWindowOpened = (listener: (window: AppWindow, options: WindowOptions) => void) =>
    void this.#opened.push(listener);
  onNavigate = (listener: (navigation: Navigation) => boolean) => void this.#navigations.push(listener);
  onNewDocument = (listener: () => void) => this.#listen('domcontentloaded', listener);
  onDocumentReady = (listener: () => void) => void this.#listen('domcontentloaded', listener);
  onLoaded = (listener: () => void) => this.#listen('load', listener);
  onKey = (listener: (key: KeyInput) => boolean) => void this.#keys.push(listener);
  onConsole = () => {};
  onGone = (listener: () => void) => {
    this.#gone.add(listener);
    return () => void this.#gone.delete(listener);
  };
  neverHoldUp = () => {};

  #listen(event: 'domcontentloaded' | 'load', listener: () => void): () => void {
    void this.ready.then((page) => page.on(event as 'load', listener));
    return () => void this.#page?.off(event as 'load', listener);
  }
}

/** The options of a window that the app has refused. */
const REFUSED: WindowOptions = { width: 0, height: 0 };
