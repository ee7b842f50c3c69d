/*
 * Checks how a chat shows its messages: scrolling through long chats, cards whose code arrives
 * late, rendering, layout, threads, pictures and times. All tests share one daemon, so agents and
 * chats pile up and each test hires under names of its own. Many tests write messages straight
 * into the store, which needs no agent to answer, and then open the page. Where the course of an
 * answer matters, it is scripted with norvd.answer before the message is sent, and a pause holds
 * it at a chosen point until the test releases it.
 */
import type { Chat } from '@norv/shared/records/chat';
import { CEO_ID } from '@norv/shared/team/people';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { NewMessage } from '../../server/src/db/store/messages.ts';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { ownToolStep } from '../fakes/steps.ts';
import { holdRequest } from './support/held-requests.ts';
import { blankPage, openPage, SIZES } from './support/page.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

/** Adds messages of an agent to a chat, and returns their ids. */
function write({ agent }: Hired, chat: Chat, messages: Partial<NewMessage>[]): string[] {
  // The given fields are spread last, so a message can replace the author or the agent. The ids
  // come back in the order of the messages: ids[3] belongs to messages[3].
  return norvd.write((store) =>
    messages.map(
      (message) => store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, ...message }).id,
    ),
  );
}

const texts = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ text: `Nachricht ${index}` }));

/**
 * The default lets callers pass an id that may be undefined, such as one read with "?.".
 */
const row = (page: Page, id = '') => page.locator(`#m-${id}`);
const isSeen = (page: Page, id = '') =>
  row(page, id).evaluate((element) => {
    // The whole row has to lie within the height of the window. In a window 700 high, a row from
    // 680 to 720 does not count, and neither does a row that is taller than the window.
    const { top, bottom } = element.getBoundingClientRect();
    return top >= 0 && bottom <= innerHeight;
  });

test('a long chat leads to its beginning and back, and keeps what was begun in a message on the way', async () => {
  const paula = await norvd.hire('Paula');
  const card = answers[0]?.message.card ?? null;
  // The card is ids[0] and the texts follow, so there are 200 messages and ids[199] is "Nachricht
  // 198".
  const ids = write(paula, paula.chat, [{ card }, ...texts(199)]);
  const page = await openPage(`${norvd.url}/#/chats/${paula.chat.id}`);
  await row(page, ids[199]).waitFor();
  await expect.poll(() => isSeen(page, ids[199])).toBe(true);

  const list = page.getByRole('region', { name: 'Nachrichten' });
  await list.press('Home');
  // Begins an entry in the card without sending it, to be looked for after the way to the end and
  // back.
  await row(page, ids[0]).getByRole('textbox').fill('Halb fertig');
  await row(page, ids[10]).waitFor({ state: 'attached' });
  await list.press('End');
  await expect.poll(() => isSeen(page, ids[199])).toBe(true);
  // The message leaves the document once the list is at its end, which proves that only a part of
  // a long chat is drawn at a time.
  await row(page, ids[10]).waitFor({ state: 'detached' });
  // The focus has to go to one of the last 20 messages, which are in sight, and not to the text
  // field begun far up.
  await list.press('Tab');
  const focused = await page.evaluate(() => document.activeElement?.closest('[id^=m-]')?.id);
  expect(ids.slice(180).map((id) => `m-${id}`)).toContain(focused);
  await list.press('Home');
  await expect.poll(() => isSeen(page, ids[0])).toBe(true);
  expect(await row(page, ids[0]).getByRole('textbox').inputValue()).toBe('Halb fertig');

  // A printed list would otherwise seem complete.
  await page.emulateMedia({ media: 'print' });
  await page.getByText('Gedruckt wird nur der sichtbare Teil.').waitFor();
});

