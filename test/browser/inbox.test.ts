import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { paulaChat, roundChat, website, workforce } from '../../web/gallery/samples/workforce.ts';
import { openPage, startFakeWithPage } from './page.ts';

const [approval, otherApproval] = approvals;
const question = answers[0];
const result = answers.find(({ name }) => name === 'Ergebnis, neu');

const inProject = { ...roundChat, id: 'cht_website', projectId: website.id };

function startWithItems() {
  const created = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const items = [approval, question, result, otherApproval].map((sample, index) => ({
    ...structuredClone(sample!.message),
    chatId: index === 1 ? inProject.id : paulaChat.id,
    created: created(index + 1),
  }));
  return startFakeWithPage({
    app: { ...structuredClone(workforce), chats: [paulaChat, inProject].map((chat) => ({ ...chat })) },
    needsYou: items,
    messages: {
      [paulaChat.id]: items.filter(({ chatId }) => chatId === paulaChat.id),
      [inProject.id]: items.slice(1, 2),
    },
  });
}

const items = (page: Page) => page.getByRole('main').getByRole('article');
const questionItem = (page: Page) => items(page).filter({ hasText: 'Auf welche Kostenstelle' });

test('an item that the address names comes into view whatever hides it, and once decided it is gone everywhere', async () => {
  const daemon = await startWithItems();
  const page = await openPage(`${daemon.url}/#/needs-you`);
  const other = await openPage(`${daemon.url}/#/needs-you`);
  await daemon.connected(2);
  await page.getByRole('combobox', { name: 'Nach Projekt filtern' }).click();
  await page.getByRole('option', { name: 'Ohne Projekt' }).click();
  await page.getByRole('button', { name: 'Ergebnisse 1' }).click();
  await expect.poll(() => items(page).count()).toBe(1);

  await page.getByRole('navigation', { name: 'Norvd' }).getByText('Auf welche Kostenstelle').click();
  await questionItem(page).waitFor();
  expect(await items(page).count()).toBe(4);
  await expect
    .poll(() => questionItem(page).evaluate((item) => item.contains(document.activeElement)))
    .toBe(true);
  const isInView = async () => {
    const box = await questionItem(page).boundingBox();
    return box !== null && box.y >= 0 && box.y + box.height <= 900;
  };
  // The list scrolls smoothly, so poll.
  await expect.poll(isInView).toBe(true);

  await questionItem(page).getByRole('button', { name: 'Reisen' }).click();
  for (const window of [page, other]) {
    await window.getByText('Auf welche Kostenstelle').first().waitFor({ state: 'detached' });
    expect(await items(window).count()).toBe(3);
  }
});

test('whoever works through the inbox with the keyboard goes on with the next card', async () => {
  const daemon = await startWithItems();
  const page = await openPage(`${daemon.url}/#/needs-you`);
  const focused = () => page.evaluate(() => document.activeElement?.closest('article')?.id);
  await items(page).nth(3).waitFor();
  const order = await items(page).evaluateAll((list) => list.map(({ id }) => id));
  await items(page).first().getByRole('button', { name: 'Ablehnen' }).focus();
  await page.keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'Begründung' }).press('Enter');
  await expect.poll(focused).toBe(order[1]);

  // The focus stays when somebody else decides a card.
  const [last] = daemon.state.needsYou.filter(({ id }) => order.at(-1) === `bd-${id}`);
  await fetch(`${daemon.url}/api/messages/${last?.id}/seen`, { method: 'POST' });
  await expect.poll(() => items(page).count()).toBe(2);
  expect(await focused()).toBe(order[1]);
});
