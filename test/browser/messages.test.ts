import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { MissionView } from '../../shared/src/records/mission.ts';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { emil, paula, paulaChat, roundChat, workforce } from '../../web/gallery/samples/workforce.ts';
import type { FakeOptions } from '../fakes/daemon.ts';
import { aChat, aMessage, anAttachment, aRound } from '../fakes/records.ts';
import { openPage, SIZES, startFakeWithPage } from './page.ts';

const withMessages = (messages: FakeOptions['messages']) =>
  startFakeWithPage({ app: structuredClone(workforce), messages });

const LONG = Array.from({ length: 200 }, (_, index) =>
  aMessage({ id: `msg_${index}`, chatId: paulaChat.id, agentId: paula.id, text: `Nachricht ${index}` }),
);

const row = (page: Page, id: string) => page.locator(`#m-${id}`);
const isSeen = (page: Page, id: string) =>
  row(page, id).evaluate((element) => {
    const { top, bottom } = element.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  });

test('a long chat leads to its beginning and back, and keeps what was begun in a message on the way', async () => {
  const card = answers[0]?.message.card ?? null;
  const daemon = await withMessages({
    [paulaChat.id]: LONG.map((message, index) => (index === 0 ? { ...message, card } : message)),
  });
  const page = await openPage(`${daemon.url}/#/chats/${paulaChat.id}`);
  await row(page, 'msg_199').waitFor();
  await expect.poll(() => isSeen(page, 'msg_199')).toBe(true);

  const list = page.getByRole('region', { name: 'Nachrichten' });
  await list.press('Home');
  await row(page, 'msg_0').getByRole('textbox').fill('Halb fertig');
  await row(page, 'msg_10').waitFor({ state: 'attached' });
  await list.press('End');
  await expect.poll(() => isSeen(page, 'msg_199')).toBe(true);
  await row(page, 'msg_10').waitFor({ state: 'detached' });
  await list.press('Tab');
  expect(await page.evaluate(() => document.activeElement?.closest('[id^=m-]')?.id)).toMatch(
    /^m-msg_1[89]\d$/,
  );
  await list.press('Home');
  await expect.poll(() => isSeen(page, 'msg_0')).toBe(true);
  expect(await row(page, 'msg_0').getByRole('textbox').inputValue()).toBe('Halb fertig');
});

test('a link to a message far up leads there, although its chat is only being opened', async () => {
  const daemon = await withMessages({ [paulaChat.id]: LONG });
  const mission: Partial<MissionView> = {
    id: 'mis_1',
    chatId: paulaChat.id,
    messageId: 'msg_20',
    goal: 'Zur Messe',
    status: 'running',
    steps: [],
    updated: '2026-03-02T09:00:00.000Z',
  };
  daemon.on('GET /api/missions', () => [mission]);
  const page = await openPage(`${daemon.url}/#/chats/${roundChat.id}`);
  await page.getByRole('link', { name: 'Zur Messe' }).click();
  await row(page, 'msg_20').waitFor();
  await expect.poll(() => isSeen(page, 'msg_20')).toBe(true);
});

