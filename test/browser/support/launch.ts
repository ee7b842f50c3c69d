import { type Browser, chromium } from 'playwright-core';
import { DISABLED_FEATURES } from '../../../server/src/services/artifacts/review/launch.ts';
import { findChromium } from '../../../tools/chromium.mjs';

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
      DISABLED_FEATURES,
      ...moreArguments,
    ],
  });
}
