/**
 * A platform for the desktop app that uses Chromium instead of Electron. It runs the real main process with real
 * pages, frames, cookies and redirects. Menus, dialogs, shortcuts and the updater are objects that a test reads and
 * answers.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { VERSION } from '@norv/shared/version';
import { build } from 'esbuild';
import type { Browser, BrowserContext, Page as BrowserPage, Frame, Route } from 'playwright-core';
import { startDesktop } from '../../desktop/src/main.ts';
import type {
  FolderQuestion,
  KeyStore,
  MenuEntry,
  OutgoingRequest,
  PermissionRequest,
  Platform,
  PlatformName,
  Question,
  Sender,
  UpdateEvent,
  WindowOptions,
} from '../../desktop/src/platform/index.ts';
import { buildPages } from '../../tools/build-desktop.mjs';
import { launch } from '../browser/support/launch.ts';
import type { PlayedAnswer } from './bridge-script.ts';
import { PlayedPage, PlayedWindow } from './played-windows.ts';

/**
 * The sender is null when the calling page is not in `#pages`. A handler for requests may return a
 * promise, which `#receive` awaits. A handler for synchronous calls must return a plain value,
 * because its result goes straight into `JSON.stringify`.
 */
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
  // XOR with the same byte undoes itself, so `decrypt` reverses `encrypt`: 0x41 becomes 0x1b, and
  // 0x1b becomes 0x41 again.
  encrypt: (text) => Buffer.from(text).map((byte) => byte ^ 0x5a),
  decrypt: (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString(),
};

/** Built files that all tests share. */
let files: Promise<{ folder: string; bridge: string }> | undefined;
/**
 * Holds the promise and not the browser, so that apps started at the same time share one launch.
 */
let browser: Promise<Browser> | undefined;

/**
 * Resolves once the context is prepared, not once the app has started. Whoever needs the finished
 * start awaits `app.started`.
 */
export async function startApp(options: PlayedOptions): Promise<PlayedApp> {
  files ??= buildFiles();
  browser ??= launch(['--disable-site-isolation-trials']);
  const { folder, bridge } = await files;
  const context = await (await browser).newContext({
    viewport: options.size ?? { width: 1440, height: 920 },
    locale: 'de-DE',
    colorScheme: options.dark ? 'dark' : 'light',
    reducedMotion: 'reduce',
  });
  context.setDefaultTimeout(120_000);
  const app = new PlayedApp(context, folder, options);
  // Must come before the start: the init scripts, the binding and the routes have to be in place
  // when the app opens its first page.
  await app.prepare(bridge);
  // Not awaited, because a start may stop at a dialog that the test has to answer first. `run`
  // returns a promise, so `startDesktop` is called only when there is no `run`.
  app.started = options.run?.(app.platform) ?? startDesktop(app.platform, options.env);
  return app;
}

/** Closes the shared browser. Call this after all tests of a file. */
export async function stopBrowser(): Promise<void> {
  await (await browser)?.close();
  browser = undefined;
  // The folder goes after the browser has closed, as open pages may still load from it. Resetting
  // both variables lets a later `startApp` build and launch again.
  if (files) await rm((await files).folder, { recursive: true, force: true });
  files = undefined;
}

/**
 * The pages are written to a new temporary folder, while the bridge stays in memory as text. It is
 * bundled as an IIFE because `addInitScript` runs it as a plain script, where imports would not
 * work.
 */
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
  /**
   * Takes the label of the button. The app receives its index, see `#ask`.
   */
  answer(button: string): void;
  isOpen: boolean;
}

/**
 * Connects the app with Chromium. The app calls `platform`, which records the calls in the public
 * fields or stores handlers, rules and listeners. The browser's requests, bridge calls and dialogs
 * are passed to these handlers and rules, with the sender looked up in `#pages`. A test reads the
 * fields and plays the person or the system with methods such as `clickMenu` and `emit`.
 */
