/*
 * Builds the platform object through which the rest of the desktop app reaches Electron. Calls go
 * out to Electron's modules with their options renamed or reshaped. Events come back with raw
 * windows, web contents and frames replaced by the wrappers from `windows.ts`, which are shared
 * per object and so can be compared. Permission, header and channel decisions are left to rules
 * and handlers passed in from outside; the code here prepares their input and turns their result
 * into the answer Electron expects.
 */
import { dirname, join } from 'node:path';
import {
  app,
  BrowserWindow,
  ClipboardItem,
  clipboard,
  dialog,
  globalShortcut,
  ipcMain,
  Menu,
  type MenuItemConstructorOptions,
  Notification,
  nativeImage,
  nativeTheme,
  powerMonitor,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
} from 'electron';
import type {
  AppHost,
  ChannelHost,
  MenuEntry,
  OutgoingRequest,
  PermissionRequest,
  Platform,
  PlatformName,
  Windows,
} from '../index.ts';
import { loadUpdater } from './updater.ts';
import { createWindow, electronWindow, pageOf, senderOf, windowOf } from './windows.ts';

/** Implements the platform with Electron. It only translates calls and makes no decisions. */
export function electronPlatform(): Platform {
  return {
    name: process.platform as PlatformName,
    app: appHost(),
    windows: windows(),
    channels: channels(),
    cookies: {
      async set({ origin, name, value, expires }) {
        // Electron counts the expiry in seconds and `Date` in milliseconds, so 1,700,000,000,000
        // becomes 1,700,000,000. Without `expires` the field is left out, which makes it a session
        // cookie.
        await session.defaultSession.cookies.set({
          url: origin,
          name,
          value,
          httpOnly: true,
          secure: origin.startsWith('https:'),
          sameSite: 'strict',
          ...(expires && { expirationDate: expires.getTime() / 1000 }),
        });
      },
      remove: (origin, name) => session.defaultSession.cookies.remove(origin, name),
    },
    dialogs: {
      async ask(window, { kind, defaultButton, cancelButton, buttons, ...texts }, signal) {
        // `texts` holds what remains of the question, `message` and `detail`, which Electron calls
        // by the same names. The buttons are copied because the question's list is read-only.
        const options: Electron.MessageBoxOptions = {
          ...texts,
          type: kind,
          buttons: [...buttons],
          defaultId: defaultButton,
          cancelId: cancelButton,
          noLink: true,
          signal,
        };
        // Null for a missing or destroyed window. The dialog then opens without a parent, because
        // Electron's call has no place for a null window.
        const parent = electronWindow(window);
        const answer = await (parent
          ? dialog.showMessageBox(parent, options)
          : dialog.showMessageBox(options));
        return answer.response;
      },
      showError: (title, text) => dialog.showErrorBox(title, text),
      async chooseFolder(window, { title, message, button, start }) {
        const options: Electron.OpenDialogOptions = {
          title,
          message,
          buttonLabel: button,
          defaultPath: start,
          properties: ['openDirectory', 'createDirectory'],
        };
        const parent = electronWindow(window);
        const answer = await (parent
          ? dialog.showOpenDialog(parent, options)
          : dialog.showOpenDialog(options));
        // An empty selection counts as cancelled, so the caller gets either a path or null.
        return answer.canceled ? null : (answer.filePaths[0] ?? null);
      },
    },
    shortcuts: {
      register(shortcut, action) {
        try {
          return globalShortcut.register(shortcut, action);
        } catch {
          // Electron throws for a text that is no shortcut.
          return false;
        }
      },
      release: (shortcut) => globalShortcut.unregister(shortcut),
    },
    power: {
      isOnBattery: () => powerMonitor.isOnBatteryPower(),
      onBatteryChange(listener) {
        // These events report changes only. The state at the start has to come from `isOnBattery`.
        powerMonitor.on('on-battery', () => listener(true));
        powerMonitor.on('on-ac', () => listener(false));
      },
      onLockChange(listener) {
        powerMonitor.on('lock-screen', () => listener(true));
        powerMonitor.on('unlock-screen', () => listener(false));
      },
      onWake: (listener) => void powerMonitor.on('resume', listener),
    },
    clipboard: {
      writeText: (text) => clipboard.writeText(text),
      async writePng(bytes) {
        // Decoding serves only as a test: bytes that Electron can't read give an empty image.
        // Returning here leaves the clipboard's present content untouched.
        if (nativeImage.createFromBuffer(Buffer.from(bytes)).isEmpty()) return false;
        const picture = new Blob([new Uint8Array(bytes)], { type: 'image/png' });
        await clipboard.write([new ClipboardItem({ 'image/png': picture })]);
        return true;
      },
    },
    keyStore: {
      canEncrypt: () => safeStorage.isEncryptionAvailable(),
      encrypt: (text) => safeStorage.encryptString(text),
      // Electron decrypts only a `Buffer`, while the interface passes any `Uint8Array`.
      decrypt: (bytes) => safeStorage.decryptString(Buffer.from(bytes)),
    },
    system: {
      prefersDark: () => nativeTheme.shouldUseDarkColors,
      openOutside: (address) => reportFailure(shell.openExternal(address)),
      openFolder: (path) => reportFailure(shell.openPath(path)),
      showInFolder: (path) => shell.showItemInFolder(path),
      notify(title, body) {
        if (Notification.isSupported()) new Notification({ title, body }).show();
      },
      // Outside macOS the left side is already true, so the system call, which exists only there,
      // is not reached.
      askMediaAccess: async (device) =>
        process.platform !== 'darwin' || systemPreferences.askForMediaAccess(device),
      workAreaAtPointer: () => screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).workArea,
    },
    setMenu: (menu) => Menu.setApplicationMenu(Menu.buildFromTemplate(menu.map(toMenuItem))),
    loadUpdater,
  };
}

