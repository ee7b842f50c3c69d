/** Finds a browser on this machine and starts it. */

import { tmpdir } from 'node:os';
import { errorLine, errorText } from '@norv/shared/errors';
import type { Browser, LaunchOptions } from 'playwright-core';

export type LaunchBrowser = () => Promise<Browser>;

/** No browser is installed, or none starts. */
export class LaunchFailure extends Error {}

export const NO_BROWSER = 'kein Browser';

/** Google Chrome and Microsoft Edge, as the driver names them. */
export const BROWSER_CHANNELS: readonly string[] = ['chrome', 'msedge'];

const LAUNCH_MS = 10_000;
const SOCKET_FOLDER_MAX = 60;
const ENV_NAMES = ['PATH', 'HOME', 'TZ', 'LANG'];
const WINDOWS_ENV_NAMES = [
  'SystemRoot',
  'windir',
  'TEMP',
  'TMP',
  'USERPROFILE',
  'LOCALAPPDATA',
  'APPDATA',
  'ProgramData',
];

/**
 * The argument that switches off some features of Chromium. It replaces Playwright's own list, so that is repeated
 * here, from `chromiumSwitches.ts`.
 */
export const DISABLED_FEATURES = `--disable-features=${[
  // Chromium draws the suggestions below its address bar with two pages of its own for each window, also without a
  // screen. That takes a second of processor time for each page.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // Playwright's list.
  'AimEnabled',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsFirstBalancedModeAutoEnable',
  'HttpsUpgrades',
  'LensOverlay',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  'PaintHolding',
  'PreconnectToSearch',
  'SuppressFullscreenFromUnfocusedView',
  'TcpPortRandomizationWin',
  'ThirdPartyStoragePartitioning',
  'msEdgeUpdateLaunchServicesPreferredVersion',
  'msForceBrowserSignIn',
].join()}`;

/** The variables that a browser gets from the environment, which may also contain keys and tokens. */
export function browserEnv(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  const names = platform === 'win32' ? [...ENV_NAMES, ...WINDOWS_ENV_NAMES] : ENV_NAMES;
  return Object.fromEntries(names.flatMap((name) => (env[name] ? [[name, env[name]]] : [])));
}

export function launchOptions(): LaunchOptions {
  return {
    headless: true,
    timeout: LAUNCH_MS,
    // The driver turns the sandbox off by default.
    chromiumSandbox: true,
    env: { ...browserEnv(), ...temporaryFolder() },
    args: [
      // Containers have little shared memory, and a large page would crash the browser.
      '--disable-dev-shm-usage',
      DISABLED_FEATURES,
      // Some requests bypass the route handler, for example those of speculation rules, popups and peer connections.
      // These two switches prevent the browser from connecting to any address. Answers of the handler still work.
      '--host-resolver-rules=MAP * ~NOTFOUND',
      '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    ],
    // The process that starts the browser handles these signals itself.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  };
}

/**
 * Makes the browser put its temporary files into the folder of its process. Chromium creates a socket there, whose
 * path must be short.
 */
function temporaryFolder(): { TMPDIR?: string } {
  const folder = tmpdir();
  return process.platform === 'linux' && folder.length <= SOCKET_FOLDER_MAX ? { TMPDIR: folder } : {};
}

/** Starts the given executable, or else the first installed browser that starts. */
export function systemBrowser(
  executablePath?: string,
  channels: readonly string[] = BROWSER_CHANNELS,
): LaunchBrowser {
  return async () => {
    // Load the driver only now, because that takes a third of a second.
    const { chromium } = await import('playwright-core');
    if (executablePath) {
      try {
        return await chromium.launch({ ...launchOptions(), executablePath });
      } catch (error) {
        throw new Error(`Chromium unter ${executablePath} startet nicht (${launchError(error)})`);
      }
    }
    let failure = NO_BROWSER;
    for (const channel of channels) {
      try {
        return await chromium.launch({ ...launchOptions(), channel });
      } catch (error) {
        if (!isNotInstalled(error)) failure = `${channel} startet nicht (${launchError(error)})`;
      }
    }
    throw new Error(failure);
  };
}

function isNotInstalled(error: unknown): boolean {
  return /Chromium distribution '[^']*' is not (?:found|supported on)/.test(errorText(error));
}

/** Returns a short reason why a browser did not start. */
export function launchError(failure: unknown): string {
  const text = errorText(failure);
  if (/No usable sandbox|Chromium sandboxing failed/i.test(text)) {
    return 'Chromium-Sandbox nicht verfügbar — No usable sandbox';
  }
  return errorLine(failure);
}