export class PlayedApp {
  /**
   * Already resolved until `startApp` replaces it, so that `quit` can wait for it in either case.
   */
  started: Promise<void> = Promise.resolve();
  readonly platform: Platform;
  readonly dialogs: OpenDialog[] = [];
  /** Addresses that the app has opened in the system's browser or mail program. */
  readonly openedOutside: string[] = [];
  readonly notifications: string[] = [];
  readonly errorBoxes: string[] = [];
  readonly clipboard: string[] = [];
  /**
   * In the order of opening. `page` takes the first entry as the main window. Closed windows are
   * removed by `forget`.
   */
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
  /**
   * Filled when a browser page becomes ready. Entries stay after a page has closed, so its late
   * requests still find their sender.
   */
  readonly #pages = new Map<BrowserPage, PlayedPage>();
  /**
   * Until the app sets its rules, no headers are added and every permission is refused.
   */
  #headerRule: (request: OutgoingRequest) => Record<string, string> | null = () => null;
  #permissionRule: (request: PermissionRequest) => boolean | Promise<boolean> = () => false;
  #userDataDir: string;

  constructor(context: BrowserContext, filesDir: string, options: PlayedOptions) {
    this.context = context;
    this.#options = options;
    this.#userDataDir = join(options.appDataDir, 'Norv');
    // Comes after `#options` is set, because `#platform` reads it at once.
    this.platform = this.#platform(filesDir);
  }

