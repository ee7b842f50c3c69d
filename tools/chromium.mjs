import { findOnPath, isProgram } from './programs.mjs';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
const MAC_APPS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
];

/**
 * The browser that tests drive: `NORV_CHROMIUM_PATH`, else the first one on the PATH or among a Mac's programs.
 * @returns {string | undefined}
 */
export function findChromium() {
  const chosen = process.env.NORV_CHROMIUM_PATH;
  if (chosen && isProgram(chosen)) return chosen;
  return findOnPath(NAMES) ?? MAC_APPS.find(isProgram);
}