function appHost(): AppHost {
  // A development build finds the root two folders up: from `/work/desktop/dist` it gets `/work`.
  const filesDir = __dirname;
  return {
    packaged: app.isPackaged,
    version: app.getVersion(),
    // The packaged app carries a release of the daemon; a development build lies in the checkout.
    rootDir: app.isPackaged ? join(process.resourcesPath, 'norvd') : dirname(dirname(filesDir)),
    filesDir,
    appDataDir: app.getPath('appData'),
    documentsDir: app.getPath('documents'),
    // A function and not a value like its neighbours, because `setUserDataDir` can change the path
    // after this object is made.
    userDataDir: () => app.getPath('userData'),
    setUserDataDir: (path) => app.setPath('userData', path),
    setName: (name) => app.setName(name),
    startArguments: process.argv.slice(1),
    lockInstance: () => app.requestSingleInstanceLock(),
    registerScheme: (scheme) => void app.setAsDefaultProtocolClient(scheme),
    ready: () => app.whenReady(),
    setDockIcon: (path) => app.dock?.setIcon(path),
    focus: () => app.focus({ steal: true }),
    quit: () => app.quit(),
    onQuit: (listener) => void app.on('before-quit', listener),
    onSecondStart: (listener) =>
      void app.on('second-instance', (_event, startArguments) => listener(startArguments)),
    onOpenLink: (listener) =>
      void app.on('open-url', (event, address) => {
        // Tells Electron that the app handles the link itself.
        event.preventDefault();
        listener(address);
      }),
    onActivate: (listener) => void app.on('activate', listener),
    // Subscribing also turns off Electron's default of quitting when the last window closes, so
    // from then on the listener decides whether the app goes on.
    onAllWindowsClosed: (listener) => void app.on('window-all-closed', listener),
  };
}

