/** Measures the page in Chromium, for the owner of the busy year and a chat of 2,000 messages. */

import { OWNER_ID } from '@norv/shared/team/people';
import type { Browser, Page } from 'playwright-core';
import { scrollUpTo } from '../test/browser/journeys/scrolling.ts';
import { launch } from '../test/browser/support/launch.ts';
import { FROM_OUTSIDE, type TestDaemon } from '../test/daemon/start.ts';
import { type LongChat, RECITING, writeLongChat } from '../test/fakes/long-chat.ts';
import type { Benchmark, Reading } from './benchmark.ts';
import { deviceOf, startBuilt } from './daemons.ts';
import { filledFolder } from './filled.ts';

const TIMES = 7;
/** A phone with a weak signal: 1.6 megabits a second. */
const SLOW_LINE = { offline: false, latency: 150, downloadThroughput: 200_000, uploadThroughput: 100_000 };
/** The pause between two keys of somebody who types very fast. */
const KEY_MS = 60;
const SENTENCE = 'Und wenn du damit fertig bist, vergleiche bitte die Preise. ';

export const page: Benchmark = {
  name: 'page',
  async measure() {
    const { dataDir } = await filledFolder();
    const chat = writeLongChat(dataDir);
    const daemon = await startBuilt({ dataDir, env: RECITING });
    const address = `${daemon.url}/#/chats/${chat.chatId}`;
    const browser = await launch();
    try {
      return [
        await firstScript(browser, address),
        {
          name: 'page: address to newest message, nothing cached',
          unit: 'ms',
          values: await opening(() => newPage(browser), address, chat),
          under: { max: 700 },
        },
        {
          name: 'page: address to newest message on another device, over a slow line',
          unit: 'ms',
          values: await opening(await slowDevice(browser, daemon), address, chat),
          under: { max: 5000 },
        },
        ...(await atWork(browser, address, chat)),
      ];
    } finally {
      await browser.close();
    }
  },
};

/**
 * Measures the size of the first script as it is transferred. The messages are held back, because the page loads its
 * other scripts once it has them.
 */
async function firstScript(browser: Browser, address: string): Promise<Reading> {
  const page = await newPage(browser);
  await page.route(/\/messages\?/, () => {});
  await page.goto(address);
  await page.locator('main textarea').waitFor();
  const bytes = await page.evaluate(() =>
    (performance.getEntriesByType('resource') as PerformanceResourceTiming[])
      .filter(({ name }) => name.endsWith('.js'))
      .reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0),
  );
  await page.close();
  return {
    name: 'page: script of the first chat, compressed',
    unit: 'KB',
    values: [bytes / 1000],
    under: { max: 220 },
  };
}

/** Returns the times from the address to the newest message, each in a new page. */
function opening(open: () => Promise<Page>, address: string, { messageIds }: LongChat): Promise<number[]> {
  return repeated(async () => {
    const page = await open();
    await page.goto(address, { waitUntil: 'commit' });
    const shown = await page.waitForFunction(
      (id) => document.getElementById(`m-${id}`) && performance.now(),
      messageIds.at(-1),
    );
    const time = Number(await shown.jsonValue());
    await page.close();
    return time;
  });
}

/** Returns a function that opens a page on a paired device of the owner. */
async function slowDevice(browser: Browser, daemon: TestDaemon): Promise<() => Promise<Page>> {
  const { token } = await deviceOf(daemon, OWNER_ID);
  return async () => {
    const page = await newPage(browser);
    await page.setExtraHTTPHeaders({ ...FROM_OUTSIDE, authorization: `Bearer ${token}` });
    const session = await page.context().newCDPSession(page);
    await session.send('Network.emulateNetworkConditions', SLOW_LINE);
    return page;
  };
}

async function atWork(browser: Browser, address: string, chat: LongChat): Promise<Reading[]> {
  const page = await newPage(browser);
  const list = page.getByRole('region', { name: 'Nachrichten' });
  const field = page.locator('main textarea');
  await page.goto(address);
  const { seen } = await scrollUpTo(list, chat.messageIds[0] ?? '');
  await field.fill(chat.askForEndlessAnswer);
  await field.press('Enter');
  const answer = list.locator('[data-caret]');
  await answer.waitFor();

  const typing = await repeated(() =>
    longestTask(page, () => page.keyboard.type(SENTENCE, { delay: KEY_MS })),
  );
  const whole = (await field.inputValue()) === SENTENCE.repeat(TIMES) && (await answer.count()) === 1;
  const searching = await repeated(() =>
    longestTask(page, async () => {
      await page.keyboard.press('Control+k');
      await page.getByRole('dialog').waitFor();
      await page.keyboard.type('abrechnung 77', { delay: KEY_MS });
      await page.keyboard.press('Escape');
      await page.locator('.ui-command').waitFor({ state: 'detached' });
    }),
  );
  const others = page.locator('nav a').filter({ hasText: 'Recherche' });
  const switching = await repeated((time) =>
    longestTask(page, async () => {
      const path = await others.nth(time).getAttribute('href');
      await others.nth(time).click();
      await page.waitForURL(`**${path}`);
      await page.locator('[data-scroller-item]').first().waitFor();
    }),
  );
  return [
    {
      name: 'page: longest task while typing, 2,000 messages and an answer streaming',
      unit: 'ms',
      values: typing,
      under: { max: 50 },
      also: { goal: 'no key lost', met: whole && seen.length === chat.messageIds.length },
    },
    { name: 'page: longest task of a search meanwhile', unit: 'ms', values: searching },
    { name: 'page: longest task of opening another chat', unit: 'ms', values: switching },
  ];
}

async function newPage(browser: Browser): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, locale: 'de-DE' });
  page.setDefaultTimeout(120_000);
  // The loader for TypeScript inserts calls of `__name` into functions, also into those that run in the page.
  await page.addInitScript('globalThis.__name = (named) => named');
  await page.addInitScript("localStorage.setItem('norv.intro.seen', '1')");
  return page;
}

async function repeated(measure: (time: number) => Promise<number>): Promise<number[]> {
  const values: number[] = [];
  for (let time = 0; time < TIMES; time++) values.push(await measure(time));
  return values;
}

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** In microseconds. */
  dur?: number;
}

/**
 * Returns the longest task of the page during `work`. It comes from a trace of the browser, because the page itself
 * only learns of tasks that take 50 ms or more.
 */
async function longestTask(page: Page, work: () => Promise<void>): Promise<number> {
  const browser = page.context().browser();
  if (!browser) throw new Error('The page has no browser');
  await browser.startTracing(page, {
    categories: ['devtools.timeline', 'disabled-by-default-devtools.timeline'],
  });
  await work();
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(String(await browser.stopTracing()));
  const main = traceEvents.find(({ name }) => name === 'EventDispatch');
  const tasks = traceEvents.filter(
    ({ name, pid, tid }) => name === 'RunTask' && pid === main?.pid && tid === main.tid,
  );
  if (tasks.length === 0) throw new Error('The record has no task of the page');
  return tasks.reduce((longest, { dur = 0 }) => Math.max(longest, dur), 0) / 1000;
}
