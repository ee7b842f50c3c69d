/**
 * The interface between the desktop app and the system. `electron/` implements it with Electron, and the tests with
 * Chromium. An implementation only translates calls. All decisions, such as which window opens, who may call a
 * channel and what a page may do, are made outside it, so that they can be tested.
 */
export interface Platform {
  readonly name: PlatformName;
  readonly app: AppHost;
  readonly windows: Windows;
  readonly channels: ChannelHost;
  readonly cookies: Cookies;
  readonly dialogs: Dialogs;
  readonly shortcuts: Shortcuts;
  readonly power: Power;
  readonly clipboard: Clipboard;
  readonly keyStore: KeyStore;
  readonly system: SystemServices;
  setMenu(menu: readonly MenuEntry[]): void;
  /** Loads the platform's updater. Rejects where there is none. */
  loadUpdater(): Promise<Updater>;
}

export type PlatformName = 'darwin' | 'win32' | 'linux';

/** The app's process and its folders on this computer. */
export interface AppHost {
  /** Whether this is an installed app; otherwise it is a development build. */
  readonly packaged: boolean;
  readonly version: string;
  /** The folder of the installation: `server/dist`, `web/dist` and, in a release, `runtime/` lie in it. */
  readonly rootDir: string;
  /** The folder with the app's own built files: bridge script, start page and icon. */
  readonly filesDir: string;
  /** The folder for the data of all apps, in which each app has one of its own. */
  readonly appDataDir: string;
  /** The person's folder for documents, which may lie on another disk than the home folder. */
  readonly documentsDir: string;
  userDataDir(): string;
  /** Call this before anything reads the folder. */
  setUserDataDir(path: string): void;
  setName(name: string): void;
  /** The arguments that the process was started with. */
  readonly startArguments: readonly string[];
  /** False when another instance runs. That one gets the arguments of this start through `onSecondStart`. */
  lockInstance(): boolean;
  registerScheme(scheme: string): void;
  /** Resolves once windows can be created. */
  ready(): Promise<void>;
  setDockIcon(path: string): void;
  /** Brings the whole app to the front. */
  focus(): void;
  /** Asks the app to quit, which calls the `onQuit` listeners. */
  quit(): void;
  onQuit(listener: () => void): void;
  onSecondStart(listener: (startArguments: readonly string[]) => void): void;
  onOpenLink(listener: (address: string) => void): void;
  /** Called when the app is activated, for example by a click on its icon in the dock. */
  onActivate(listener: () => void): void;
  onAllWindowsClosed(listener: () => void): void;
}

export interface Windows {
  create(options: WindowOptions): AppWindow;
  /** The window of this app that has the focus; null while another app is in front. */
  focused(): AppWindow | null;
  /** Called for the page of every window, also of those that pages open, before it loads anything. */
  onPage(listener: (page: Page) => void): void;
  /**
   * Sets the rule that decides what pages may use. The platform calls it with the kind `request` when a page asks for a
   * permission, and with `check` to find out whether a page has one. A `check` needs its answer at once: a promise counts
   * as a refusal.
   */
  setPermissionRule(rule: (request: PermissionRequest) => boolean | Promise<boolean>): void;
  /** Adds headers to requests over `http:` and `ws:`, of all windows. Null adds none. */
  setHeaderRule(rule: (request: OutgoingRequest) => Record<string, string> | null): void;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  title?: string;
  icon?: string;
  backgroundColor?: string;
  /** Shows the window as soon as it has something to draw. Without it the window shows at once. */
  showWhenReady?: boolean;
  /** The position of the Mac's window controls in a window without a title bar. Ignored on other systems. */
  insetControls?: { x: number; y: number };
  hideMenuBar?: boolean;
  /** The script that gives the page its bridge. Without it the page has none. */
  bridgeScript?: string;
  spellcheck?: boolean;
  pdfViewer?: boolean;
  /** A transparent panel that floats over everything, has no frame and stays hidden until it is shown. */
  panel?: boolean;
}