test('new text in an answer re-renders no other message', async () => {
  const answer = aMessage({
    id: 'msg_new',
    chatId: roundChat.id,
    agentId: emil.id,
    text: 'Ich',
    status: 'streaming',
  });
  const older = LONG.slice(0, 20).map((message) => ({ ...message, chatId: roundChat.id }));
  const daemon = await withMessages({ [roundChat.id]: [...older, answer] });
  const page = await openPage(`${daemon.url}/#/chats/${roundChat.id}`);
  await row(page, 'msg_new').getByText('Ich').waitFor();
  // Change the texts of the page from outside and record all changes. React would have to restore such a text if it
  // rendered the message again.
  await page.evaluate(() => {
    const changed: string[] = [];
    Reflect.set(window, 'changed', changed);
    new MutationObserver((records) => {
      for (const { target } of records) {
        const element = target instanceof Element ? target : target.parentElement;
        changed.push(element?.closest('[data-scroller-item]')?.id ?? 'list');
      }
    }).observe(document.querySelector('[aria-label=Nachrichten]') ?? document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
  });
  daemon.emit({ type: 'message.delta', chatId: roundChat.id, messageId: 'msg_new', delta: ' schreibe' });
  await row(page, 'msg_new').getByText('Ich schreibe').waitFor();
  const changed = await page.evaluate(() => Reflect.get(window, 'changed') as string[]);
  expect([...new Set(changed)]).toEqual(['m-msg_new']);
});

test.each([paulaChat, roundChat])('on a phone no figure covers a card ($title)', async ({ id: chatId }) => {
  const card = approvals[0]?.message.card;
  if (!card) throw new Error('There is no sample card');
  const message = aMessage({ id: 'msg_card', chatId, agentId: paula.id, text: '', card });
  const daemon = await withMessages({ [chatId]: [message] });
  const page = await openPage(`${daemon.url}/#/chats/${chatId}`, { viewport: SIZES.phone });
  const shown = row(page, 'msg_card');
  const cardBox = await shown.locator('[data-card]').boundingBox();
  const figureBox = await shown.getByRole('button', { name: /^Paulas Profil/ }).boundingBox();
  if (!cardBox || !figureBox) throw new Error('Card and figure are not both there');
  expect(figureBox.y + figureBox.height).toBeLessThanOrEqual(cardBox.y);
});

test('in a round, every button under an agent’s answer can be pressed', async () => {
  const members = [{ agentId: paula.id, role: 'member', muted: false } as const];
  const people = [{ userId: 'usr_owner', name: 'Ada Berger', role: 'owner' } as const];
  const chat = aChat({ type: 'group', title: 'Allein', group: aRound({ members, people }) });
  const daemon = await startFakeWithPage({
    app: { ...structuredClone(workforce), chats: [chat] },
    messages: {
      [chat.id]: [aMessage({ id: 'msg_answer', chatId: chat.id, agentId: paula.id, text: 'Gut.' })],
    },
  });
  const page = await openPage(`${daemon.url}/#/chats/${chat.id}`, { permissions: ['clipboard-write'] });
  const answer = row(page, 'msg_answer').first();
  await answer.getByText('Gut.').hover();
  await answer.getByRole('button', { name: 'Antwort kopieren' }).click();
  await answer.getByText('Antwort kopiert').waitFor();
  await answer.getByRole('button', { name: 'Im Thread antworten' }).click();
  await page.getByPlaceholder('Im Thread antworten — oder @jemand').fill('Danke');
  await page.keyboard.press('Enter');
  await answer.getByRole('button', { name: /1 Antwort/ }).waitFor();
});

test('the picture viewer steps through the pictures of a message, and starts again after the last one', async () => {
  const attachments = [1, 2, 3].map((number) =>
    anAttachment({ name: `Bild ${number}.png`, mime: 'image/png', kind: 'image' }),
  );
  const daemon = await withMessages({ [paulaChat.id]: [aMessage({ chatId: paulaChat.id, attachments })] });
  const page = await openPage(`${daemon.url}/#/chats/${paulaChat.id}`);
  await page.getByRole('button', { name: 'Bild 3.png groß anzeigen' }).click();
  const viewer = page.getByRole('dialog');
  await viewer.getByText('3 / 3').waitFor();
  await page.keyboard.press('ArrowRight');
  await viewer.getByText('1 / 3').waitFor();
  await page.keyboard.press('ArrowLeft');
  await viewer.getByRole('heading', { name: 'Bild 3.png' }).waitFor();
  await page.keyboard.press('Escape');
  await viewer.waitFor({ state: 'detached' });
});

test('a screen reader hears who said a message of a direct chat, and when', async () => {
  const created = '2026-03-02T09:15:00.000Z';
  const daemon = await withMessages({
    [paulaChat.id]: [
      aMessage({ chatId: paulaChat.id, author: 'human', text: 'Frage', created }),
      aMessage({ chatId: paulaChat.id, agentId: paula.id, text: 'Antwort', created }),
    ],
  });
  const page = await openPage(`${daemon.url}/#/chats/${paulaChat.id}`, { timezoneId: 'Europe/Berlin' });
  await page.getByRole('article', { name: 'Du, 10:15' }).getByText('Frage').waitFor();
  await page.getByRole('article', { name: 'Paula, 10:15' }).getByText('Antwort').waitFor();
});
