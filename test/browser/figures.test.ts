import { stat } from 'node:fs/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { MASCOT_PALETTE, MASCOTS, mascotImageName } from '../../shared/src/mascots/mascots.ts';
import { aChat, aMessage, anAgent } from '../fakes/records.ts';
import { openGallery, openPage, startFakeWithPage } from './support/page.ts';

/** Records every change of a figure's mood from now on, as "name: mood". The returned function gives the list. */
async function followMoods(page: Page): Promise<() => Promise<string[]>> {
  await page.evaluate(() => {
    const moods: string[] = [];
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        const { title, dataset } = target as HTMLElement;
        const mood = `${title}: ${dataset.mood}`;
        if (moods.at(-1) !== mood) moods.push(mood);
      }
    }).observe(document.body, { attributeFilter: ['data-mood'], subtree: true });
    Object.assign(window, { moods });
  });
  return () => page.evaluate(() => (window as unknown as { moods: string[] }).moods);
}

// The fake daemon has 200 agents at once, and sends each piece of the answer when the test has seen the last mood.
test('a figure shows what its agent is doing, and no other one changes meanwhile', async () => {
  const agents = Array.from({ length: 200 }, (_, n) => anAgent({ id: `agt_${n}`, name: `Agent ${n}` }));
  const chats = agents.map((agent) => aChat({ id: `cht_${agent.id}`, title: agent.name, agentId: agent.id }));
  const daemon = await startFakeWithPage({ app: { agents, chats } });
  const page = await openPage(`${daemon.url}/#/chats/cht_agt_3`);
  await page.locator('textarea').waitFor();
  await daemon.connected();
  const moods = await followMoods(page);

  await page.locator('textarea').fill('Hallo');
  await expect.poll(moods).toEqual(['Agent 3: listening']);
  await page.locator('textarea').fill('');
  await expect.poll(moods).toHaveLength(2);

  const answer = aMessage({ chatId: 'cht_agt_3', agentId: 'agt_3', text: '', status: 'streaming' });
  daemon.emit({ type: 'message.new', message: answer });
  await expect.poll(moods).toHaveLength(3);
  for (const [at, delta] of ['Guten ', 'Tag'].entries()) {
    daemon.emit({ type: 'message.delta', messageId: answer.id, chatId: answer.chatId, delta, at: at * 6 });
  }
  await expect.poll(moods).toHaveLength(4);
  daemon.emit({ type: 'message.updated', message: { ...answer, text: 'Guten Tag', status: 'done' } });
  await expect
    .poll(moods)
    .toEqual(['listening', 'idle', 'thinking', 'answering', 'idle'].map((mood) => `Agent 3: ${mood}`));
});

// The time limit is long, because a browser without a graphics card needs long for the first 3D frame.
test('a figure that cannot be drawn in 3D is there as a picture, and gives its graphics context back', async () => {
  const page = await openGallery('figures');
  page.setDefaultTimeout(120_000);
  let answer = () => {};
  const asked = new Promise<void>((resolve) => {
    void page.route('**/*.glb', async (route) => {
      resolve();
      await new Promise<void>((abort) => {
        answer = abort;
      });
      await route.abort();
    });
  });
  for (const name of ['Klein', 'Anhalten', 'Anrufen']) await page.getByRole('button', { name }).click();
  const context = await page
    .locator('[data-stage] canvas')
    .evaluateHandle((canvas: HTMLCanvasElement) => canvas.getContext('webgl2'));
  await asked;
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
    expect(await sizeOf(`${id}.glb`)).toBeGreaterThan(0);
    for (const { hex } of MASCOT_PALETTE) {
      expect(await sizeOf(mascotImageName(id, hex))).toBeGreaterThan(0);
      expect(await sizeOf(mascotImageName(id, hex, true))).toBeLessThan(200_000);
    }
  }
});
