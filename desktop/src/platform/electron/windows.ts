/*
 * Wraps Electron's windows and web contents in the objects that the rest of the app works with.
 * Two weak maps hold one wrapper per Electron object, so `windowOf` and `pageOf` return the same
 * wrapper however an object is reached: by creation, focus, an event or a message. Wrappers should
 * therefore be made only through these two functions. Windows come either from `createWindow` or
 * from a page, in which case the page's open rule supplies the options and `onWindowOpened` hands
 * over the finished window.
 */
import { BrowserWindow, type WebContents, type WebFrameMain } from 'electron';
import type {
  AppWindow,
  KeyInput,
  Navigation,
  Page,
  Rectangle,
  Sender,
  WindowOpenRequest,
  WindowOptions,
} from '../index.ts';
import { toElectronOptions } from './window-options.ts';

/**
 * The keys are weak, so an entry doesn't keep a closed window in memory.
 */
const windows = new WeakMap<BrowserWindow, ElectronWindow>();

export function windowOf(window: BrowserWindow): ElectronWindow {
  const known = windows.get(window);
  if (known) return known;
  const made = new ElectronWindow(window);
  windows.set(window, made);
  return made;
}

/** Unwraps a window for Electron's own calls. */
export function electronWindow(window: AppWindow | null): BrowserWindow | null {
  // A destroyed window also gives null, because Electron throws when one is used. Callers then go
  // on without a parent window.
  return window instanceof ElectronWindow && !window.isDestroyed() ? window.window : null;
}

class ElectronWindow implements AppWindow {
  readonly window: BrowserWindow;
  readonly page: Page;

  constructor(window: BrowserWindow) {
    this.window = window;
    // If an `onPage` listener has already seen these contents, this finds the same page object,
    // with the rules set on it.
    this.page = pageOf(window.webContents);
  }

  /**
   * These fields are set up before the constructor's body assigns `window`. That works because the
   * functions read `this.window` only when they are called.
   */
  isDestroyed = () => this.window.isDestroyed();
  isVisible = () => this.window.isVisible();
  isFocused = () => this.window.isFocused();
  isFullScreen = () => this.window.isFullScreen();
  show = () => this.window.show();
  showInactive = () => this.window.showInactive();
  hide = () => this.window.hide();
  focus = () => this.window.focus();
  close = () => this.window.close();
  destroy = () => this.window.destroy();
  setBounds = (bounds: Rectangle) => this.window.setBounds(bounds);

  restore(): void {
    if (this.window.isMinimized()) this.window.restore();
  }

  ignoreMouse(ignore: boolean): void {
    // `forward` has an effect only while `ignore` is true.
    this.window.setIgnoreMouseEvents(ignore, { forward: true });
  }

  onClosed(listener: () => void): void {
    this.window.on('closed', listener);
  }

  onFullScreenChange(listener: () => void): void {
    this.window.on('enter-full-screen', listener);
    this.window.on('leave-full-screen', listener);
  }
}

export function createWindow(options: WindowOptions): ElectronWindow {
  const window = new BrowserWindow(toElectronOptions(options));
  // `toElectronOptions` has created the window hidden in this case, so this line is what makes it
  // appear. `once` keeps a later event from showing it again after it was hidden.
  if (options.showWhenReady) window.once('ready-to-show', () => window.show());
  if (options.panel) {
    // The constructor's `alwaysOnTop` can't name a level. This raises the panel from the default
    // level to a higher one.
    window.setAlwaysOnTop(true, 'screen-saver');
    // Without the option the app's icon would vanish from the dock for a moment.
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
  }
  return windowOf(window);
}

const pages = new WeakMap<WebContents, ElectronPage>();

/** There is one object per page, so that pages can be compared. */
export function pageOf(contents: WebContents): ElectronPage {
  const known = pages.get(contents);
  if (known) return known;
  const page = new ElectronPage(contents);
  pages.set(contents, page);
  return page;
}

/** The sender of a message; null if its frame no longer exists, because it can't be checked then. */
export function senderOf(contents: WebContents, frame: WebFrameMain | null): Sender | null {
  // The address comes from the frame and not from the page, because an embedded frame can show
  // another document than the main frame. Only the main frame has no parent.
  return frame && { page: pageOf(contents), isMainFrame: frame.parent === null, address: frame.url };
}

class ElectronPage implements Page {
  readonly contents: WebContents;
  /** The options of the windows that are being opened, in order. */
  readonly #opening: WindowOptions[] = [];

  constructor(contents: WebContents) {
    this.contents = contents;
  }

  isDestroyed(): boolean {
    return this.contents.isDestroyed();
  }