export interface AppWindow {
  readonly page: Page;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isFullScreen(): boolean;
  show(): void;
  /** Shows the window and leaves the focus where it is. */
  showInactive(): void;
  hide(): void;
  /** Shows a minimised window again. */
  restore(): void;
  focus(): void;
  close(): void;
  /** Closes without asking the page. */
  destroy(): void;
  setBounds(bounds: Rectangle): void;
  /** If true, clicks go to the windows below, but the page still gets the pointer's movements. */
  ignoreMouse(ignore: boolean): void;
  onClosed(listener: () => void): void;
  onFullScreenChange(listener: () => void): void;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The page in a window. There is one object per page, so pages can be compared with `===`. */
export interface Page {
  isDestroyed(): boolean;
  isLoading(): boolean;
  /** The address of the main frame's document; empty before the first. */
  address(): string;
  /**
   * Resolves when the page has loaded, or when a newer load has replaced this one. Rejects when it can't be loaded.
   * None of the `onNavigate` listeners is asked, except about redirects.
   */
  load(address: string): Promise<void>;
  loadFile(path: string): Promise<void>;
  send(channel: string, value?: unknown): void;
  /** Sets the fragment of the document's address. */
  setFragment(fragment: string): Promise<void>;
  /** Returns the key for `removeCss`. */
  insertCss(css: string): Promise<string>;
  removeCss(key: string): Promise<void>;
  /** Pastes into the frame that has the focus. */
  paste(): void;
  /** Replaces the rule for windows that the page opens. Without a rule none opens. */
  setWindowOpenRule(rule: (request: WindowOpenRequest) => WindowOptions | null): void;
  /** Called for each window that the rule allowed, with the options that it gave. */
  onWindowOpened(listener: (window: AppWindow, options: WindowOptions) => void): void;
  /** Called before a navigation or redirect that the page itself causes. False cancels it. */
  onNavigate(listener: (navigation: Navigation) => boolean): void;
  /**
   * Called when the main frame begins to load another document, and not for a change of the fragment. Returns the function
   * that ends the subscription.
   */
  onNewDocument(listener: () => void): () => void;
  /** Called when the main frame's document is parsed. */
  onDocumentReady(listener: () => void): void;
  /** Returns the function that ends the subscription. */
  onLoaded(listener: () => void): () => void;
  /** Called before the menu and the page see a key. True withholds it from both. */
  onKey(listener: (key: KeyInput) => boolean): void;
  onConsole(listener: (line: string) => void): void;
  /**
   * Called when the page's process ends unexpectedly, and when the page is destroyed. Returns the function that ends the
   * subscription.
   */
  onGone(listener: () => void): () => void;
  /** Ignores pages that ask not to be left. */
  neverHoldUp(): void;
}

export interface WindowOpenRequest {
  address: string;
  frameName: string;
  /** Empty when the page sends none. */
  referrer: string;
}

export interface Navigation {
  address: string;
  isMainFrame: boolean;
}

export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  shift: boolean;
  alt: boolean;
  control: boolean;
  meta: boolean;
}

export interface PermissionRequest {
  kind: 'request' | 'check';
  /** The platform's name, such as `media`, `notifications` or `clipboard-read`. */
  permission: string;
  /** Null for a request of no page, such as a worker's. */
  page: Page | null;
  isMainFrame: boolean;
  /** The address of the document that asks, or its origin when the platform knows no more. */
  address: string;
  /** For the permission `media`, the requested devices. */
  media: readonly ('microphone' | 'camera')[];
}

export interface OutgoingRequest {
  address: string;
  page: Page | null;
  /** Also false if the platform doesn't know. */
  isMainFrame: boolean;
  /** `data` is a request of the page's own code. */
  kind: 'data' | 'socket' | 'other';
}

/** The frame that sent a message. Read when the message arrives, because a frame can navigate away at any time. */
export interface Sender {
  readonly page: Page;
  readonly isMainFrame: boolean;
  /** The address of the frame's document. */
  readonly address: string;
}

