/*
 * Drives the figures in a real browser and checks the files behind them. The first test holds a
 * scripted answer at two pauses and compares the moods that an observer in the page has recorded,
 * so each step waits for the list to grow before the next one is triggered. The second holds back
 * the model request to look at the graphics context while it is alive, then fails the request and
 * expects a picture. The last needs no browser and only reads file sizes.
 */
import { stat } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { testAgent } from '../../server/src/db/store/testing.ts';
import { MASCOT_PALETTE, MASCOTS, mascotImageName } from '../../shared/src/mascots/mascots.ts';
import { openGallery, openPage } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

/** Records every change of a figure's mood from now on, as "name: mood". The returned function gives the list. */
async function followMoods(page: Page): Promise<() => Promise<string[]>> {
  // This callback runs inside the page and cannot use variables of the test, so the list has to
  // stay in the page between this call and the later reads.
  await page.evaluate(() => {
    const moods: string[] = [];
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const { title, dataset } = target as HTMLElement;
        const mood = `${title}: ${dataset.mood}`;
        // The observer gets its records in batches and reads the attribute as it is at that
        // moment. Two quick changes therefore give the same text twice, and only one is kept.
        if (moods.at(-1) !== mood) moods.push(mood);
      }
    }).observe(document.body, { attributeFilter: ['data-mood'], subtree: true });
    Object.assign(window, { moods });
  });
  return () => page.evaluate(() => (window as unknown as { moods: string[] }).moods);
}

test('a figure shows what its agent is doing, and no other one changes meanwhile', async () => {
  // The answer stops once before its text and once after it, so "thinking" and "answering" last
  // until the test releases them.
  const [beforeText, afterText] = [norvd.pause(), norvd.pause()];
  norvd.answer('Guten Morgen', beforeText.step, '#say Guten Tag', afterText.step);
  norvd.write((store) => {
    // The observer watches the whole body. A mood change of one of these agents would add an entry
    // with another name and break the exact comparison at the end.
    for (let n = 0; n < 200; n++) testAgent(store, { name: `Agent ${n}` });
  });
  const { chat } = await norvd.hire('Paula');
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  await page.locator('textarea').waitFor();
  await page.getByRole('navigation').getByText('Agent 199').waitFor({ state: 'attached' });
  const allMoods = await followMoods(page);
  // The agent's status arrives a moment after the end of its answer. Until then the figure may be "working".
  const moods = async () => (await allMoods()).filter((mood) => mood !== 'Paula: working');

  await page.locator('textarea').fill('Hallo');
  await expect.poll(moods).toEqual(['Paula: listening']);
  await page.locator('textarea').fill('');
  await expect.poll(moods).toHaveLength(2);

  await norvd.say(chat, 'Guten Morgen');
  await expect.poll(moods).toHaveLength(3);
  beforeText.release();
  await expect.poll(moods).toHaveLength(4);
  afterText.release();
  await norvd.atRest();
  await expect
    .poll(moods)
    .toEqual(['listening', 'idle', 'thinking', 'answering', 'idle'].map((mood) => `Paula: ${mood}`));
});

// The time limit is long, because a browser without a graphics card needs long for the first 3D frame.
test('a figure that cannot be drawn in 3D is there as a picture, and gives its graphics context back', async () => {
  const page = await openGallery('figures');
  page.setDefaultTimeout(120_000);
  let answer = () => {};
  const asked = new Promise<void>((resolve) => {
    void page.route('**/*.glb', async (route) => {
      // The code waiting for this promise continues only after the current synchronous code, so
      // "answer" is already replaced by then. Calling it before a request has arrived would do
      // nothing.
      resolve();
      await new Promise<void>((abort) => {
        answer = abort;
      });
      await route.abort();
    });
  });
  for (const name of ['Klein', 'Anhalten', 'Anrufen']) await page.getByRole('button', { name }).click();
  // The handle keeps the context reachable after its canvas has left the page, which the last
  // check needs.
  const context = await page
    .locator('[data-stage] canvas')
    .evaluateHandle((canvas: HTMLCanvasElement) => canvas.getContext('webgl2'));
  await asked;
  // Without a context the result is undefined, which is not false either, so that case fails here
  // too.
  expect(await context.evaluate((gl) => gl?.isContextLost())).toBe(false);
  answer();
  await page.locator('[data-stage] img').waitFor();
  expect(await page.locator('canvas').count()).toBe(0);
  await expect.poll(() => context.evaluate((gl) => gl?.isContextLost()), { timeout: 60_000 }).toBe(true);
}, 180_000);

test('every figure has its model and, in every colour, pictures that other programs accept', async () => {
  const folder = new URL('../../web/public/mascots/', import.meta.url);
  const sizeOf = async (name: string) => (await stat(new URL(name, folder))).size;
  for (const { id } of MASCOTS) {
    // A missing file makes stat reject. The comparison adds that the file is not empty.
    expect(await sizeOf(`${id}.glb`)).toBeGreaterThan(0);
    for (const { hex } of MASCOT_PALETTE) {
      expect(await sizeOf(mascotImageName(id, hex))).toBeGreaterThan(0);
      expect(await sizeOf(mascotImageName(id, hex, true))).toBeLessThan(200_000);
    }
  }
});
