import type { BrowserWindowConstructorOptions } from 'electron';
import type { WindowOptions } from '../index.ts';

/** No page has access to Node, and only those with a bridge script can talk to the main process. */
export function toElectronOptions(options: WindowOptions): BrowserWindowConstructorOptions {
  const { insetControls, bridgeScript, panel = false } = options;
  return {
    width: options.width,
    height: options.height,
    minWidth: options.minWidth,
    minHeight: options.minHeight,
    title: options.title,
    icon: options.icon,
    backgroundColor: options.backgroundColor,
    show: !options.showWhenReady && !panel,
    autoHideMenuBar: options.hideMenuBar,
    ...(insetControls &&
      process.platform === 'darwin' && { titleBarStyle: 'hidden', trafficLightPosition: insetControls }),
    ...(panel && PANEL),
    webPreferences: {
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      spellcheck: options.spellcheck ?? false,
      plugins: options.pdfViewer ?? false,
      ...(bridgeScript && { preload: bridgeScript }),
      // The panel has to listen in the background, and to play sound before the first click in it.
      ...(panel && { backgroundThrottling: false, autoplayPolicy: 'no-user-gesture-required' }),
    },
  };
}

const PANEL: BrowserWindowConstructorOptions = {
  ...(process.platform === 'darwin' && { type: 'panel' }),
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  skipTaskbar: true,
  alwaysOnTop: true,
};