test('a chat opens at its end, although a long result above it is shortened only when it is drawn', async () => {
  const sepp = await norvd.hire('Sepp');
  const card = answers.map(({ message }) => message.card).find((one) => one?.type === 'result');
  const [result] = write(sepp, sepp.chat, [{ card }, ...texts(30)]);
  const page = await openPage(`${norvd.url}/#/chats/${sepp.chat.id}`);
  // The button appears once the result has been shortened, which changes its height. Only then
  // does the position say anything. It is above the visible part, so being attached is enough.
  await row(page, result).getByRole('button', { name: 'Weiterlesen' }).waitFor({ state: 'attached' });
  const list = page.getByRole('region', { name: 'Nachrichten' });
  // Pixels left below the visible part: with a height of 3000, scrolled to 2400 in a view of 600,
  // nothing is left.
  const left = () => list.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  // The scroll position can be a fraction while the two heights are rounded, so an exact zero
  // cannot be expected.
  await expect.poll(left).toBeLessThan(2);
});

test('a link leads to a message far up that is not loaded yet, like the code of its card', async () => {
  const berta = await norvd.hire('Berta');
  // Missions of earlier tries are still in the sidebar.
  const goal = `Zur Messe ${Date.now()}`;
  // The pause is the brief of the plan's only step, so Berta's work can be held until the end of
  // the test.
  const working = norvd.pause();
  const step = { key: 'a', title: 'Stand buchen', brief: working.step, agent: 'Berta' };
  norvd.answer(
    'Plane die Messe',
    ownToolStep('propose_plan', { goal, criteria: ['Der Stand steht'], steps: [step] }),
    '#say Hier ist der Plan.',
  );
  const chat = await norvd.ask<Chat>('POST', '/api/ceo/chats');
  await norvd.say(chat, 'Plane die Messe');
  const plan = async () => (await norvd.messages(chat)).find(({ card }) => card?.type === 'mission');
  // The plan arrives some time after the message, and its id is needed for everything that
  // follows.
  await expect.poll(plan).toBeDefined();
  const id = (await plan())?.id;
  await norvd.ask('POST', `/api/messages/${id}/plan`, {});
  // Written after the plan, so that 600 messages lie between it and the end of the chat. The
  // agentId given here replaces Berta's, because write lets the fields of a message win.
  write(
    berta,
    chat,
    texts(600).map((message) => ({ ...message, agentId: CEO_ID })),
  );

  const page = await blankPage();
  // The hold has to be in place before the app loads, hence the blank page.
  const code = await holdRequest(page, /assets\/lazy-cards/);
  // Starts in another chat, so that the link does the whole way: change the chat, load older
  // messages and scroll to the card.
  await page.goto(`${norvd.url}/#/chats/${berta.chat.id}`);
  // Waited for from before the click, so that a quick response is not missed. A request with
  // "before=" shows that the first load did not reach the message.
  const older = page.waitForResponse(/messages\?.*before=/);
  await page.getByRole('link', { name: goal }).click();
  await older;
  // The code is let through only after it was asked for, so the card gets its real height late and
  // the message still has to end up in sight.
  await code.arrived;
  code.release();
  await row(page, id).waitFor();
  await expect.poll(() => isSeen(page, id)).toBe(true);
  working.release();
});

test('a new card whose code is still loading leaves the rest of the chat in sight', async () => {
  const { agent } = await norvd.hire('Ulla');
  const waiting = norvd.pause();
  const step = { key: 'a', title: 'Kisten packen', brief: 'Packe.', agent: agent.name };
  const plan = ownToolStep('propose_plan', { goal: 'Umzug', criteria: ['Alles steht'], steps: [step] });
  // The pause comes before the plan, so the page can be open with the question in sight before
  // there is any card.
  norvd.answer('Plane den Umzug', waiting.step, plan);
  const chat = await norvd.ask<Chat>('POST', '/api/ceo/chats');
  await norvd.say(chat, 'Plane den Umzug');
  const page = await blankPage();
  const code = await holdRequest(page, /assets\/lazy-cards/);
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  const question = page.getByRole('region', { name: 'Nachrichten' }).getByText('Plane den Umzug');
  await question.waitFor();
  waiting.release();
  const { id } = await norvd.openCard(chat);
  // Attached, not visible: the row is there while the code of its card is still held back.
  await row(page, id).waitFor({ state: 'attached' });
  // Has to be asked before the release. React hides content with "display: none" when its Suspense
  // boundary falls back, and isVisible would then be false.
  expect(await question.isVisible()).toBe(true);
  await code.arrived;
  code.release();
  await row(page, id).getByRole('button', { name: 'Übernehmen' }).waitFor();
});

