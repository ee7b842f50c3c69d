import { expect, test } from 'vitest';
import { emil, paulaChat, workforce } from '../../web/gallery/samples/workforce.ts';
import { aChat } from '../fakes/records.ts';
import { blankPage, startFakeWithPage } from './page.ts';

const emilChat = aChat({ id: 'cht_emil', title: 'Emil', agentId: emil.id });

/** Opens Paula's chat, and delays the matching requests until `release` is called. */
async function openHolding(requests: RegExp) {
  const daemon = await startFakeWithPage({
    app: structuredClone({ ...workforce, chats: [paulaChat, emilChat] }),
  });
  const page = await blankPage();
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(requests, (route) => released.then(() => route.continue()));
  await page.goto(`${daemon.url}/#/chats/${paulaChat.id}`, { waitUntil: 'commit' });
  await page.getByRole('navigation', { name: 'Norvd' }).waitFor();
  const sent = () => daemon.requests.filter(({ method }) => method === 'POST');
  return { page, release, sent };
}

test('a name and Enter that are typed before the search has loaded open that chat and send nothing', async () => {
  const { page, release, sent } = await openHolding(/command-palette/);
  await page.locator('textarea:focus').waitFor();
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Emil\n');
  release();
  await page.getByRole('heading', { name: 'Emil', level: 1 }).waitFor();
  await page.locator('textarea:focus').waitFor();
  expect(await page.locator('textarea').inputValue()).toBe('');
  expect(sent()).toEqual([]);
});

test('the search keeps text and focus while it loads and while the chat appears behind it', async () => {
  const { page, release } = await openHolding(/command-palette|api\/state/);
  await page.keyboard.press('Control+K');
  await page.keyboard.type('Em');
  release();
  await page.locator('textarea').waitFor();
  const field = page.getByRole('dialog').getByRole('combobox');
  await field.waitFor();
  await page.keyboard.type('il');
  expect(await field.inputValue()).toBe('Emil');
});
