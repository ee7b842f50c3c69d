import { type Browser, chromium } from 'playwright-core';
import { DISABLED_FEATURES } from '../../../server/src/services/artifacts/review/launch.ts';
import { findHeadlessChromium } from '../../../tools/chromium.mjs';

/** Starts Chromium without a window, for the tests and the bench. */
export function launch(moreArguments: readonly string[] = []): Promise<Browser> {
  return chromium.launch({
    executablePath: findHeadlessChromium(),
    // Chromium refuses to start as root with its sandbox on; everybody else keeps it.
    chromiumSandbox: process.getuid?.() !== 0,
    args: [
      // A name of this machine other than "localhost". Browsers offer its pages none of the features that need https.
      '--host-resolver-rules=MAP norvd.test 127.0.0.1',
      // Every page may use a fake microphone, which beeps.
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      DISABLED_FEATURES,
      ...moreArguments,
    ],
  });
}
