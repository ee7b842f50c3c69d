/** The app's windows and pages on the platform for tests. Each window is a page of Chromium. */
import { pathToFileURL } from 'node:url';
import type { Page as BrowserPage } from 'playwright-core';
import type {
  AppWindow,
  KeyInput,
  Navigation,
  Page,
  Rectangle,
  WindowOpenRequest,
  WindowOptions,
} from '../../desktop/src/platform/index.ts';
import type { PlayedApp } from './platform.ts';

/**
 * Keeps the state of a window in plain fields, while Chromium shows nothing of it. The focus lies
 * in the app's `focusedWindow`, so that at most one window has it. Closing runs through the page,
 * whose `close` event ends the window.
 */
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

  /**
   * Called by a test in place of the system. Listeners are told even if the state stays the same,
   * and read the new one with `isFullScreen`.
   */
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
  /**
   * Unlike `show`, leaves the focus where it is.
   */
  showInactive = () => {
    this.#isVisible = true;
  };
  hide = () => {
    this.#isVisible = false;
    // No other window receives the focus. If one should have it, the app has to focus it itself.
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
  /**
   * Waits for the browser page, so closing a window that is still opening works too. `isDestroyed`
   * turns true only with the browser's `close` event, not with this call.
   */
  close = () => void this.page.ready.then((page) => page.close());
  /**
   * Field initializers run from top to bottom, so this line must stay below `close`.
   */
  destroy = this.close;
  onClosed = (listener: () => void) => void this.page.onGone(listener);
  onFullScreenChange = (listener: () => void) => void this.#fullScreenListeners.push(listener);
}

/**
 * Wraps a browser page that may not exist yet. Methods that need it wait for `ready`, while
 * listeners and rules can be registered at once. The app's rules decide here about navigations,
 * keys and popups.
 */
export class PlayedPage implements Page {
  readonly ready: Promise<BrowserPage>;
  readonly options: WindowOptions;
  #page: BrowserPage | null = null;
  #isGone = false;
  #isLoading = false;
  /**
   * The address that the app itself loaded last. `allows` lets it pass without asking the
   * listeners.
   */
  #expected: string | null = null;
  #openRule: (request: WindowOpenRequest) => WindowOptions | null = () => null;
  /**
   * Decisions about popups that have been announced but have not appeared yet, oldest first.
   */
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
    // Everything is attached before `ready` resolves, so whoever waits for it cannot miss a popup
    // or the closing of the page.
    this.ready = ready.then(async (page) => {
      this.#page = page;
      register(page);
      page.on('close', () => {
        // Set first, so that listeners already see a destroyed page. The window leaves the app's
        // list after them, so they can still find it there.
        this.#isGone = true;
        const window = app.windows.find((one) => one.page === this);
        for (const listener of this.#gone) listener();
        if (window) app.forget(window);
      });
      const session = await app.context.newCDPSession(page);
      await session.send('Page.enable');
      // This event brings the address and the frame name for the app's rule. The decision waits in
      // `#allowed` for the `popup` event that brings the page.
      session.on('Page.windowOpen', ({ url, windowName }) => {
        const allowed = this.#openRule({ address: url, frameName: windowName, referrer: '' });
        // A refusal is queued as well. Without it, the next popup would receive the decision of
        // another one.
        this.#allowed.push(allowed ?? REFUSED);
      });
      page.on('popup', (popup) => {
        // A popup without a decision counts as refused.
        const allowed = this.#allowed.shift() ?? REFUSED;
        if (allowed === REFUSED) return void popup.close();
        // The app hears of the new page through the `page` event first, and then through the
        // listeners for opened windows.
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
    // `map` calls every listener, even after one has handled the key. `some` would stop at the
    // first.
    return this.#keys.map((listener) => listener({ ...input, ...key })).includes(true);
  }

  /** Returns whether the app allows a navigation. Its own navigations are always allowed. */
  allows(navigation: Navigation): boolean {
    if (navigation.isMainFrame && navigation.address === this.#expected) return true;
    // Without listeners the list is empty and `every` returns true, so the navigation is allowed.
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
      // Skipped when a newer load interrupts this one, since the page is then still loading.
      this.#isLoading = false;
    } catch (error) {
      // Ignore errors of a load that was replaced by a newer one.
      if (!this.#isGone && !/interrupted|ERR_ABORTED|detached/.test(String(error))) throw error;
    }
  }

  loadFile = (path: string) => this.load(pathToFileURL(path).href);

  /**
   * Arrives in the page as a DOM event with the prefix `played:`. Before the browser page exists,
   * or when it closes meanwhile, the message is dropped silently.
   */
  send(channel: string, value?: unknown): void {
    this.#page
      ?.evaluate(([name, detail]) => void dispatchEvent(new CustomEvent(`played:${name}`, { detail })), [
        channel,
        value,
      ] as const)
      .catch(() => {});
  }

  /**
   * A changed hash does not load a new document, so the page keeps its state.
   */
  async setFragment(fragment: string): Promise<void> {
    await (await this.ready).evaluate((hash) => {
      location.hash = hash;
    }, fragment);
  }

  async insertCss(css: string): Promise<string> {
    const key = `sheet-${Math.random()}`;
    await (await this.ready).evaluate(
      ([text, name]) => {
        // The sheet carries its key as an extra property, by which `removeCss` finds it. Adopted
        // sheets belong to the document and are gone after a navigation.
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
  /**
   * Returns a function that removes the listener, which `onDocumentReady` does not, although both
   * use the same event.
   */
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

  /**
   * Registers as soon as the browser page is ready. The returned function removes the listener
   * from that page and does nothing while there is none.
   */
  #listen(event: 'domcontentloaded' | 'load', listener: () => void): () => void {
    void this.ready.then((page) => page.on(event as 'load', listener));
    return () => void this.#page?.off(event as 'load', listener);
  }
}

/** The options of a window that the app has refused. */
const REFUSED: WindowOptions = { width: 0, height: 0 };
