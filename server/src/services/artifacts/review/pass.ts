/** Renders a page once in a separate browser context, and collects what its source does not show. */

import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '@norv/shared/errors';
import { cut, singleLine, truncate } from '@norv/shared/text';
import type { Browser, Page } from 'playwright-core';
import { FONTS_READY, LOADED, MEASURE, type Measurement, readMeasurement } from './measure.ts';
import { DOC_URL, handle, type RefusedUrls, type ReviewNet } from './net.ts';
import type { TrackContext } from './reviewer.ts';
import type { ReviewPassResult, ReviewPassSpec } from './types.ts';

/** The time for scripts that draw after loading, such as charts. */
const SETTLE_MS = 250;
const ERRORS_MAX = 5;
const ERROR_MAX = 200;
/** The number of characters of an error message from the page that are examined. */
const RAW_ERROR_MAX = 10_000;

export async function pass(
  browser: Browser,
  track: TrackContext,
  html: string,
  spec: ReviewPassSpec,
  net: ReviewNet,
): Promise<ReviewPassResult> {
  const context = await track(
    browser.newContext({
      viewport: { width: spec.width, height: spec.height },
      deviceScaleFactor: 1,
      colorScheme: spec.scheme,
      locale: 'de-DE',
      acceptDownloads: false,
    }),
  );
  const refused: RefusedUrls = { blocked: new Set(), tooLarge: new Set() };
  // Give popups an empty page. With the page's own content, they could open further popups.
  await context.route('**', (route) => handle(route, '', net, refused));
  const page = await context.newPage();
  await page.route('**', (route) => handle(route, html, net, refused));
  context.on('page', (popup) => void popup.close().catch(() => {}));
  const errors = collectErrors(page);

  await page.goto(DOC_URL, { waitUntil: 'commit' });
  const measured = await measureLoaded(page);
  const screen = await page.screenshot({ animations: 'disabled', caret: 'hide' });
  const { scrollWidth, culprits, contrast, lowContrast } = measured;
  return {
    pass: spec,
    consoleErrors: [...errors],
    overflow: scrollWidth > spec.width + 1 ? { scrollWidth, culprits } : null,
    contrast,
    lowContrast,
    blocked: [...refused.blocked],
    tooLarge: [...refused.tooLarge],
    screen,
  };
}

/** Measures the page once it has loaded. Measures again if the page reloads itself meanwhile. */
async function measureLoaded(page: Page): Promise<Measurement> {
  for (;;) {
    try {
      await page.evaluate(LOADED);
      await page.evaluate(FONTS_READY);
      await sleep(SETTLE_MS);
      return readMeasurement(await page.evaluate(MEASURE));
    } catch (error) {
      if (!errorText(error).includes('Execution context was destroyed')) throw error;
    }
  }
}

/** Collects the first distinct errors for as long as the page is open. */
function collectErrors(page: Page): Set<string> {
  const errors = new Set<string>();
  const add = (text: string) => {
    if (errors.size < ERRORS_MAX) errors.add(truncate(singleLine(cut(text, RAW_ERROR_MAX)), ERROR_MAX));
  };
  page.on('pageerror', ({ name, message }) => add(`Uncaught ${name || 'Error'}: ${message}`));
  page.on('console', (message) => {
    if (message.type() !== 'error') return;
    const text = message.text();
    // Skip refused requests, which have separate lists, and a message that only repeats a violation of the policy.
    if (text.includes('ERR_BLOCKED_BY_CLIENT') || text.startsWith('Fetch API cannot load')) return;
    add(text);
  });
  return errors;
}