/** Receives messages from pages. The sender is null if its frame no longer exists. */
export interface ChannelHost {
  /** The page waits for the answer. A rejection reaches it with the platform's prefix before the message. */
  onRequest(channel: string, handler: (sender: Sender | null, args: unknown[]) => Promise<unknown>): void;
  /** The page is blocked until it has the answer. */
  onSynchronous(channel: string, handler: (sender: Sender | null, args: unknown[]) => unknown): void;
  onMessage(channel: string, handler: (sender: Sender | null, args: unknown[]) => void): void;
}

interface Cookies {
  /** Pages can't read the cookie, and other sites don't send it. Without `expires` it ends with the app. */
  set(cookie: { origin: string; name: string; value: string; expires?: Date }): Promise<void>;
  remove(origin: string, name: string): Promise<void>;
}

interface Dialogs {
  /**
   * Resolves to the number of the pressed button. The dialog belongs to the window, if there is one. The signal closes
   * it, as far as the system can.
   */
  ask(window: AppWindow | null, question: Question, signal?: AbortSignal): Promise<number>;
  /** Shows a text that the person can only close. */
  showError(title: string, text: string): void;
  /** Resolves to the folder's path, or null when the person cancels. */
  chooseFolder(window: AppWindow | null, options: FolderQuestion): Promise<string | null>;
}

export interface Question {
  kind: 'warning' | 'info';
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The button that Enter presses. */
  defaultButton: number;
  /** The answer when the dialog is dismissed. */
  cancelButton: number;
}

export interface FolderQuestion {
  title: string;
  message: string;
  button: string;
  start: string;
}

/** Keyboard shortcuts that work in every program, in Electron's notation. */
interface Shortcuts {
  /** Registers a shortcut. False if another program uses it, or if it is invalid. */
  register(shortcut: string, action: () => void): boolean;
  release(shortcut: string): void;
}

interface Power {
  isOnBattery(): boolean;
  onBatteryChange(listener: (onBattery: boolean) => void): void;
  onLockChange(listener: (locked: boolean) => void): void;
  onWake(listener: () => void): void;
}

interface Clipboard {
  writeText(text: string): Promise<void>;
  /** Writes a picture to the clipboard. False if the bytes are not a valid picture. */
  writePng(bytes: Uint8Array): Promise<boolean>;
}

/** The system's own encryption of small secrets. */
export interface KeyStore {
  canEncrypt(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

interface SystemServices {
  prefersDark(): boolean;
  /** Opens an address in the system's browser or mail program. Check its scheme before calling this. */
  openOutside(address: string): void;
  openFolder(path: string): void;
  showInFolder(path: string): void;
  /** Shows a notification, where the system has any. */
  notify(title: string, body: string): void;
  /** Asks for the system's own consent. Only the Mac has one; elsewhere this is true. */
  askMediaAccess(device: 'microphone' | 'camera'): Promise<boolean>;
  /** The free area of the display with the mouse pointer. */
  workAreaAtPointer(): Rectangle;
}

export interface Updater {
  /**
   * Called once before the first check. `feed` is the folder with the releases and a list per channel. Updates are
   * downloaded as soon as they are found, and never to an older version.
   */
  configure(options: { feed: string; channel: 'latest' | 'beta' }): void;
  check(): Promise<void>;
  /** Quits the app and installs the downloaded update. */
  install(): void;
  onEvent(listener: (event: UpdateEvent) => void): void;
}

export type UpdateEvent =
  | { type: 'available' | 'downloaded'; version: string | null }
  | { type: 'none' }
  | { type: 'progress'; percent: number }
  | { type: 'error'; error: Error };

/** Actions and submenus that the platform provides, with its own texts and shortcuts. */
type MenuRole =
  | 'appMenu'
  | 'fileMenu'
  | 'editMenu'
  | 'windowMenu'
  | 'reload'
  | 'forceReload'
  | 'toggleDevTools'
  | 'resetZoom'
  | 'zoomIn'
  | 'zoomOut'
  | 'togglefullscreen';

export type MenuEntry =
  | { type: 'separator' }
  | { type: 'role'; role: MenuRole; label?: string }
  | { type: 'menu'; label: string; role?: 'help'; entries: readonly MenuEntry[] }
  | { type: 'item'; label: string; enabled?: boolean; checked?: boolean; click: () => void };