function windows(): Windows {
  return {
    create: createWindow,
    focused() {
      const window = BrowserWindow.getFocusedWindow();
      return window && windowOf(window);
    },
    // Electron emits this while it creates the contents, so listeners can attach their rules
    // before the first load. `pageOf` stores the wrapper, and the window made for these contents
    // later gets the same one.
    onPage: (listener) =>
      void app.on('web-contents-created', (_event, contents) => listener(pageOf(contents))),
    setPermissionRule(rule) {
      const { defaultSession } = session;
      defaultSession.setPermissionRequestHandler((contents, permission, callback, details) => {
        // Only some kinds of request carry `mediaTypes`; for the others the list stays empty.
        // `['audio', 'video']` becomes `['microphone', 'camera']` below.
        const mediaTypes = 'mediaTypes' in details ? (details.mediaTypes ?? []) : [];
        const request: PermissionRequest = {
          kind: 'request',
          permission,
          page: pageOf(contents),
          isMainFrame: details.isMainFrame,
          address: details.requestingUrl || contents.getURL(),
          media: mediaTypes.map((type) => (type === 'audio' ? 'microphone' : 'camera')),
        };
        // The rule may answer at once or with a promise, for example after asking the person. A
        // rejected promise is answered with false, since Electron waits until the callback is
        // called.
        Promise.resolve(rule(request)).then(callback, () => callback(false));
      });
      // Without this handler, Electron grants every permission check.
      defaultSession.setPermissionCheckHandler((contents, permission, origin, details) => {
        // `contents` can be null here, unlike in a request, and then the page is null too. A check
        // never lists devices, so `media` is empty even for the permission `media`.
        const request: PermissionRequest = {
          kind: 'check',
          permission,
          page: contents && pageOf(contents),
          isMainFrame: details.isMainFrame,
          address: details.requestingUrl || origin,
          media: [],
        };
        // Electron needs a plain boolean at once. The strict comparison matters because a promise
        // is truthy and would otherwise grant the permission.
        return rule(request) === true;
      });
    },
    setHeaderRule(rule) {
      // Requests over `https:` and `wss:` don't match, so the rule is never asked about them.
      const filter = { urls: ['http://*/*', 'ws://*/*'] };
      // Electron keeps one listener for this event, so a second call of `setHeaderRule` replaces
      // the first rule. Each matching request waits until the callback is called.
      session.defaultSession.webRequest.onBeforeSendHeaders(filter, (details, callback) => {
        // If the frame is unknown, `details.frame?.parent` is undefined and not null, so
        // `isMainFrame` becomes false.
        const request: OutgoingRequest = {
          address: details.url,
          page: details.webContents ? pageOf(details.webContents) : null,
          isMainFrame: details.frame?.parent === null,
          kind: REQUEST_KINDS[details.resourceType] ?? 'other',
        };
        const added = rule(request);
        // The rule's headers are spread last and replace existing ones of the same spelling. An
        // empty object sends the request unchanged.
        callback(added ? { requestHeaders: { ...details.requestHeaders, ...added } } : {});
      });
    },
  };
}

/**
 * Maps Electron's resource types to the interface's kinds. Types without an entry, such as
 * `image`, become `other` in `setHeaderRule`.
 */
const REQUEST_KINDS: Partial<Record<string, OutgoingRequest['kind']>> = { xhr: 'data', webSocket: 'socket' };

function channels(): ChannelHost {
  return {
    // The frame is read at once: it becomes null when the page navigates.
    onRequest: (channel, handler) =>
      ipcMain.handle(channel, (event, ...args) => handler(senderOf(event.sender, event.senderFrame), args)),
    onSynchronous: (channel, handler) =>
      void ipcMain.on(channel, (event, ...args) => {
        // Stays null when the handler throws, so the page is released with an answer instead of
        // waiting on a failed call.
        let answer: unknown = null;
        try {
          answer = handler(senderOf(event.sender, event.senderFrame), args);
        } catch (error) {
          console.error('[norv-app]', channel, error);
        }
        // The page is blocked until this is set.
        event.returnValue = answer;
      }),
    onMessage: (channel, handler) =>
      void ipcMain.on(channel, (event, ...args) => handler(senderOf(event.sender, event.senderFrame), args)),
  };
}

/**
 * Translates one entry and calls itself for submenus, so menus can be nested to any depth.
 */
function toMenuItem(entry: MenuEntry): MenuItemConstructorOptions {
  switch (entry.type) {
    case 'separator':
      return { type: 'separator' };
    case 'role':
      // Without a label the key is left out, and Electron uses the role's own text.
      return { role: entry.role, ...(entry.label && { label: entry.label }) };
    case 'menu':
      return { label: entry.label, role: entry.role, submenu: entry.entries.map(toMenuItem) };
    case 'item': {
      const { label, enabled = true, checked, click } = entry;
      // The presence of `checked` makes a radio item, not its value: `checked: false` gives an
      // unselected radio item, and leaving it out gives a normal one.
      return { label, enabled, click, ...(checked !== undefined && { type: 'radio', checked }) };
    }
  }
}

/**
 * For calls whose caller doesn't wait. Without the `catch`, a failure would become an unhandled
 * rejection in the main process.
 */
function reportFailure(action: Promise<unknown>): void {
  action.catch((error) => console.warn('[norv-app]', error.message));
}
