import { type Browser, chromium } from 'playwright-core';
import { findChromium } from '../../../tools/chromium.mjs';

/**
 * Features of Chromium that are switched off. The argument replaces Playwright's own list, so that is repeated here, from
 * `chromiumSwitches.ts`.
 */
const DISABLED_FEATURES = [
  // Chromium draws the suggestions below its address bar with two pages of its own for each window, also without a
  // screen. That takes a second of processor time whenever a test opens a page.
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
];

/** Starts the system's Chromium, for the tests and the bench. */
export function launch(moreArguments: readonly string[] = []): Promise<Browser> {
  return chromium.launch({
    executablePath: findChromium(),
    // Chromium refuses to start as root with its sandbox on; everybody else keeps it.
    chromiumSandbox: process.getuid?.() !== 0,
    // Without these arguments, Chromium waits for hosts that a closed network never reaches. The last one lets it
    // draw in 3D without a graphics card.
    args: [
      '--disable-quic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--no-first-run',
      '--enable-unsafe-swiftshader',
      // A name of this machine other than "localhost". Browsers offer its pages none of the features that need https.
      '--host-resolver-rules=MAP norvd.test 127.0.0.1',
      // Every page may use a fake microphone, which beeps.
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      `--disable-features=${DISABLED_FEATURES.join()}`,
      ...moreArguments,
    ],
  });
}
