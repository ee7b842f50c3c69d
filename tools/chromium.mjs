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
  return findChosen() ?? findOnPath(NAMES) ?? MAC_APPS.find(isProgram);
}

/**
 * Chromium without any window, if it is installed. It draws pages as the others do, but has no interface of its own, which
 * costs a second of processor time for each page.
 * @returns {string | undefined}
 */
export function findHeadlessChromium() {
  return findChosen() ?? findOnPath(['chromium-headless-shell']) ?? findChromium();
}

function findChosen() {
  const chosen = process.env.NORV_CHROMIUM_PATH;
  return chosen && isProgram(chosen) ? chosen : undefined;
}