  async prepare(bridge: string): Promise<void> {
    const { context } = this;
    // A page that passes through `#navigate` counts as one from the internet, which may not connect to this computer.
    await context.grantPermissions(['local-network-access']);
    // Playwright itself supplies the page and the frame of the call. The sender is therefore not
    // something that a page can state in its arguments.
    await context.exposeBinding('playedChannel', ({ page, frame }, kind, channel, args) =>
      this.#receive(page, frame, kind, channel, args),
    );
    await context.addInitScript(bridge);
    // Init scripts run in each new document before its own scripts, so the page finds this entry
    // at its first read.
    await context.addInitScript(() => {
      try {
        localStorage.setItem('norv.intro.seen', '1');
      } catch {
        // Frames without an origin have no storage.
      }
    });
    await context.route('**/*', (route) => this.#route(route));
    // Carries the synchronous calls. A dialog blocks the page's script until it is answered, the
    // message names the channel, and the accepted text is the answer as JSON. The question for the
    // bridge is answered here from the window's options, without a handler of the app.
    context.on('dialog', async (dialog) => {
      const page = dialog.page();
      // A dialog names its page but not its frame, so the main frame counts as the sender.
      const sender = page && this.#sender(page, page.mainFrame());
      const answer =
        dialog.message() === 'played:has-bridge'
          ? Boolean(page && this.#pages.get(page)?.options.bridgeScript)
          : this.#handlers.get(dialog.message())?.(sender, []);
      // `undefined` would give no JSON text, so a missing handler or result becomes `null`. The
      // page may close while the answer is on its way, which is not an error here.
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
    // Separators may lack a label, hence the `in` check. With equal labels the first one from the
    // top wins, and a submenu itself is not accepted.
    const entry = allEntries(this.menu).find((one) => 'label' in one && one.label === label);
    if (entry?.type !== 'item') throw new Error(`The menu has no entry "${label}".`);
    // As in a real menu, a click on a disabled entry does nothing. The test gets no error for it.
    if (entry.enabled !== false) entry.click();
  }

  /**
   * Calls the listeners in the order of their registration. `#on` stores a new array each time, so
   * a listener added during the loop is first called at the next event.
   */
  emit(event: string, ...args: unknown[]): void {
    for (const listener of this.#events.get(event) ?? []) listener(...(args as never[]));
  }

  /**
   * Puts a permission question to the app's rule without involving the browser. The defaults
   * describe a request from the main frame, and fields in `request` override them.
   */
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

  /**
   * Tells the app first, then closes the pages, then waits for the start to end. The timers have
   * `ref: false`, so they do not keep the test process alive.
   */
  async quit(): Promise<void> {
    if (!this.hasQuit) this.platform.app.quit();
    await Promise.race([
      // If the browser never confirms this, its own end after the last test closes the pages.
      this.context.close(),
      setTimeout(60_000, undefined, { ref: false }),
    ]);
    // A start that failed also counts as ended. Only one that is still pending after 150 seconds
    // gives `false` and then an error.
    const hasStarted = await Promise.race([
      this.started.then(() => true).catch(() => true),
      setTimeout(150_000, false, { ref: false }),
    ]);
    if (!hasStarted) throw new Error('The app has quit, but its start still waits for something.');
  }

  pageOf(page: BrowserPage): PlayedPage {
    const known = this.#pages.get(page);
    if (!known) throw new Error(`The app knows no page at ${page.url()}.`);
    return known;
  }

  /**
   * Returns the function with which the app registers its listeners for this one event.
   */
  #on(event: string): (listener: (...args: never[]) => void) => void {
    return (listener) => {
      this.#events.set(event, [...(this.#events.get(event) ?? []), listener]);
    };
  }

  #sender(page: BrowserPage, frame: Frame): Sender | null {
    const own = this.#pages.get(page);
    return own ? { page: own, isMainFrame: frame.parentFrame() === null, address: frame.url() } : null;
  }

  /**
   * Errors are returned as a value, so that the page's side of the bridge can raise them itself.
   * The `await` lies inside the `try`, which also catches rejected promises. Kinds other than
   * `request` get no value back, but still learn of an error.
   */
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
      // Uses the wording with which Electron reports a failed `invoke`.
      return { error: `Error invoking remote method '${channel}': ${error}` };
    }
  }

  /** Handles all requests of the browser, so that none leaves this computer. */
  async #route(route: Route): Promise<void> {
    const request = route.request();
    const { hostname, protocol } = new URL(request.url());
    // The addresses of files have no host name, so their protocol is checked first.
    if (protocol !== 'file:' && !['127.0.0.1', 'localhost', 'norvd.test'].includes(hostname)) {
      // A page that may leave for an outside address finds no server there.
      const isRefused = request.isNavigationRequest() && !this.#mayNavigate(route, request.url());
      return route.abort(isRefused ? 'aborted' : 'connectionrefused');
    }
    // Navigations take their own path and get no headers from the app's rule.
    if (request.isNavigationRequest()) return this.#navigate(route);
    // A request of a service worker belongs to no frame, and asking for one would throw. The rule
    // then sees no page, and `isMainFrame` is false because `undefined` is not `null`.
    const frame = request.serviceWorker() ? null : request.frame();
    const added = this.#headerRule({
      address: request.url(),
      page: frame ? (this.#pages.get(frame.page()) ?? null) : null,
      isMainFrame: frame?.parentFrame() === null,
      kind: ['xhr', 'fetch'].includes(request.resourceType()) ? 'data' : 'other',
    });
    // The given headers replace the whole set, so the original ones are repeated. The app's come
    // last and win over equal names.
    return route.continue(added ? { headers: { ...request.headers(), ...added } } : {});
  }

  /**
   * A request without a known frame or page is allowed. This is the case for a new popup, whose
   * first request can come before the page is registered.
   */
  #mayNavigate(route: Route, address: string): boolean {
    const frame = frameOf(route);
    const page = frame && this.#pages.get(frame.page());
    return !page || page.allows({ address, isMainFrame: frame.parentFrame() === null });
  }

  async #navigate(route: Route): Promise<void> {
    const request = route.request();
    if (!this.#mayNavigate(route, request.url())) return route.abort('aborted');
    // Other protocols and methods such as POST go on unchanged. Fetching and answering them here
    // is limited to plain GET requests.
    if (!/^https?:/.test(request.url()) || request.method() !== 'GET') return route.continue();
    // Follow redirects one by one, because the app decides about each of them.
    const response = await route.fetch({ maxRedirects: 0 }).catch(() => null);
    if (!response) return route.abort('connectionrefused').catch(() => {});
    // A 304 has no `location` and is delivered like a normal page.
    const next = response.status() >= 300 && response.status() < 400 && response.headers().location;
    if (!next) return route.fulfill({ response }).catch(() => {});
    const address = new URL(next, request.url()).href;
    if (!this.#mayNavigate(route, address)) return route.abort('aborted');
    // The redirect is replayed as a navigation of its own, which passes through `#route` again, so
    // the next hop is checked and fetched in the same way. `replace` keeps this intermediate page
    // out of the history.
    const body = `<script>location.replace(${JSON.stringify(address)})</script>`;
    return route.fulfill({ contentType: 'text/html', body });
  }

  /**
   * Serves both the windows that the app creates and the popups that a page opens. It returns at
   * once, while the browser page may still be on its way in `ready`.
   */
  addWindow(options: WindowOptions, ready: Promise<BrowserPage>): PlayedWindow {
    const page = new PlayedPage(this, options, ready, (opened) => this.#pages.set(opened, page));
    const window = new PlayedWindow(this, page);
    this.windows.push(window);
    // Panels start hidden and therefore do not take the focus.
    if (window.isVisible()) window.focus();
    // The window is already in `windows` here, so listeners can find it.
    this.emit('page', page);
    return window;
  }

  /**
   * Only a panel gets its own size. Other windows keep the viewport of the context.
   */
  async #newPage({ panel, width, height }: WindowOptions): Promise<BrowserPage> {
    const page = await this.context.newPage();
    if (panel) await page.setViewportSize({ width, height });
    return page;
  }

  /**
   * Called when the browser page has closed. The window must still be in the list, because an
   * index of -1 would make `splice` remove the last entry.
   */
  forget(window: PlayedWindow): void {
    if (this.focusedWindow === window) this.focusedWindow = null;
    this.windows.splice(this.windows.indexOf(window), 1);
    // While quitting, the windows close as a consequence of it, so the app is not told again.
    if (this.windows.length === 0 && !this.hasQuit) this.emit('all windows closed');
  }

  #platform(filesDir: string): Platform {
    const { name = 'linux', packaged = false, version = VERSION, rootDir, appDataDir } = this.#options;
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
        // The app is always the first instance. A test plays a second start with `emit('second
        // start')`.
        lockInstance: () => true,
        registerScheme: notUsed,
        ready: async () => {},
        setDockIcon: notUsed,
        focus: notUsed,
        quit: () => {
          if (this.hasQuit) return;
          // Set before the event, so that a listener that calls `quit` again returns at once and
          // the event is not repeated.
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
        // Returns the window synchronously, although its browser page is created later. Methods
        // such as `load` wait for it through `ready`.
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
        // The three kinds of channels share one map, so a name stands for one handler and a later
        // registration replaces the earlier one.
        onRequest: (channel, handler) => void this.#handlers.set(channel, handler),
        onSynchronous: (channel, handler) => void this.#handlers.set(channel, handler),
        onMessage: (channel, handler) => void this.#handlers.set(channel, handler),
      },
      cookies: {
        // Playwright counts `expires` in seconds and a `Date` in milliseconds: 1,700,000,000,000
        // becomes 1,700,000,000. The value -1 makes a cookie that lasts as long as the session.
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
        // Cookies are not separated by port, so only the host name of the origin matters.
        remove: (origin, name) => this.context.clearCookies({ name, domain: new URL(origin).hostname }),
      },
      dialogs: {
        ask: (_window, question, signal) => this.#ask(question, signal),
        showError: (title, text) => void this.errorBoxes.push(`${title}: ${text}`),
        // Answers at once with `chosenFolder`, so a test sets that before the app asks. Its
        // default `null` is what the app gets when nothing was chosen.
        chooseFolder: async (_window, question) => {
          this.folderQuestions.push(question);
          return this.chosenFolder;
        },
      },
      shortcuts: {
        register: (shortcut, action) => {
          // A taken shortcut is refused and leaves the map as it was.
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
        // Bytes 1 to 3 of a PNG file are the letters "PNG". The image itself is not recorded.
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
        // Fixed, so that tests can calculate the position of a panel.
        workAreaAtPointer: () => ({ x: 0, y: 0, width: 1440, height: 900 }),
      },
      setMenu: (menu) => {
        this.menu = menu;
      },
      loadUpdater: async () => this.updater,
    };
  }

  /**
   * Adds a dialog to `dialogs` and stays pending until the test answers or the signal aborts.
   * Answered dialogs remain in the list with `isOpen` false.
   */
  #ask(question: Question, signal?: AbortSignal): Promise<number> {
    return new Promise((resolve) => {
      const close = (answer: number) => {
        dialog.isOpen = false;
        resolve(answer);
      };
      const dialog: OpenDialog = {
        ...question,
        isOpen: true,
        // With the buttons `['Ja', 'Nein']`, `answer('Nein')` resolves to 1. The label must match
        // exactly, as an unknown one gives -1.
        answer: (button) => close(question.buttons.indexOf(button)),
      };
      // An abort after an answer changes nothing for the app, because a promise settles only once.
      signal?.addEventListener('abort', () => close(question.cancelButton));
      this.dialogs.push(dialog);
    });
  }
}

/**
 * Each submenu is followed directly by its own entries, so the order is that of reading the open
 * menu from the top.
 */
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

/**
 * Installs nothing. It notes the calls of the app, and a test plays the progress of an update by
 * calling `emit`.
 */
class PlayedUpdater {
  channel = '';
  checks = 0;
  hasInstalled = false;
  /**
   * Does nothing until the app registers. `onEvent` replaces it, so only the latest listener is
   * called.
   */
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