  isLoading(): boolean {
    return this.contents.isLoading();
  }

  address(): string {
    return this.contents.getURL();
  }

  load(address: string): Promise<void> {
    return ignoringReplacement(this.contents.loadURL(address));
  }

  loadFile(path: string): Promise<void> {
    return ignoringReplacement(this.contents.loadFile(path));
  }

  send(channel: string, value?: unknown): void {
    this.contents.send(channel, value);
  }

  async setFragment(fragment: string): Promise<void> {
    // `JSON.stringify` turns the fragment into a quoted literal, so a quotation mark in it can't
    // end the string: `a"b` becomes `"a\"b"`. The document stays the same, so `onNewDocument`
    // listeners are not called.
    await this.contents.executeJavaScript(`location.hash = ${JSON.stringify(fragment)}`);
  }

  insertCss(css: string): Promise<string> {
    return this.contents.insertCSS(css);
  }

  removeCss(key: string): Promise<void> {
    return this.contents.removeInsertedCSS(key);
  }

  paste(): void {
    this.contents.paste();
  }

  setWindowOpenRule(rule: (request: WindowOpenRequest) => WindowOptions | null): void {
    this.contents.setWindowOpenHandler(({ url, frameName, referrer }) => {
      const options = rule({ address: url, frameName, referrer: referrer.url });
      if (!options) return { action: 'deny' };
      // Keeps the options for `onWindowOpened`, because Electron's later event carries only its
      // own version of them. Refused requests return before this and leave no entry that would
      // shift the order.
      this.#opening.push(options);
      return { action: 'allow', overrideBrowserWindowOptions: toElectronOptions(options) };
    });
  }

  onWindowOpened(listener: (window: AppWindow, options: WindowOptions) => void): void {
    this.contents.on('did-create-window', (window) => {
      // Takes the oldest entry: if the rule allowed A and then B, the first window created gets
      // A's options. Each call removes an entry, so a second listener on the same page would find
      // the queue empty or take the next window's options.
      const options = this.#opening.shift();
      if (options) listener(windowOf(window), options);
    });
  }

  onNavigate(listener: (navigation: Navigation) => boolean): void {
    // Serves both events below. With several listeners, a single false is enough to cancel.
    const ask = (event: { url: string; isMainFrame: boolean; preventDefault: () => void }) => {
      if (!listener({ address: event.url, isMainFrame: event.isMainFrame })) event.preventDefault();
    };
    // Fires for embedded frames too, which is why the listener is told whether it is the main one.
    this.contents.on('will-frame-navigate', ask);
    this.contents.on('will-redirect', ask);
  }

  onNewDocument(listener: () => void): () => void {
    const tell = ({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) => {
      if (isMainFrame && !isSameDocument) listener();
    };
    this.contents.on('did-start-navigation', tell);
    return () => this.contents.off('did-start-navigation', tell);
  }

  onDocumentReady(listener: () => void): void {
    this.contents.on('dom-ready', listener);
  }

  onLoaded(listener: () => void): () => void {
    this.contents.on('did-finish-load', listener);
    return () => this.contents.off('did-finish-load', listener);
  }

  onKey(listener: (key: KeyInput) => boolean): void {
    this.contents.on('before-input-event', (event, { type, key, code, shift, alt, control, meta }) => {
      // Electron types `type` as a plain string; everything except `keyUp` is passed on as
      // `keyDown`.
      const input: KeyInput = {
        type: type === 'keyUp' ? 'keyUp' : 'keyDown',
        key,
        code,
        shift,
        alt,
        control,
        meta,
      };
      if (listener(input)) event.preventDefault();
    });
  }

  onConsole(listener: (line: string) => void): void {
    this.contents.on('console-message', ({ message }) => listener(message));
  }

  onGone(listener: () => void): () => void {
    // Both events can occur for one page, first the lost process and later the destruction, so the
    // listener has to cope with a second call.
    this.contents.on('render-process-gone', listener);
    this.contents.on('destroyed', listener);
    return () => {
      this.contents.off('render-process-gone', listener);
      this.contents.off('destroyed', listener);
    };
  }

  neverHoldUp(): void {
    // For this event, `preventDefault` means to leave the page although it asks to stay.
    this.contents.on('will-prevent-unload', (event) => event.preventDefault());
  }
}

/** Ignores the rejection of a load that was replaced by a newer one. */
async function ignoringReplacement(load: Promise<void>): Promise<void> {
  try {
    await load;
  } catch (error) {
    // Other failures, such as a refused connection, still reach the caller of `load` or
    // `loadFile`.
    if ((error as { code?: string }).code !== 'ERR_ABORTED') throw error;
  }
}