/** Starts a round of two new agents. */
async function startRound(...names: [string, string]): Promise<{ first: Hired; second: Hired; chat: Chat }> {
  // The two are hired one after the other, since the second await starts only when the first is
  // done.
  const [first, second] = [await norvd.hire(names[0]), await norvd.hire(names[1])];
  const memberIds = [first.agent.id, second.agent.id];
  return { first, second, chat: await norvd.ask<Chat>('POST', '/api/groups', { memberIds }) };
}

test('new text in an answer re-renders no other message', async () => {
  const { first, chat } = await startRound('Carla', 'Dora');
  write(first, chat, texts(20));
  // The first pause holds the answer at "Ich", the second at "Ich schreibe", so the answer is
  // still unfinished when the changes are read.
  const [begun, written] = [norvd.pause(), norvd.pause()];
  norvd.answer('was machst du', '#say Ich', begun.step, '#say schreibe', written.step);
  await norvd.say(chat, '@Carla was machst du');
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  const answer = page.locator('[data-scroller-item]').filter({ has: page.getByText('Ich', { exact: true }) });
  await answer.waitFor();
  // Change the texts of the page from outside and record all changes. React would have to restore such a text if it
  // rendered the message again.
  await page.evaluate(() => {
    const changed: string[] = [];
    // Kept on the window, because a later evaluate shares no variables with this one.
    Reflect.set(window, 'changed', changed);
    new MutationObserver((records) => {
      for (const { target } of records) {
        // A change of text is reported on the text node, which has no closest(), so its parent
        // element is taken.
        const element = target instanceof Element ? target : target.parentElement;
        // A change outside every message is noted as "list", so it fails the comparison just like
        // one in another message.
        changed.push(element?.closest('[data-scroller-item]')?.id ?? 'list');
      }
    }).observe(document.querySelector('[aria-label=Nachrichten]') ?? document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributes: true,
    });
  });
  // Read before the release: the locator looks for exactly "Ich" and finds nothing more once the
  // text has grown.
  const id = await answer.getAttribute('id');
  begun.release();
  await page.locator(`#${id}`).getByText('Ich schreibe').waitFor();
  const changed = await page.evaluate(() => Reflect.get(window, 'changed') as string[]);
  // However many changes there were, they must all lie in the growing answer.
  expect([...new Set(changed)]).toEqual([id]);
  written.release();
});

test.each(['direct chat', 'round'])('on a phone no figure covers a card (%s)', async (kind) => {
  // The two runs share a daemon, so the length of the kind keeps the names apart: "Emma 11" for
  // the direct chat and "Emma 5" for the round.
  const { first, chat } = await startRound(`Emma ${kind.length}`, `Frieda ${kind.length}`);
  // A round is started in both cases; for the direct chat, the first agent's own chat is used
  // instead.
  const place = kind === 'round' ? chat : first.chat;
  const [id] = write(first, place, [{ card: approvals[0]?.message.card ?? null }]);
  const page = await openPage(`${norvd.url}/#/chats/${place.id}`, { viewport: SIZES.phone });
  const cardBox = await row(page, id).locator('[data-card]').boundingBox();
  const figureBox = await row(page, id)
    .getByRole('button', { name: /^Profil .*von Emma/ })
    .boundingBox();
  // Playwright gives null for an element that is not visible, and without both boxes there is
  // nothing to compare.
  if (!cardBox || !figureBox) throw new Error('Card and figure are not both there');
  // y grows downwards: a figure at 40 with a height of 32 ends at 72, so the card may begin at 72
  // or below.
  expect(figureBox.y + figureBox.height).toBeLessThanOrEqual(cardBox.y);
});

