import { join } from 'node:path';
import type { Browser, BrowserContextOptions, Locator, Page } from 'playwright-core';
import { inject } from 'vitest';
import { DISABLED_FEATURES } from '../../../server/src/services/artifacts/review/launch.ts';
import { type StartOptions, startDaemon, type TestDaemon } from '../../daemon/start.ts';
import { type FakeDaemon, type FakeOptions, startFakeDaemon } from '../../fakes/daemon/daemon.ts';
import { launch } from './launch.ts';

/** The window sizes in which screens are tested. */
export const SIZES = {
  phone: { width: 390, height: 844 },
  tablet: { width: 820, height: 1180 },
  desktop: { width: 1440, height: 900 },
};

/**
 * Compiles scripts after their download instead of meanwhile. That shortens nothing when the daemon runs on the same
 * machine, and saves a tenth of the processor time of opening a page.
 */
const NO_STREAMING = `${DISABLED_FEATURES},ScriptStreaming`;

let browser: Promise<Browser> | undefined;
let gallery: Promise<FakeDaemon> | undefined;
const open = new Set<{ page: Page; errors: Error[] }>();

/** Starts a real daemon that serves the interface from the present sources. */
export function startWithPage(options: StartOptions = {}): Promise<TestDaemon> {
  return startDaemon({ ...options, env: { NORV_ROOT: inject('installation'), ...options.env } });
}

/**
 * Starts a fake daemon with the same interface. The test controls its state and its events. Use this only for a state
 * into which the real daemon can't be brought, and say why.
 */
export function startFakeWithPage(options: FakeOptions = {}): Promise<FakeDaemon> {
  return startFakeDaemon({ web: join(inject('installation'), 'web/dist'), ...options });
}

/**
 * Opens one or more sections of the gallery, which shows every control in every state. The fake daemon serves it,
 * because the records of its samples exist in no real one.
 */
export async function openGallery(section: string, options: BrowserContextOptions = {}): Promise<Page> {
  gallery ??= startFakeWithPage();
  const address = `${(await gallery).url}/gallery/index.html?section=${section}`;
  return openPage(address, { reducedMotion: 'no-preference', ...options });
}

/**
 * Opens an address in a fresh profile. After the test the page is closed, with a screenshot in `test/failures` when
 * the test failed; an uncaught error in the page fails the test by itself.
 */
export async function openPage(url: string, options: PageOptions = {}): Promise<Page> {
  const page = await blankPage(options);
  await page.goto(url);
  return page;
}

export interface PageOptions extends BrowserContextOptions {
  /** Shows the tour for newcomers, which would otherwise lie over the page of every test. */
  tour?: boolean;
}

/**
 * Like `openPage`, but without loading an address, so that a test can add listeners before the first request. The
 * person prefers reduced motion, unless the options say otherwise: without a graphics card, each frame of an animation
 * costs more than most clicks.
 */
export async function blankPage({ tour, ...options }: PageOptions = {}): Promise<Page> {
  browser ??= launch([NO_STREAMING]);
  const context = await (await browser).newContext({
    viewport: SIZES.desktop,
    locale: 'de-DE',
    reducedMotion: 'reduce',
    // Other browsers let every page copy after a click. The one without windows has to be told.
    permissions: ['clipboard-write'],
    ...options,
  });
  context.setDefaultTimeout(120_000);
  if (!tour) await context.addInitScript(skipTour);
  const page = await context.newPage();
  const errors: Error[] = [];
  page.on('pageerror', (error) => errors.push(error));
  open.add({ page, errors });
  return page;
}

/** Runs in each new page. Marks the tour for newcomers as seen. */
export function skipTour(): void {
  try {
    localStorage.setItem('norv.intro.seen', '1');
  } catch {
    // Frames without an origin have no storage.
  }
}

/** Closes the pages of a test, and returns the uncaught errors that happened in them. */
export async function closePages(screenshot: string | null): Promise<Error[]> {
  const pages = [...open];
  open.clear();
  for (const [index, { page }] of pages.entries()) {
    if (screenshot) await page.screenshot({ path: `${screenshot}-${index + 1}.png` }).catch(() => {});
    // Handlers of requests that are still under way fail once the page is closed.
    if (!page.isClosed()) await page.unrouteAll({ behavior: 'ignoreErrors' });
    await page.context().close();
  }
  return pages.flatMap(({ errors }) => errors);
}

export async function closeBrowser(): Promise<void> {
  await (await browser)?.close();
  browser = undefined;
}

export function hasFocus(field: Locator): Promise<boolean> {
  return field.evaluate((element) => element === document.activeElement);
}
