/** The browsers of the company's people. Each person keeps one window. */

import type { Browser, Page } from 'playwright-core';
import { launch } from '../browser/support/launch.ts';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { inFolder } from './folder.ts';
import { tokenOf, url } from './norvd.ts';

const TEXT_MAX = 5000;
const windows = new Map<string, Page>();
let browser: Promise<Browser> | undefined;

async function windowOf(person: string): Promise<Page> {
  const open = windows.get(person);
  if (open && !open.isClosed()) return open;
  browser ??= launch();
  const token = tokenOf(person);
  const context = await (await browser).newContext({
    locale: 'de-DE',
    timezoneId: 'Europe/Berlin',
    viewport: { width: 1280, height: 900 },
    ...(token && { extraHTTPHeaders: FROM_OUTSIDE }),
  });
  context.setDefaultTimeout(8000);
  if (token) await context.addCookies([{ name: 'norv_device', value: token, url }]);
  // The tour for newcomers would lie over each page.
  await context.addInitScript(() => localStorage.setItem('norv.intro.seen', '1'));
  const page = await context.newPage();
  windows.set(person, page);
  return page;
}

/**
 * Opens a path, unless it is "-", and runs the script with Playwright's `page`. Returns the script's result and the
 * page's text, and takes a picture.
 */
export async function visit(person: string, path: string, script: string): Promise<string> {
  const page = await windowOf(person);
  if (path !== '-') {
    await page.goto(url + path);
    await page.waitForLoadState('networkidle').catch(() => {});
  }
  const run = new Function('page', `return (async () => { ${script} })()`);
  const result = await run(page).catch((error: Error) => `Fehler: ${error.message}`);
  const picture = inFolder(`${person || 'owner'}.png`);
  await page.screenshot({ path: picture });
  const text = await page.locator('body').innerText();
  return [`Ergebnis: ${JSON.stringify(result)}`, text.slice(0, TEXT_MAX), `Bild: ${picture}`].join('\n');
}
