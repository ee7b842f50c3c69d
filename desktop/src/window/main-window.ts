import type { AppWindow, WindowOptions } from '../platform/index.ts';
import type { Shell } from '../shell.ts';
import { captureComputerKeys } from './key-capture.ts';
import type { PageRules } from './page-rules.ts';
import { insetTitleBar } from './title-bar.ts';

/** Options for all windows that show the interface's pages. */
export function mainPageOptions(
  shell: Shell,
): Pick<WindowOptions, 'bridgeScript' | 'spellcheck' | 'pdfViewer'> {
  return { bridgeScript: shell.file('bridge.js'), spellcheck: true, pdfViewer: true };
}

/** Creates the main window, without loading a page. */
export function buildMainWindow(shell: Shell, rules: PageRules): AppWindow {
  const { platform, settings } = shell;
  const window = platform.windows.create({
    ...mainPageOptions(shell),
    width: 1440,
    height: 920,
    minWidth: 380,
    minHeight: 480,
    title: settings.appName,
    icon: shell.file('icon.png'),
    showWhenReady: true,
    // The background colours of the interface, so that the window doesn't flash while it loads.
    backgroundColor: platform.system.prefersDark() ? '#050505' : '#ececec',
    insetControls: { x: 18, y: 13 },
  });
  shell.mainWindow = window;
  rules.guardMainWindow(window);
  captureComputerKeys(shell, window.page);
  if (platform.name === 'darwin') insetTitleBar(window);
  if (settings.isDevelopment) forwardCallLogs(window);
  window.onClosed(() => {
    if (shell.mainWindow === window) shell.mainWindow = null;
    // The hidden panel would prevent the app from quitting. On a Mac, the app stays open without windows anyway.
    if (platform.name !== 'darwin') shell.quickCall?.destroy();
  });
  return window;
}

/** Prints what the quick call logs in a page, for its developers. */
export function forwardCallLogs({ page }: AppWindow): void {
  page.onConsole((line) => {
    if (line.includes('[zuruf]')) console.log(`[web] ${line}`);
  });
}
