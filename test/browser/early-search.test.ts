/*
 * Checks that keys typed while the search is still loading reach the search and not the chat
 * behind it. `openHolding` opens a chat with chosen requests held back, so that a test can type
 * first and call `release` afterwards.
 */
import { expect, test } from 'vitest';
import { recordRequests } from './support/held-requests.ts';
import { blankPage } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

/** Opens the chat of a new agent, and delays the matching requests until `release` is called. */
async function openHolding(name: string, requests: RegExp) {
  const { chat } = await norvd.hire(name);
  const page = await blankPage();
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // All held requests wait for one promise. After `release`, later ones pass straight through.
  await page.route(requests, (route) => released.then(() => route.continue()));
  // The lookahead leaves out paths that end in "/typing", so typing signals do not count as
  // something sent.
  const sent = recordRequests(page, /\/api\/(?!.*\/typing$)/);
  // Waiting for the full load could hang on a request that is being held.
  await page.goto(`${norvd.url}/#/chats/${chat.id}`, { waitUntil: 'commit' });
  await page.getByRole('navigation', { name: 'Norvd' }).waitFor();
  return { page, release, posts: () => sent.filter((request) => request.method() === 'POST') };
}

test('a name and Enter that are typed before the search has loaded open that chat and send nothing', async () => {
  await norvd.hire('Emil');
  const { page, release, posts } = await openHolding('Paula', /command-palette/);
  await page.locator('textarea:focus').waitFor();
  await page.keyboard.press('Control+K');
  // The "\n" is typed as Enter, while the search is still held back.
  await page.keyboard.type('Emil\n');
  release();
  await page.getByRole('heading', { name: 'Emil', level: 1 }).waitFor();
  await page.locator('textarea:focus').waitFor();
  expect(await page.locator('textarea').inputValue()).toBe('');
  expect(posts()).toEqual([]);
});

test('the search keeps text and focus while it loads and while the chat appears behind it', async () => {
  // Holding the state as well keeps the chat from appearing before `release`.
  const { page, release } = await openHolding('Berta', /command-palette|api\/state/);
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Em');
  release();
  await page.locator('textarea').waitFor();
  const field = page.getByRole('dialog').getByRole('combobox');
  await field.waitFor();
  await page.keyboard.type('il');
  expect(await field.inputValue()).toBe('Emil');
  // The chat that appeared meanwhile gets the focus as soon as the search closes.
  await page.keyboard.press('Escape');
  await page.locator('textarea:focus').waitFor();
});
