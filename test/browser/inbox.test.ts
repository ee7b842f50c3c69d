/*
 * Checks in a real browser how the page at `#/needs-you` shows, focuses and clears what waits for
 * the person. The tests set up through the daemon's API: `hire` creates an agent, and `ask`
 * scripts a reply and sends the message that triggers it. `ask` returns only once the daemon's own
 * waiting list has grown by one, so a page opened afterwards has something to show. The daemon and
 * the `team` list are shared by the tests. `prepareItems` therefore first deletes the agents hired
 * so far, because the tests that call it compare exact card counts.
 */
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { Locator, Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { openPage, SIZES } from './support/page.ts';
import { type Hired, shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();
// Only people who see tasks have an inbox.
beforeAll(() => norvd.ask('PUT', '/api/view-settings', { tasks: true }));
/**
 * Agents hired since `prepareItems` last emptied the list. `hire` also takes the next name from
 * its length, so numbering starts again at "Kollege 1" after each clean-up.
 */
const team: Hired[] = [];

/**
 * Asks the daemon instead of a page, so items can be prepared before a browser is open.
 */
const waiting = () => norvd.ask<Message[]>('GET', '/api/needs-you');
const MAIL = { to: 'kunde@example.com', subject: 'Angebot', body: 'Guten Tag' };

/** Has a new agent call a tool, and waits for its card. */
async function addItem(call: string): Promise<Hired> {
  const hired = await hire();
  await ask(hired.chat, call);
  return hired;
}

/**
 * Agents must be created here and not directly through `norvd.hire`, or the next `prepareItems`
 * would not delete them and its counts would be off.
 */
async function hire(): Promise<Hired> {
  const hired = await norvd.hire(`Kollege ${team.length + 1}`, { connectors: ['Mail'] });
  team.push(hired);
  return hired;
}

/** Sends an agent a message that it answers with this step, and waits for the card that follows. */
async function ask(chat: Chat, step: string): Promise<void> {
  // Read before the message goes out, or the new card could already be counted. The number also
  // makes the request text differ from those of the items still waiting: with 2 waiting, the agent
  // gets "Bitte Nummer 2." and the poll expects 3.
  const before = (await waiting()).length;
  const request = `Bitte Nummer ${before}.`;
  // The reply has to be scripted before the message that asks for it is sent.
  norvd.answer(request, step, '#say Mache ich.');
  await norvd.say(chat, request);
  await expect.poll(waiting).toHaveLength(before + 1);
}

/** Lets a result, two approvals and a question in a project wait for the person, and nothing else. */
async function prepareItems(): Promise<void> {
  // `splice(0)` empties `team` and hands over its old content in one go, so no deleted agent stays
  // in the list.
  for (const { agent } of team.splice(0)) await norvd.ask('DELETE', `/api/agents/${agent.id}`);
  const options = ['Reisen', 'Messe Hannover', 'Privat'];
  const question = { question: 'Auf welche Kostenstelle soll ich die Bahntickets buchen?', options };
  const result = { title: 'Drei Angebote', content: 'Das erste ist das günstigste.' };
  const { agent } = await addItem(toolStep('mcp__claude_ai_Mail__delete_message', { id: '4711' }));
  const colleague = await hire();
  // The colleague delegates, and the first agent reports the result. Each `ask` still adds exactly
  // one item, so the four calls in this function leave four: two approvals, a result and a
  // question.
  await ask(colleague.chat, delegateStep(agent.name, 'Vergleich', ownToolStep('report_result', result)));

  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Website' });
  const values = { agentId: colleague.agent.id };
  // The question is the only item raised in a project chat, which lets a test hide it with the
  // project filter.
  const inProject = await norvd.ask<Chat>('POST', `/api/projects/${project.id}/chats`, values);
  await ask(inProject, delegateStep(agent.name, 'Tickets', ownToolStep('ask_question', question)));
  await addItem(toolStep('mcp__claude_ai_Mail__send', MAIL));
}

const items = (page: Page) => page.getByRole('main').getByRole('article');
const questionItem = (page: Page) => items(page).filter({ hasText: 'Auf welche Kostenstelle' });

test('an item that the address names comes into view whatever hides it, and once decided it is gone everywhere', async () => {
  await prepareItems();
  const page = await openPage(`${norvd.url}/#/needs-you`);
  // A second page that is never touched shows whether a decision also arrives where it was not
  // made.
  const other = await openPage(`${norvd.url}/#/needs-you`);
  // Two filters hide the question: it belongs to a project, and it is not a result. Of the four
  // cards only the result remains.
  await page.getByRole('combobox', { name: 'Nach Projekt filtern' }).click();
  await page.getByRole('option', { name: 'Ohne Projekt' }).click();
  await page.getByRole('button', { name: 'Ergebnisse 1' }).click();
  await expect.poll(() => items(page).count()).toBe(1);

  await page.getByRole('navigation', { name: 'Norvd' }).getByText('Auf welche Kostenstelle').click();
  await questionItem(page).waitFor();
  // Four cards again means that following the sidebar entry lifted both filters, not just the one
  // nearest to the question.
  expect(await items(page).count()).toBe(4);
  await expect
    .poll(() => questionItem(page).evaluate((item) => item.contains(document.activeElement)))
    .toBe(true);
  // The whole card has to lie between 0 and 900, not just its top edge. Playwright gives a null
  // box for an element that isn't visible, which counts as out of view.
  const isInView = async () => {
    const box = await questionItem(page).boundingBox();
    return box !== null && box.y >= 0 && box.y + box.height <= 900;
  };
  // The list scrolls smoothly, so poll.
  await expect.poll(isInView).toBe(true);

  await questionItem(page).getByRole('button', { name: 'Reisen' }).click();
  for (const window of [page, other]) {
    // The text can stand in several places on a page. `first()` is looked up anew while waiting,
    // so it is detached only when no match is left.
    await window.getByText('Auf welche Kostenstelle').first().waitFor({ state: 'detached' });
    expect(await items(window).count()).toBe(3);
  }
});

test('whoever works through the inbox with the keyboard goes on with the next card', async () => {
  await prepareItems();
  const page = await openPage(`${norvd.url}/#/needs-you`);
  // Gives the id of the card around the focused element, or undefined when the focus is outside
  // the cards.
  const focused = () => page.evaluate(() => document.activeElement?.closest('article')?.id);
  // `evaluateAll` doesn't wait for elements, so the fourth card must be there before the order is
  // read.
  await items(page).nth(3).waitFor();
  const order = await items(page).evaluateAll((list) => list.map(({ id }) => id));
  await items(page).first().getByRole('button', { name: 'Ablehnen' }).focus();
  await page.keyboard.press('Enter');
  // Enter in the empty field is enough to reject; a reason isn't required.
  await page.getByRole('textbox', { name: 'Begründung' }).press('Enter');
  await expect.poll(focused).toBe(order[1]);

  // The focus stays when somebody else decides a card.
  const result = (await waiting()).find(({ card }) => card?.type === 'result');
  await norvd.ask('POST', `/api/messages/${result?.id}/seen`);
  // Four cards less the rejected one and the result leave two. Waiting for that count first makes
  // sure that the focus is checked after the page has reacted.
  await expect.poll(() => items(page).count()).toBe(2);
  expect(await focused()).toBe(order[1]);
});

test('on a phone, a round that waits for an answer stands in the inbox, also below cards', async () => {
  await norvd.ask('PUT', '/api/owner', { name: 'Olga' });
  const { agent } = await addItem(toolStep('mcp__claude_ai_Mail__send', MAIL));
  const memberIds = [agent.id, (await hire()).agent.id];
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Umzug', memberIds });
  // The key is only part of the message sent below, which also carries the mention of the agent.
  // The name after "@" has to match the owner's name set above.
  norvd.answer('Wann denn', '#say @Olga Reicht Freitag?');
  await norvd.say(round, `@${agent.name} Wann denn?`);
  const page = await openPage(`${norvd.url}/#/needs-you`, { viewport: SIZES.phone });
  await items(page).first().waitFor();
  // The round appears as a link, not as an `article`, so `items` doesn't find it. The wait for a
  // card above ensures that the link is looked for on a page that has cards.
  await page.getByRole('main').getByRole('link', { name: 'Umzug wartet auf dich' }).click();
  await page.getByText('Reicht Freitag?').first().waitFor();
});

test('the subject of a mail to long addresses can be read in the sidebar and on the folded card', async () => {
  const to = ['friedhofsverwaltung@goerlitz.example.com', 'huber@example.com'];
  const input = { ...MAIL, to, subject: 'Grabstelle 14' };
  const { chat } = await addItem(toolStep('mcp__claude_ai_Mail__send', input));
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  // Lists cut a title after some lines. Its hidden lines lie below the box.
  const isShown = (line: Locator) =>
    line.evaluate((box) => {
      // The title may consist of several nested elements, so each text node is searched by itself.
      const text = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
      while (text.nextNode()) {
        const at = text.currentNode.textContent?.indexOf('Grabstelle 14') ?? -1;
        if (at < 0) continue;
        // A range measures only the subject's own words. The box of the whole element would say
        // nothing about which line they are on.
        const range = document.createRange();
        range.setStart(text.currentNode, at);
        range.setEnd(text.currentNode, at + 'Grabstelle 14'.length);
        // One pixel of tolerance absorbs fractional line heights.
        return range.getBoundingClientRect().bottom <= box.getBoundingClientRect().bottom + 1;
      }
      return false;
    });
  const titleIn = (area: Locator) => area.locator('[class*=line-clamp]', { hasText: 'Grabstelle 14' });
  expect(await isShown(titleIn(page.getByRole('navigation', { name: 'Norvd' })))).toBe(true);
  const card = page.locator('[data-card]').last();
  // Rejecting the mail folds the card, and the subject must still be readable in that state.
  await card.getByRole('button', { name: 'Ablehnen' }).press('Enter');
  await card.getByRole('textbox').press('Enter');
  expect(await isShown(titleIn(card))).toBe(true);
});