test('in a round, every button under an agent’s answer can be pressed', async () => {
  const { first, second, chat } = await startRound('Gerda', 'Hanna');
  // Only one agent is left, as in a round whose other members are gone.
  await norvd.ask('DELETE', `/api/agents/${second.agent.id}`);
  const [id] = write(first, chat, [{ text: 'Gut.' }]);
  // Copying writes to the clipboard, which the browser allows only with this permission.
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`, { permissions: ['clipboard-write'] });
  const answer = row(page, id).first();
  await answer.getByText('Gut.').hover();
  await answer.getByRole('button', { name: 'Antwort kopieren' }).click();
  await answer.getByText('Antwort kopiert').waitFor();
  await answer.getByRole('button', { name: 'Im Thread antworten' }).click();
  await page.getByPlaceholder('Im Thread antworten — oder @jemand').fill('Danke');
  await page.keyboard.press('Enter');
  // Either number will do: the person's own answer is one, and a second may have joined it by the
  // time of the check.
  await answer.getByRole('button', { name: /[12] Antwort/ }).waitFor();
});

test('in a round with one person, the answers of a deleted agent keep its name', async () => {
  const { second, chat } = await startRound('Greta', 'Hilde');
  // Written while the agent is still there, so the message has to find a name for an author who is
  // gone when the page opens.
  write(second, chat, [{ text: 'Die Liege kostet 1.250 €.' }]);
  await norvd.ask('DELETE', `/api/agents/${second.agent.id}`);
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  await page.getByRole('main').getByText('Hilde (nicht mehr im Team)', { exact: true }).waitFor();
});

test('the picture viewer steps through the pictures of a message, and starts again after the last one', async () => {
  const { chat } = await norvd.hire('Ida');
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  // A screenshot is a ready-made real PNG. All three files share its bytes and differ only in
  // name.
  const picture = { mimeType: 'image/png', buffer: await page.screenshot() };
  await page
    .locator('input[type=file]')
    .setInputFiles([1, 2, 3].map((number) => ({ name: `Bild ${number}.png`, ...picture })));
  await page.getByRole('button', { name: 'Senden', exact: true }).click();
  // Begins at the last picture, so a single step to the right already has to lead round to the
  // first, and a step to the left back to the third.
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
  const klara = await norvd.hire('Klara');
  // The first message replaces the author and the agent, so the chat holds one text from each
  // side.
  write(klara, klara.chat, [{ author: 'human', agentId: null, text: 'Frage' }, { text: 'Antwort' }]);
  // The store is given a fixed time for both messages, because the expected names contain the time
  // of day. In winter, 09:15 UTC is 10:15 in Berlin.
  norvd.write(({ db }) =>
    db
      .prepare('UPDATE messages SET created = ? WHERE chat_id = ?')
      .run('2026-03-02T09:15:00.000Z', klara.chat.id),
  );
  const page = await openPage(`${norvd.url}/#/chats/${klara.chat.id}`, { timezoneId: 'Europe/Berlin' });
  await page.getByRole('article', { name: 'Du, 10:15' }).getByText('Frage').waitFor();
  await page.getByRole('article', { name: 'Klara, 10:15' }).getByText('Antwort').waitFor();
});

test('after a night in which the computer slept, the headings of the days are right within a minute', async () => {
  const edda = await norvd.hire('Edda');
  write(edda, edda.chat, [{ text: 'Der Termin ist um drei' }]);
  // This is 18:00 in Berlin, well before midnight, so the message counts as today's at first.
  const evening = '2026-03-02T17:00:00.000Z';
  norvd.write(({ db }) =>
    db.prepare('UPDATE messages SET created = ? WHERE chat_id = ?').run(evening, edda.chat.id),
  );
  const page = await blankPage({ timezoneId: 'Europe/Berlin' });
  // The clock is replaced before the app loads, so that the app's own timers run on it.
  await page.clock.install({ time: evening });
  await page.goto(`${norvd.url}/#/chats/${edda.chat.id}`);
  const messages = page.getByRole('region', { name: 'Nachrichten' });
  await messages.getByText('Heute', { exact: true }).waitFor();
  // Timers stand still while a computer sleeps, so only the time of day moves.
  await page.clock.setSystemTime('2026-03-03T07:00:00.000Z');
  // Fires the timers that fall due within one minute. The date has to be checked again in that
  // time, without a reload or any input.
  await page.clock.runFor(60_000);
  await messages.getByText('Gestern', { exact: true }).waitFor();
});
