/*
 * Checks what becomes of decisions, messages, hints, recordings and wishes when the connection to
 * the daemon fails while they are on their way. The tests share one daemon and hire their own
 * agents, whose replies are scripted beforehand with `norvd.answer` or `norvd.answerAs`. A page
 * usually talks to the daemon through a line that the test can disturb, or has single requests
 * aborted, while the test itself asks the daemon directly for what really arrived. Since the
 * daemon is shared, held agents have to be released and open cards decided, or later tests wait in
 * vain for `atRest`.
 */
import { stat } from 'node:fs/promises';
import { fields } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { Commitment } from '@norv/shared/records/routine';
import type { AppState } from '@norv/shared/records/state';
import type { Task } from '@norv/shared/records/task';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { delegateStep, ownToolStep, toolStep } from '../fakes/steps.ts';
import { holdRequest, recordRequests } from './support/held-requests.ts';
import { type Line, startLine } from './support/line.ts';
import { openPage } from './support/page.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

const field = (page: Page) => page.locator('main textarea');
/**
 * The name must match exactly, so that a button whose name merely contains the word is not clicked
 * by mistake.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

/**
 * The line is returned together with the page, so that the test can cut it later. The composer is
 * awaited first, since a line that is cut too early would keep the page itself from loading.
 */
async function openChat({ id }: Chat): Promise<{ page: Page; line: Line }> {
  const line = await startLine(norvd.url);
  const page = await openPage(`${line.url}/#/chats/${id}`);
  await field(page).waitFor();
  return { page, line };
}

/** Lets a new agent with this name write a mail, whose approval then waits in its chat. */
async function askForMail(name: string, to: string, body = 'Bitte zahlen.'): Promise<Chat> {
  const { chat } = await norvd.hire(name, { connectors: ['Mail'] });
  const mail = { to: [to], subject: 'Rechnung', body };
  // The address is part of the order's words. This ties the scripted reply to this order, although
  // other tests use the same daemon.
  norvd.answer(`Schreib an ${to}`, toolStep('mcp__claude_ai_Mail__send', mail), '#say Gut.');
  await norvd.say(chat, `Schreib an ${to}`);
  return chat;
}

/** Ends the page without a word, as a phone does that needs the memory, and opens it again on a line that works. */
async function crash(page: Page, line: Line): Promise<Page> {
  // The new page comes from the same context and so shares the stored data of the crashed one.
  // This is how it can find what was left behind.
  const next = await page.context().newPage();
  const crashed = page.waitForEvent('crash');
  const devtools = await page.context().newCDPSession(page);
  // The command is not awaited, because the page that would answer it is ending. A rejection is
  // swallowed, and the `crash` event, which is awaited from before the command, tells when the
  // page is gone.
  devtools.send('Page.crash').catch(() => {});
  await crashed;
  line.set('up');
  await next.goto(page.url());
  return next;
}

/**
 * Gives the first task of the agent, or `undefined` while there is none. Callers therefore poll
 * its status with `?.`.
 */
async function taskOf({ id }: Agent): Promise<Task | undefined> {
  return (await norvd.ask<Task[]>('GET', '/api/tasks')).find(({ agentId }) => agentId === id);
}

/** Hires an agent, and a colleague who gives them a task. It runs until `pause` is released. */
async function hireWithTask(name: string, colleague: string) {
  // `chat` is that of the colleague who gives the order, and `agent` is the one who carries it
  // out. A test that needs the task has to look it up with `taskOf(agent)`.
  const { agent } = await norvd.hire(name);
  const { chat } = await norvd.hire(colleague);
  const pause = norvd.pause();
  // Later tests wait until all agents are at rest, also after a failure.
  onTestFinished(pause.release);
  const order = `Lass ${name} anfangen`;
  norvd.answer(order, delegateStep(name, 'Hotel suchen', pause.step), '#say Gut.');
  await norvd.say(chat, order);
  await expect.poll(async () => (await taskOf(agent))?.status).toBe('running');
  return { agent, chat, pause };
}

/** Approves the chat's card on a line that lets no decision through. `passHours` brings it back three hours later. */
async function approveOffline(chat: Chat): Promise<{ page: Page; passHours: () => Promise<void> }> {
  // The clock has to be installed before the app loads, so that the app's timers are created on
  // it. The page is therefore opened empty and sent to the chat afterwards.
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  await page.route(/\/approve$/, (route) => route.abort());
  await button(page, 'Erlauben').click();
  await page.getByText('Deine Freigabe wird wiederholt').waitFor();
  // The order matters. The hours pass while approvals are still aborted, so none can slip through
  // early. Then the way is opened, and the last 20 seconds let the page's waiting timers run and
  // try again.
  const passHours = async () => {
    await page.clock.fastForward('03:00:00');
    await page.unroute(/\/approve$/);
    await page.clock.runFor(20_000);
  };
  return { page, passHours };
}

test.each(['held', 'lost'] as const)(
  'the last decision on a card counts when the line was %s',
  async (state) => {
    const { chat } = await norvd.hire('Paula', { connectors: ['Mail'] });
    // The state is part of the address. The calls of the connector are collected for the whole
    // daemon, and the check at the end finds those of this run by that word.
    const mail = { to: [`${state}@example.com`], subject: 'Rechnung', body: 'Bitte zahlen.' };
    norvd.answer('Schreib Weber', toolStep('mcp__claude_ai_Mail__send', mail), '#say Gut.');
    await norvd.say(chat, 'Schreib Weber');
    const { page, line } = await openChat(chat);
    await button(page, 'Erlauben').waitFor();

    line.set(state);
    await button(page, 'Erlauben').click();
    await page.getByText('Freigabe wird gesendet …').waitFor();
    await page.getByText('Deine Freigabe wird wiederholt').waitFor();
    await button(page, 'Ablehnen').click();
    await page.getByRole('textbox', { name: 'Begründung' }).fill('Doch nicht');
    await page.keyboard.press('Enter');
    await page.getByText('Deine Ablehnung wird wiederholt').waitFor();
    // The line is repaired right before the reload, so the rejection may have to be taken over by
    // the freshly loaded page. The approval that came first must not win there.
    line.set('up');
    await page.reload();
    await page.getByText('abgelehnt', { exact: true }).first().waitFor();
    await norvd.atRest();
    expect(norvd.connectorCalls().filter(({ input }) => JSON.stringify(input).includes(state))).toEqual([]);
  },
);

test.each(['Ablehnen', 'Ändern', '/stopp'])(
  'an approval on a line that stands still can be taken back at once with %s',
  async (second) => {
    const { chat } = await norvd.hire(`Rosa ${second}`, { connectors: ['Mail'] });
    const mail = { to: ['sofort@example.com'], subject: 'Rechnung', body: 'Bitte zahlen.' };
    norvd.answer(`Schreib vor ${second}`, toolStep('mcp__claude_ai_Mail__send', mail), '#say Gut.');
    await norvd.say(chat, `Schreib vor ${second}`);
    const { page, line } = await openChat(chat);
    await button(page, 'Erlauben').waitFor();
    line.set('held');
    await button(page, 'Erlauben').click();
    await page.getByText('Freigabe wird gesendet …').waitFor();
    // The three ways differ in where they start. `/stopp` is typed into the composer, while the
    // other two are buttons on the card. All of them are used while the page still says that the
    // approval is being sent.
    if (second === '/stopp') {
      await field(page).fill(second);
      await field(page).press('Enter');
    } else await button(page, second).click();
    line.set('up');
    // Opening the form is enough to take back the approval, but it leaves the card undecided. The
    // form is closed and the card rejected, so that the agent can come to rest.
    if (second === 'Ändern') {
      await button(page, 'Verwerfen').click();
      await button(page, 'Ablehnen').click();
    }
    if (second !== '/stopp') await page.getByRole('textbox', { name: 'Begründung' }).press('Enter');
    await norvd.atRest();
    expect(JSON.stringify(norvd.connectorCalls())).not.toContain('sofort@');
  },
);

test('no approval arrives while its person changes the mail', async () => {
  const chat = await askForMail('Petra', 'betrag@example.com', 'Ich zahle 500 Euro.');
  const { page, line } = await openChat(chat);
  await button(page, 'Erlauben').waitFor();
  line.set('lost');
  await button(page, 'Erlauben').click();
  const waits = page.getByText('Deine Freigabe wird wiederholt');
  await waits.waitFor();
  // Opening the form withdraws the waiting approval. The line then works again, so an approval
  // that was still waiting would now send the mail with 500 euros.
  await button(page, 'Ändern').click();
  line.set('up');
  await waits.waitFor({ state: 'detached' });
  await page.getByLabel('Text', { exact: true }).fill('Ich zahle 50 Euro.');
  await button(page, 'Geändert freigeben').click();
  await page.getByText('Gut.', { exact: true }).first().waitFor();
  const sent = norvd.connectorCalls().map(({ input }) => fields(input));
  // The list must hold exactly one mail to this address, since `toMatchObject` also compares the
  // length of an array. A mail with 500 euros before or after the corrected one would fail.
  expect(sent.filter(({ to }) => String(to) === 'betrag@example.com')).toMatchObject([
    { body: 'Ich zahle 50 Euro.' },
  ]);
});

test('a sum that is corrected while its approval waits for the line goes out as corrected', async () => {
  const chat = await askForMail('Pelle', 'summe@example.com', 'Ich zahle 900 Euro.');
  const { page, line } = await openChat(chat);
  await button(page, 'Ändern').click();
  const text = page.getByLabel('Text', { exact: true });
  await text.fill('Ich zahle 500 Euro.');
  line.set('lost');
  await button(page, 'Geändert freigeben').click();
  const waits = page.getByText('Deine Freigabe wird wiederholt');
  await waits.waitFor();
  // Here an approval with edits is waiting. Changing the text once more takes it back, so the
  // repaired line carries nothing until the form is approved again with 50 euros.
  await text.fill('Ich zahle 50 Euro.');
  line.set('up');
  await waits.waitFor({ state: 'detached' });
  await button(page, 'Geändert freigeben').click();
  await page.getByText('Gut.', { exact: true }).first().waitFor();
  const sent = norvd.connectorCalls().map(({ input }) => fields(input));
  expect(sent.filter(({ to }) => String(to) === 'summe@example.com')).toMatchObject([
    { body: 'Ich zahle 50 Euro.' },
  ]);
});

test.each(['Ablehnen', 'Stoppen'])('%s takes back an approval that waits in another window', async (name) => {
  const chat = await askForMail(`Nora ${name}`, `${name}@example.com`);
  const { page, line } = await openChat(chat);
  const second = await page.context().newPage();
  await second.goto(page.url());
  // Both windows have to show the open card before the line goes down, because afterwards neither
  // of them can load it.
  for (const window of [page, second]) await button(window, 'Erlauben').waitFor();
  line.set('down');
  await button(page, 'Erlauben').click();
  const waits = page.getByText('Deine Freigabe wird wiederholt');
  await waits.waitFor();
  await button(second, name).click();
  if (name === 'Ablehnen') await second.getByRole('textbox', { name: 'Begründung' }).press('Enter');
  // The line is still down here. The first window therefore learns from the second one, and not
  // from the daemon, that its approval no longer counts.
  await waits.waitFor({ state: 'detached' });
  line.set('up');
  await button(page, 'Erlauben').waitFor({ state: 'detached' });
  await norvd.atRest();
  expect(JSON.stringify(norvd.connectorCalls())).not.toContain(`${name}@`);
});

// `calls` is how often the agent tries to send the mail after the approval, and `sent` is how many
// mails leave. With an objection it tries once and is refused, which gives 1 and 0. With thanks it
// tries again and succeeds, which gives 2 and 1.
test.each([
  { words: 'Halt, nicht schicken!', calls: 1, sent: 0, place: 'same' },
  { words: 'Danke, super!', calls: 2, sent: 1, place: 'same' },
  { words: 'Halt, bloß nicht!', calls: 1, sent: 0, place: 'other' },
  { words: 'Danke, prima!', calls: 2, sent: 1, place: 'other' },
])('the agent reads $words from the $place window before it uses the approval', async (one) => {
  const name = `Karin ${one.sent} ${one.place}`;
  const { chat } = await norvd.hire(name, { connectors: ['Mail'] });
  const mail = { to: [`${one.place}${one.sent}@example.com`], subject: 'Rechnung', body: 'Bitte zahlen.' };
  const send = toolStep('mcp__claude_ai_Mail__send', mail);
  norvd.answerAs(name, 'Schreib Weber', send, '#say Gut.');
  norvd.answerAs(name, one.words, '#say Verstanden.');
  // The first call is refused with the words. The agent repeats it only if they allow that.
  const calls = Array.from({ length: one.calls }, () => send);
  norvd.answerAs(name, 'Freigegeben: ', ...calls, '#say Gelesen.');
  await norvd.say(chat, 'Schreib Weber');
  const { page, line } = await openChat(chat);
  await button(page, 'Erlauben').waitFor();
  let second = page;
  if (one.place === 'other') {
    second = await page.context().newPage();
    await second.goto(page.url());
    await button(second, 'Erlauben').waitFor();
    // If the windows did not wait for each other, the objection would come too late, and the thanks too early.
    await (one.sent ? delayPosts(page, /\/approve$/) : delayPosts(second, SEND));
  }
  line.set('lost');
  await button(page, 'Erlauben').click();
  await page.getByText('Freigabe wird gesendet …').waitFor();
  await field(second).fill(one.words);
  await field(second).press('Enter');
  await second.getByText(WAITS).waitFor();
  line.set('up');
  await page.getByText('Gelesen.', { exact: true }).first().waitFor();
  await norvd.atRest();
  const sent = norvd.connectorCalls().filter(({ input }) => String(fields(input).to) === mail.to[0]);
  const cards = (await norvd.messages(chat)).filter(({ card }) => card?.type === 'approval');
  // Besides the number of mails, the number of approval cards is checked. It must stay at 1, so
  // the repeated call uses the approval that was given and does not ask the person again.
  expect([sent.length, cards.length]).toEqual([one.sent, 1]);
});

test.each([
  { words: 'Halt, nicht senden!', place: 'task', sent: 0 },
  { words: 'Halt, lass das!', place: 'chat', sent: 0 },
  { words: 'Danke, perfekt!', place: 'task', sent: 1 },
])('a task reads $words from its $place before it uses the approval', async ({ words, place, sent }) => {
  const name = `Hilde ${place} ${sent}`;
  const { chat: ordering } = await norvd.hire(`Heidi ${place} ${sent}`);
  const { agent, chat } = await norvd.hire(name, { connectors: ['Mail'] });
  const mail = { to: [`auftrag-${place}${sent}@example.com`], subject: 'Rechnung', body: 'Bitte zahlen.' };
  const send = toolStep('mcp__claude_ai_Mail__send', mail);
  // The daemon answers the first call with the person's words. The agent repeats the call only after thanks.
  const brief = sent ? `${send}\n${send}` : send;
  norvd.answer(`Lass ${name}`, delegateStep(name, 'Rechnung schicken', brief), '#say Gut.');
  await norvd.say(ordering, `Lass ${name} schreiben`);
  // Once the card is open, the task exists, so the lookup after this finds it.
  await norvd.openCard(chat);
  const task = await taskOf(agent);
  const { page, line } = await openChat(chat);
  await button(page, 'Erlauben').waitFor();
  const second = await page.context().newPage();
  await second.goto(place === 'task' ? `${line.url}/#/tasks/${task?.id}` : page.url());
  // The same words can be entered in two places. On the task's page there is a field for words
  // instead of the approval, and in the chat it is the normal composer.
  const hint =
    place === 'task' ? second.getByRole('textbox', { name: /^Statt der Freigabe/ }) : field(second);
  await hint.waitFor();
  // The optional `s` covers both addresses, `/message` for a task and `/messages` for a chat. The
  // words are held up for 1.5 seconds, so an approval that did not wait for them would arrive
  // first.
  await delayPosts(second, /\/messages?$/);
  line.set('lost');
  await button(page, 'Erlauben').click();
  await page.getByText('Freigabe wird gesendet …').waitFor();
  await hint.fill(words);
  await hint.press('Enter');
  await second.getByText(WAITS).waitFor();
  line.set('up');
  // The agent reports no result, so the task ends as blocked.
  await expect.poll(async () => (await taskOf(agent))?.status).toBe('blocked');
  const mails = norvd.connectorCalls().filter(({ input }) => String(fields(input).to) === mail.to[0]);
  expect(mails).toHaveLength(sent);
});

test('a proposal that waits with its edits for the line is taken back when its form is closed', async () => {
  const { chat } = await norvd.hire('Gerda');
  const routine = { title: 'Wasser', kind: 'message', text: 'Trink etwas', schedule: 'täglich 14:00' };
  norvd.answer('Erinnere mich', ownToolStep('propose_routine', routine), '#say Gut.');
  await norvd.say(chat, 'Erinnere mich');
  const { page, line } = await openChat(chat);
  await button(page, 'Ändern').click();
  await page.getByRole('textbox', { name: 'Nachricht', exact: true }).fill('Trink Kaffee');
  line.set('lost');
  await button(page, 'Einrichten').click();
  const waits = page.getByText('Deine Entscheidung wird wiederholt');
  await waits.waitFor();
  // Closing the form takes back the decision together with its edits. The second click on
  // `Einrichten` therefore sets up the proposal as the agent wrote it, and the card ends with
  // `Trink etwas` instead of `Trink Kaffee`.
  await button(page, 'Fertig').click();
  await waits.waitFor({ state: 'detached' });
  line.set('up');
  await button(page, 'Einrichten').click();
  await button(page, 'Einrichten').waitFor({ state: 'detached' });
  const cards = (await norvd.messages(chat)).flatMap(({ card }) => (card?.type === 'routine' ? card : []));
  expect(cards).toMatchObject([{ status: 'applied', text: 'Trink etwas' }]);
});

/** Holds up the page's POST requests to matching addresses for long enough to be overtaken. */
const delayPosts = (page: Page, address: RegExp) =>
  page.route(address, async (route) => {
    if (route.request().method() === 'POST') await new Promise((resolve) => setTimeout(resolve, 1500));
    await route.continue();
  });

test('an approval that waits for the line arrives, unless a stop goes first', async () => {
  const { chat } = await norvd.hire('Karla', { connectors: ['Mail'] });
  const { page, line } = await openChat(chat);
  // Leaves the line down and the approval waiting. The caller decides what happens before
  // `arrived` repairs the line. The subject serves as the order's words too, so each mail has its
  // own scripted reply.
  const approve = async (subject: string) => {
    const mail = { to: ['weber@example.com'], subject, body: 'Bitte zahlen.' };
    norvd.answer(subject, toolStep('mcp__claude_ai_Mail__send', mail), '#say Gut.');
    await norvd.say(chat, subject);
    await button(page, 'Erlauben').waitFor();
    line.set('down');
    await button(page, 'Erlauben').click();
    await page.getByText('Deine Freigabe wird wiederholt').waitFor();
  };
  // Waits until the approval is no longer repeated and the agent is at rest before it reads the
  // subjects. Reading earlier could miss a mail that is still on its way, and make the stop look
  // successful.
  const arrived = async () => {
    line.set('up');
    await page.getByText('Deine Freigabe wird wiederholt').waitFor({ state: 'detached' });
    await norvd.atRest();
    return norvd.connectorCalls().map(({ input }) => fields(input).subject);
  };
  await approve('Mahnung eins');
  expect(await arrived()).toContain('Mahnung eins');

  await approve('Mahnung zwei');
  await button(page, 'Stoppen').click();
  await page.getByText('wird gestoppt, sobald norvd antwortet …').waitFor();
  expect(await arrived()).not.toContain('Mahnung zwei');
});

test('words go before a waiting approval, also if the next page loads its composer late', async () => {
  const chat = await askForMail('Petronella', 'zuletzt@example.com');
  await norvd.ask('PUT', '/api/view-settings', { tasks: true });
  const { page, line } = await openChat(chat);
  await button(page, 'Erlauben').waitFor();
  line.set('lost');
  await button(page, 'Erlauben').click();
  await page.getByText('Deine Freigabe wird wiederholt').waitFor();
  await field(page).fill('Halt, nicht schicken!');
  await field(page).press('Enter');
  // The empty field shows that the page has taken over the message. If the page were closed before
  // that, the words could be lost instead of waiting.
  await expect.poll(() => field(page).inputValue()).toBe('');
  const next = await page.context().newPage();
  await page.close();
  line.set('up');
  // Collects the kinds of successful POST requests in the order of their responses. Loading
  // messages with GET and failed attempts are left out, so the first entry is what really reached
  // the daemon first.
  const arrived: string[] = [];
  next.on('response', (response) => {
    const [what] = /(messages|approve)$/.exec(response.url()) ?? [];
    if (what && response.ok() && response.request().method() === 'POST') arrived.push(what);
  });
  // The new page opens on a view other than the chat, and the code of its composer comes three
  // seconds late. The approval has to wait even so, since the objection is stored and would
  // otherwise be overtaken.
  await next.route(/\/composer-[^/]+\.js$/, async (route) => {
    await next.waitForTimeout(3000);
    await route.continue();
  });
  await next.goto(`${line.url}/#/needs-you`);
  await expect.poll(() => arrived).toContain('approve');
  expect(arrived[0]).toBe('messages');
});

test('a message does not overtake the approval before it', async () => {
  const chat = await askForMail('Olivia', 'langsam@example.com');
  const { page } = await openChat(chat);
  const approval = await holdRequest(page, /\/approve$/);
  await button(page, 'Erlauben').click();
  await approval.arrived;
  await field(page).fill('Danke, super!');
  await field(page).press('Enter');
  // The pause is long enough for the message to arrive if it did not wait for the approval.
  await page.waitForTimeout(1000);
  approval.release();
  // The two messages are the order and the thanks. The approval was released first, so the mail
  // must have gone out.
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(2);
  await norvd.atRest();
  expect(JSON.stringify(norvd.connectorCalls())).toContain('langsam@');
});

test('an approval does not wait for the file of a message in another chat', async () => {
  const chat = await askForMail('Jette', 'ebbe@example.com');
  const { page, line } = await openChat((await norvd.hire('Jutta')).chat);
  // The addresses of the two chats differ only after the `#`. Moving between them keeps the same
  // page loaded, so the approval and the message with its file wait side by side in one window.
  const other = page.url();
  await page.goto(`${line.url}/#/chats/${chat.id}`);
  await button(page, 'Erlauben').waitFor();
  // Uploads go on failing after the line is repaired. The message in the other chat therefore
  // stays stuck, and the approval has to get past it.
  await page.route(/\/attachments$/, (route) => route.abort());
  line.set('lost');
  await button(page, 'Erlauben').click();
  await page.getByText('Freigabe wird gesendet …').waitFor();
  await page.goto(other);
  const file = { name: 'bestellung.txt', mimeType: 'text/plain', buffer: Buffer.from('x') };
  await page.locator('input[type=file]').setInputFiles(file);
  await field(page).fill('Trag das ein');
  await field(page).press('Enter');
  await page.getByText('Trag das ein', { exact: true }).first().waitFor();
  line.set('up');
  await expect.poll(() => JSON.stringify(norvd.connectorCalls())).toContain('ebbe@');
});

test('an approval that has waited for hours is asked again instead of sent', async () => {
  const chat = await askForMail('Frieda', 'spaet@example.com');
  const { page, passHours } = await approveOffline(chat);
  await passHours();
  await page.getByRole('alert').getByText('Entscheide noch einmal.').waitFor();
  // The daemon still has the card as open. This proves that the old approval was not sent, and
  // that the person can decide anew on the same card.
  expect((await norvd.openCard(chat)).card).toMatchObject({ status: 'open' });
  await button(page, 'Erlauben').click();
  await page.getByText('Gut.', { exact: true }).first().waitFor();
});

test('who has left the chat reads which decision did not arrive, and gets to its card', async () => {
  const chat = await askForMail('Fenja', 'verpasst@example.com');
  const { chat: other } = await norvd.hire('Falko');
  const { page, passHours } = await approveOffline(chat);
  await page.goto(`${norvd.url}/#/chats/${other.id}`);
  // The card has to be gone from the screen before the hours pass. Otherwise the notice could
  // appear while the person is still in the chat, which is another case.
  await button(page, 'Erlauben').waitFor({ state: 'detached' });
  await passHours();
  const notice = page.getByRole('listitem').filter({ hasText: 'Entscheide noch einmal.' });
  // The notice names the mail, because outside its chat the person could not tell which decision
  // is meant.
  await notice.getByText('Mail an verpasst@example.com').waitFor();
  await notice.getByRole('button', { name: 'Zur Karte' }).click();
  await button(page, 'Erlauben').click();
  // An open card would keep its agent busy, and later tests wait until all are at rest.
  await page.getByText('Gut.', { exact: true }).first().waitFor();
});

test('an approval arrives on an overloaded line, where each answer takes some seconds', async () => {
  const chat = await askForMail('Ottilie', 'orgel@example.com');
  const { page } = await openChat(chat);
  await button(page, 'Erlauben').waitFor();
  // Each matching request is held for 4.5 seconds and then let through, so the line is slow but
  // not broken. `continue` can fail if the page has given up the request in the meantime, and that
  // is ignored.
  await page.route(/\/(version|approve)$/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 4500));
    await route.continue().catch(() => {});
  });
  await button(page, 'Erlauben').click();
  await page.getByText('Gut.', { exact: true }).first().waitFor();
  expect(JSON.stringify(norvd.connectorCalls())).toContain('orgel@');
});

test('what arrived right before its phone was locked for hours is neither asked again nor sent twice', async () => {
  const chat = await askForMail('Marlene', 'kasse@example.com');
  await norvd.openCard(chat);
  const { agent, pause } = await hireWithTask('Petra Pause', 'Olga');
  const page = await openPage('about:blank');
  await page.clock.install();
  /** Lets the daemon answer the first attempt, keeps all answers from the page, and then moves the clock. */
  const lockPhone = async (address: RegExp, send: () => Promise<void>) => {
    let arrived = false;
    await page.route(address, async (route) => {
      // Just the first POST reaches the daemon, through `route.fetch`. It and all later requests
      // are aborted for the page, which therefore believes that nothing has arrived.
      if (route.request().method() === 'POST' && !arrived) {
        await route.fetch();
        arrived = true;
      }
      await route.abort();
    });
    await send();
    await expect.poll(() => arrived).toBe(true);
    await page.clock.fastForward('03:00:00');
    await page.unroute(address);
    // The wait begins before the clock runs, since the repeated request could otherwise be
    // answered before anybody listens. Its answer tells the page that the first attempt had
    // already arrived.
    const answer = page.waitForResponse((response) => address.test(response.url()));
    await page.clock.runFor(20_000);
    await answer;
  };

  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  await lockPhone(/\/approve$/, () => button(page, 'Erlauben').click());
  await page.getByText(/^Deine Freigabe|^Freigabe wird/).waitFor({ state: 'detached' });

  await page.goto(`${norvd.url}/#/tasks/${(await taskOf(agent))?.id}`);
  const hint = page.getByRole('textbox', { name: /^Hinweis an Petra/ });
  await lockPhone(/\/message$/, async () => {
    await hint.fill('Bestell zehn Stühle');
    await hint.press('Enter');
  });
  await page.getByText(WAITS).waitFor({ state: 'detached' });
  // An empty field means that the hint was not handed back to be sent again, and no alert means
  // that the person is not asked to decide anew.
  expect([await hint.inputValue(), await page.getByRole('alert').count()]).toEqual(['', 0]);
  pause.release();
});

test('an answer that did not arrive in time is still in its field after a reload', async () => {
  const { chat } = await norvd.hire('Lena');
  const { chat: asking } = await norvd.hire('Mona');
  const ask = ownToolStep('ask_question', { question: 'Wohin?' });
  norvd.answer('Lass Mona planen', delegateStep('Mona', 'Reise planen', ask), '#say Gut.');
  await norvd.say(chat, 'Lass Mona planen');
  await norvd.openCard(asking);
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${norvd.url}/#/chats/${asking.id}`);
  await page.route(/\/answer$/, (route) => route.abort());
  const answer = page.getByRole('textbox', { name: 'Eigene Antwort' });
  await answer.fill('Nach Bologna');
  await answer.press('Enter');
  await page.getByText('Deine Antwort wird wiederholt').waitFor();
  // The reload comes while the answer is still being repeated. The text then has to come from what
  // the page has stored, as a field that was loaded anew would be empty.
  await page.reload();
  await answer.waitFor();
  await page.clock.fastForward('03:00:00');
  await page.unroute(/\/answer$/);
  await page.clock.runFor(20_000);
  await page.getByRole('alert').getByText('Entscheide noch einmal.').waitFor();
  expect(await answer.inputValue()).toBe('Nach Bologna');
});

test('who decided and answered on a dead line reads after a reload that somebody else was faster', async () => {
  const mail = await askForMail('Lotte', 'schneller@example.com');
  const { chat: asking } = await norvd.hire('Malte');
  const ask = ownToolStep('ask_question', { question: 'Was kommt in die Kinderecke?' });
  norvd.answer('Lass Malte aufbauen', delegateStep('Malte', 'Ecke aufbauen', ask), '#say Gut.');
  await norvd.say((await norvd.hire('Levi')).chat, 'Lass Malte aufbauen');
  // Both cards have to be open before the line is cut. Their ids are needed as well, because the
  // test later decides them directly at the daemon, in the place of somebody else.
  const [approval, question] = await Promise.all([norvd.openCard(mail), norvd.openCard(asking)]);

  const { page, line } = await openChat(mail);
  await button(page, 'Ablehnen').waitFor();
  line.set('lost');
  await button(page, 'Ablehnen').click();
  await page.getByRole('textbox', { name: 'Begründung' }).press('Enter');
  await page.getByText('Deine Ablehnung wird wiederholt').waitFor();
  // This goes past the dead line. When the crashed page's successor delivers the rejection, the
  // daemon has already recorded the approval, and the person has to be told so.
  await norvd.ask('POST', `/api/messages/${approval.id}/approve`, {});
  const next = await crash(page, line);
  await next.getByRole('alert').getByText('Freigabe wurde schon entschieden').waitFor();

  await next.goto(`${line.url}/#/chats/${asking.id}`);
  const answer = next.getByRole('textbox', { name: 'Eigene Antwort' });
  await answer.fill('Nichts mit Nüssen');
  line.set('lost');
  await answer.press('Enter');
  await next.getByText('Deine Antwort wird wiederholt').waitFor();
  await norvd.ask('POST', `/api/messages/${question.id}/answer`, { answer: 'Malsachen' });
  line.set('up');
  await next.getByRole('alert').getByText('Rückfrage wurde schon beantwortet').waitFor();
  // The person's own answer stays readable although another one counted, so that they do not lose
  // what they wrote.
  await next.getByText('Nichts mit Nüssen', { exact: true }).waitFor();
});

test('a stop on a dead line says so, arrives later, and spares the next answer', async () => {
  const { chat } = await norvd.hire('Berta');
  // Two pauses, because each reply has to be held on its own. The first keeps the agent working
  // while the person stops it, and the second keeps the next reply open at the moment when the
  // late stop arrives.
  const [first, second] = [norvd.pause(), norvd.pause()];
  norvd.answer('Erstens', first.step, '#say Eins.');
  norvd.answer('Zweitens', second.step, '#say Zwei.');
  const { page, line } = await openChat(chat);
  await field(page).fill('Erstens');
  await field(page).press('Enter');
  await button(page, 'Stoppen').waitFor();

  line.set('lost');
  await button(page, 'Stoppen').click();
  await page.getByText('wird gestoppt …').waitFor();
  await page.getByText('wird gestoppt, sobald norvd antwortet …').waitFor();
  // The first reply ends by itself, before the stop has reached the daemon. The stop then has
  // nothing left to end.
  first.release();
  await norvd.atRest();
  await norvd.say(chat, 'Zweitens');
  // The stop now arrives while the second reply is held. If it counted for whatever is running,
  // `Zwei.` would not appear after the release.
  line.set('up');
  await page.getByText('wird gestoppt').waitFor({ state: 'detached' });
  second.release();
  await page.getByText('Zwei.', { exact: true }).first().waitFor();
});

test('a promise that is called off without a line is called off once it is back', async () => {
  const { agent, chat } = await norvd.hire('Bianca');
  const { chat: other } = await norvd.hire('Bruno');
  // The time lies one hour ahead, so the promise does not come due during the test and can
  // disappear only by being called off.
  const promise = { what: 'Weber absagen', when: new Date(Date.now() + 3_600_000) };
  norvd.answer('Sag Weber nachher ab', ownToolStep('commit', promise), '#say Gut.');
  await norvd.say(chat, 'Sag Weber nachher ab');
  const { page, line } = await openChat(chat);
  const callOff = button(page, 'Absagen: Weber absagen');
  await callOff.waitFor();
  line.set('down');
  await callOff.click();
  await page.getByText('wird abgesagt, sobald norvd antwortet …').waitFor();
  // The person leaves the chat while the wish is still waiting. It has to be carried out from
  // another chat too, and the daemon's list of commitments shows whether it was.
  await page.goto(`${line.url}/#/chats/${other.id}`);
  await callOff.waitFor({ state: 'detached' });
  line.set('up');
  const open = () => norvd.ask<{ commitments: Commitment[] }>('GET', `/api/agents/${agent.id}/heartbeat`);
  await expect.poll(async () => (await open()).commitments).toEqual([]);
});

/**
 * Tests further up use these two constants as well. That works because their bodies run after the
 * whole module has been loaded. The pattern matches loading and sending, so its users check the
 * method.
 */
const SEND = /\/messages$/;
const WAITS = 'Deine Nachricht geht raus, sobald die Verbindung wieder steht.';

test('a message that waits is sent once, by another window if its own is closed', async () => {
  const { chat } = await norvd.hire('Clara');
  const page = await openPage(`${norvd.url}/#/chats/${chat.id}`);
  // Just sending is aborted, so the chat still loads after the reload. The route belongs to this
  // page alone, and a second window can therefore send without hindrance.
  await page.route(SEND, (route) => (route.request().method() === 'POST' ? route.abort() : route.continue()));
  await field(page).fill('Bestell zehn Stühle');
  await field(page).press('Enter');
  await page.getByText(WAITS).waitFor();
  await page.reload();
  await page.getByText('Bestell zehn Stühle', { exact: true }).first().waitFor();
  await page.getByText(WAITS).waitFor();
  expect(await norvd.sent(chat)).toEqual([]);

  const second = await page.context().newPage();
  const posts = recordRequests(second, SEND);
  await second.goto(`${norvd.url}/#/chats/${chat.id}`);
  await field(second).waitFor();
  // As long as the first window is open, the message belongs to it, and the second one neither
  // shows nor sends it. Once the first is closed, the second takes the message over.
  expect(await second.getByText('Bestell zehn Stühle').count()).toBe(0);
  await page.close();
  await expect
    .poll(async () => (await norvd.sent(chat)).map(({ text }) => text))
    .toEqual(['Bestell zehn Stühle']);
  // One message in the chat could also be the result of two requests, of which the daemon ignored
  // one. The number of requests rules that out.
  expect(posts.filter((request) => request.method() === 'POST')).toHaveLength(1);
});

test('a message that waits stays in its window, although that was hidden for long', async () => {
  const { chat } = await norvd.hire('Clemens');
  const { page, line } = await openChat(chat);
  const second = await page.context().newPage();
  await second.goto(page.url());
  await field(second).waitFor();
  line.set('down');
  const write = async (window: Page, text: string) => {
    await field(window).fill(text);
    await field(window).press('Enter');
    await window.getByText(WAITS).waitFor();
  };
  await write(page, 'Bestell zehn Stühle');
  // Browsers slow down the timers of hidden pages, whose last sign is then old.
  await page.evaluate(() => {
    // Timer ids count upwards, so the id of a new timer is the highest one. Clearing from there
    // down to 1 ends all timers of the page, including those that would give a sign of life or try
    // again.
    for (let id = Number(setTimeout(() => {})); id > 0; id--) clearTimeout(id);
  });
  await second.evaluate(() => {
    // Sets the stored signs of the windows back by one minute and lets the second window look at
    // them after a `focus` event. It must not take the message over, since the first window is
    // still there.
    const signs = Object.keys(localStorage).filter((key) => key.startsWith('norv.window.'));
    for (const key of signs) localStorage.setItem(key, String(Date.now() - 60_000));
    window.dispatchEvent(new Event('focus'));
  });
  await write(second, 'Und einen Tisch');
  const shown = (window: Page) => window.getByText('Bestell zehn Stühle', { exact: true }).count();
  expect([await shown(page), await shown(second)]).toEqual([1, 0]);
  line.set('up');
  // The timers of the first window are gone, so it does not try again by itself. The `online`
  // event starts the attempt instead.
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  await expect
    .poll(async () => (await norvd.sent(chat)).map(({ text }) => text))
    .toEqual(['Bestell zehn Stühle', 'Und einen Tisch']);
});

test('a correction follows what waited in a page that crashed', async () => {
  const { chat } = await norvd.hire('Carla');
  const { page, line } = await openChat(chat);
  line.set('held');
  for (const text of ['Bestell zehn Stühle', 'Und einen Tisch']) {
    await field(page).fill(text);
    await field(page).press('Enter');
    await page.getByText(text, { exact: true }).first().waitFor();
  }
  const next = await crash(page, line);
  // The new window has to show the messages left behind before the correction is written. This is
  // how the correction gets its place after both of them.
  await next.getByText('Und einen Tisch', { exact: true }).first().waitFor({ timeout: 10_000 });
  await field(next).fill('Nein, nur acht');
  await field(next).press('Enter');
  await expect
    .poll(async () => (await norvd.sent(chat)).map(({ text }) => text))
    .toEqual(['Bestell zehn Stühle', 'Und einen Tisch', 'Nein, nur acht']);
});

test('an order on a project page is carried out once, also if the page ends before the answer', async () => {
  await norvd.hire('Cora');
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Umzug' });
  const line = await startLine(norvd.url);
  const page = await openPage(`${line.url}/#/projects/${project.id}`);
  const orderIn = (window: Page) => window.getByRole('textbox', { name: 'Was soll in Umzug passieren?' });
  await orderIn(page).fill('Bestell zehn Kisten');
  line.set('held');
  await orderIn(page).press('Enter');
  await page.getByText(WAITS).waitFor();
  const next = await crash(page, line);
  await orderIn(next).waitFor();
  // The field is empty, because the order has been taken over for sending. If it still stood
  // there, the person would send it a second time.
  expect(await orderIn(next).inputValue()).toBe('');
  const chats = async () => (await norvd.ask<{ chats: Chat[] }>('GET', `/api/projects/${project.id}`)).chats;
  await expect.poll(async () => (await chats()).length).toBe(1);
  // `Senden` is no longer busy once the new page has finished its own attempt. Counting before
  // that could miss a second chat that is still being created.
  await button(next, 'Senden').and(next.locator(':not([aria-busy=true])')).waitFor();
  expect(await chats()).toHaveLength(1);
});

test('a correction that is written before the chat of an order opens comes along', async () => {
  await norvd.hire('Corinna');
  const project = await norvd.ask<Project>('POST', '/api/projects', { name: 'Garten' });
  const page = await openPage(`${norvd.url}/#/projects/${project.id}`);
  const order = page.getByRole('textbox', { name: 'Was soll in Garten passieren?' });
  await order.fill('Bestell zehn Kisten');
  // The first order is stopped on its way, so the chat does not open yet. This gives the person
  // the time in which the correction is written.
  const request = await holdRequest(page, /\/chat$/);
  await order.press('Enter');
  await request.arrived;
  await order.fill('Halt, nur acht');
  await order.press('Enter');
  request.release();
  await page.waitForURL(/#\/chats\//);
  // The correction is waiting in the composer of the new chat and has not been sent. Going back
  // then shows that it was moved and not copied, since the order's field is empty.
  await expect.poll(() => field(page).inputValue()).toBe('Halt, nur acht');
  await page.goBack();
  expect(await order.inputValue()).toBe('');
});

test('an instruction below a live page is carried out once, also if the page ends before the answer', async () => {
  const { chat } = await norvd.hire('Lotte');
  const page = { title: 'Bestellungen', kind: 'html', live: true, content: '<title>Bestellungen</title>' };
  // The order consists of the tool step itself, which makes the agent create the live page at
  // once. No separate reply has to be scripted.
  await norvd.say(chat, ownToolStep('artifact', { ...page, schema: { datasets: { n: {} } } }));
  await norvd.atRest();
  const { page: view, line } = await openChat(chat);
  const openBoard = (window: Page) => window.getByRole('button', { name: 'Bestellungen' }).first().click();
  const instruct = (window: Page) => window.getByRole('textbox', { name: 'Lotte anweisen' });
  await openBoard(view);
  await instruct(view).fill('Bestell zehn Kisten');
  line.set('held');
  await instruct(view).press('Enter');
  await view.getByText(WAITS).waitFor();
  const next = await crash(view, line);
  await openBoard(next);
  // Other messages of the chat may be written by the agent, so the author is checked together with
  // the words. The text has to contain the order but need not be equal to it.
  const isOrder = ({ author, text }: Message) => author === 'human' && text.includes('zehn Kisten');
  const sent = async () => (await norvd.messages(chat)).filter(isOrder);
  await expect.poll(async () => (await sent()).length).toBe(1);
  expect(await instruct(next).inputValue()).toBe('');
  await norvd.atRest();
  expect(await sent()).toHaveLength(1);
});

test('an entry on a live page that was called unsaved does not arrive later, beside its repetition', async () => {
  const { chat } = await norvd.hire('Mila');
  // A click adds an entry to the list, and the button's `title` holds the number of entries. The
  // test reads from it how many were really saved. The page swallows a failed save, so the notice
  // about it has to come from the app around it.
  const content = `<title>Protokolle</title><button>Speichern</button><script>
document.querySelector('button').onclick = () =>
  norv.set('list', [...(norv.data('list') ?? []), { id: 'hand-' + Date.now() }]).catch(() => {});
norv.subscribe('list', (list) => { document.querySelector('button').title = (list ?? []).length; });
</script>`;
  const input = { title: 'Protokolle', kind: 'html', live: true, content };
  const schema = { datasets: { list: { writable: 'user' } } };
  await norvd.say(chat, ownToolStep('artifact', { ...input, schema }));
  await norvd.atRest();
  const { page, line } = await openChat(chat);
  const openBoard = (window: Page) => window.getByRole('button', { name: 'Protokolle' }).first().click();
  await openBoard(page);
  const frame = page.getByRole('dialog', { name: 'Artefakt' }).frameLocator('iframe');
  const save = frame.getByRole('button', { name: 'Speichern' });
  await save.click();
  await frame.getByTitle('1', { exact: true }).waitFor();
  // The time for one save passes faster.
  await page.evaluate(() => {
    // Just the limit of 25,000 ms is shortened to 3000, and other limits stay as they are. The
    // change belongs to the loaded page, so it is gone after the reload further down.
    const timeout = AbortSignal.timeout.bind(AbortSignal);
    AbortSignal.timeout = (ms) => timeout(ms === 25_000 ? 3000 : ms);
  });
  line.set('held');
  await save.click();
  await frame.getByText('Letzte Eingabe nicht gespeichert').waitFor();
  line.set('up');
  await save.click();
  // The line disappears with the answer to the second attempt.
  await frame.getByText('Letzte Eingabe nicht gespeichert').waitFor({ state: 'detached' });
  // One entry was saved at the start and one by the repetition, which makes 2. With 3, the save
  // that was reported as failed would have arrived after all.
  expect(await save.getAttribute('title')).toBe('2');
  // The person may have entered more than what they have repeated, and may look only now.
  const lost = (window: Page) => window.getByText('Eingaben in „Protokolle“ kamen vielleicht nicht an');
  await lost(page).waitFor();
  await page.locator('.ui-toast').getByLabel('Schließen').click({ timeout: 20_000 });
  await lost(page).waitFor({ state: 'detached' });

  // Nothing on the screen shows the page any more when the time for this save is over.
  line.set('lost');
  await save.click();
  await page.getByRole('dialog', { name: 'Artefakt' }).getByRole('button', { name: 'Schließen' }).click();
  await lost(page).waitFor();

  line.set('up');
  await page.reload();
  await openBoard(page);
  // After the reload the number comes from the daemon. It is still 2, so the save on the lost line
  // has not arrived later either.
  await frame.getByTitle('2', { exact: true }).waitFor();
  line.set('lost');
  // This time the page crashes before it can report anything. The next window has to give the
  // notice, from what the crashed one had stored.
  await save.click();
  const next = await crash(page, line);
  await openBoard(next);
  await lost(next).waitFor();
});

test('who begins a conversation without a line can write in it once the line is back', async () => {
  const { chat } = await norvd.hire('Vroni');
  const { page, line } = await openChat(chat);
  line.set('down');
  await button(page, 'Neues Gespräch').click();
  // The second text appears if the page has not yet loaded the start screen's code.
  await page.getByText(/Keine Antwort von norvd|norvd antwortet noch nicht/).waitFor();
  line.set('up');
  // `fill` waits for a field that can be written in. It fails if the page stays on its message
  // about the missing connection.
  await field(page).fill('Plan den Saisonstart');
});

test('a message that waits can be taken back, and says if it had arrived', async () => {
  const { chat } = await norvd.hire('Frida');
  const { page, line } = await openChat(chat);
  // Sends a text and takes it back at once. The text has to be in the composer again, so that the
  // person can change it.
  const takeBack = async (text: string) => {
    await field(page).fill(text);
    await field(page).press('Enter');
    await button(page, 'Zurückholen').click();
    await expect.poll(() => field(page).inputValue()).toBe(text);
  };
  line.set('lost');
  await takeBack('Bestell zehn Stühle');
  await field(page).fill('Bestell zwölf Stühle');
  await field(page).press('Enter');
  line.set('up');
  // The first text was taken back and must not arrive with the repaired line. The list therefore
  // holds just the second one.
  await expect
    .poll(async () => (await norvd.sent(chat)).map(({ text }) => text))
    .toEqual(['Bestell zwölf Stühle']);
  await norvd.atRest();

  // The daemon stores the message, and its answer and events get lost.
  await page.route(SEND, async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    // The line is cut before the message is handed to the daemon. The page then gets neither the
    // answer nor an event about the new message, and has to take it for unsent.
    line.set('lost');
    await fetch(`${norvd.url}/api/chats/${chat.id}/messages`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: route.request().postData(),
    });
    await route.abort();
  });
  await takeBack('Und einen Tisch');
  line.set('up');
  await page.getByRole('alert').getByText('Die zurückgeholte Nachricht war schon angekommen.').waitFor();
  // The composer is emptied again, because the text that was taken back is already in the chat.
  // Left there, it could be sent twice.
  expect(await field(page).inputValue()).toBe('');
});

test('who has left the chat reads that a message was too old to be sent', async () => {
  const { chat } = await norvd.hire('Ida');
  const { chat: other } = await norvd.hire('Jonas');
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  await page.route(SEND, (route) => (route.request().method() === 'POST' ? route.abort() : route.continue()));
  await field(page).fill('Sag Weber ab');
  await field(page).press('Enter');
  await page.getByText('Dauert es länger als zwei Stunden, sende sie dann noch einmal.').waitFor();
  await page.goto(`${norvd.url}/#/chats/${other.id}`);
  // The text about the waiting message disappears when the other chat is shown. Only then do the
  // hours pass, so the notice reaches somebody who no longer sees the message.
  await page.getByText(WAITS).waitFor({ state: 'detached' });
  await page.clock.fastForward('03:00:00');
  await page.unroute(SEND);
  await page.clock.runFor(20_000);
  await page.getByText('Eine Nachricht wurde nicht gesendet').waitFor();
  await button(page, 'Zum Chat').click();
  // The old message is handed back instead of being sent, so the person decides whether it still
  // holds. The daemon has received nothing.
  await expect.poll(() => field(page).inputValue()).toBe('Sag Weber ab');
  expect(await norvd.sent(chat)).toEqual([]);
});

test('a message whose agent is deleted before the line is back leaves its text', async () => {
  const { agent, chat } = await norvd.hire('Xaver');
  const { page, line } = await openChat(chat);
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  line.set('down');
  await field(page).fill('Bestell 500 Liter Heizöl');
  await field(page).press('Enter');
  await page.getByText(WAITS).waitFor();
  // The agent is deleted directly at the daemon while the message is waiting in the page. There is
  // no chat left to take it, so the notice itself has to show the text and offer it for copying.
  await norvd.ask('DELETE', `/api/agents/${agent.id}`);
  line.set('up');
  await page.getByText('„Bestell 500 Liter Heizöl“ — Dieser Agent wurde gelöscht.').waitFor();
  await button(page, 'Text kopieren').click();
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toBe('Bestell 500 Liter Heizöl');
});

// The second case has a text waiting in front of the memo. Both then fail together, and the text
// must be offered as well as the recording.
test.each([
  ['a voice memo', 'Xenia', ''],
  ['a voice memo after a text', 'Ximena', 'Bring die Listen mit'],
])('%s whose agent is deleted before the line is back can be saved', async (_, name, text) => {
  const { agent, chat } = await norvd.hire(name);
  const { page, line } = await openChat(chat);
  await page.route(SEND, (route) => (route.request().method() === 'POST' ? route.abort() : route.continue()));
  if (text) {
    await field(page).fill(text);
    await field(page).press('Enter');
  }
  await button(page, 'Sprachmemo aufnehmen').click();
  await button(page, 'Ohne Abschrift aufnehmen').click();
  // Waits until the timer shows at least two seconds, so that the recording has some content. The
  // size of the saved file is checked against it below.
  await page.getByText(/^0:0[2-9]/).waitFor();
  line.set('down');
  await button(page, 'Sprachmemo senden').click();
  await page.getByText(WAITS).waitFor();
  await norvd.ask('DELETE', `/api/agents/${agent.id}`);
  // Sending becomes possible after the agent has been deleted. In the other order, the text or the
  // memo could still reach the chat.
  await page.unroute(SEND);
  line.set('up');
  const saved = page.waitForEvent('download');
  await button(page, 'Sprachmemo speichern').click();
  expect((await stat(await (await saved).path())).size).toBeGreaterThan(1000);
  if (text) await button(page, 'Text kopieren').click();
});

test('a correction of a hint follows it once the line is back', async () => {
  const { agent, pause } = await hireWithTask('Inga', 'Ilja');
  const line = await startLine(norvd.url);
  const page = await openPage(`${line.url}/#/tasks/${(await taskOf(agent))?.id}`);
  const hint = page.getByRole('textbox', { name: /^Hinweis an Inga/ });
  await hint.waitFor();
  line.set('held');
  for (const words of ['Nimm 520 Euro', 'Halt, 480 Euro!']) {
    await hint.fill(words);
    await hint.press('Enter');
    // The empty field shows that the page has taken over the first hint. Without this wait, the
    // second `fill` could replace it before it is kept.
    await expect.poll(() => hint.inputValue()).toBe('');
  }
  await page.getByText(WAITS).waitFor();
  line.set('up');
  await page.getByText(WAITS).waitFor({ state: 'detached' });
  const isHint = ({ author, text }: Message) => author === 'human' && text.includes('Euro');
  const details = `/api/tasks/${(await taskOf(agent))?.id}`;
  // Reads the hints from the task's messages at the daemon, in their order. Two hints with
  // different sums show that the correction comes second, as the agent would otherwise follow the
  // wrong one.
  const hints = async () =>
    (await norvd.ask<{ messages: Message[] }>('GET', details)).messages
      .filter(isHint)
      .map(({ text }) => text);
  await expect.poll(hints).toEqual(['Nimm 520 Euro', 'Halt, 480 Euro!']);
  pause.release();
});

test('who has left the task reads that a hint was too old to be sent', async () => {
  const { agent, chat, pause } = await hireWithTask('Ilse', 'Ingo');
  const page = await openPage('about:blank');
  await page.clock.install();
  await page.goto(`${norvd.url}/#/tasks/${(await taskOf(agent))?.id}`);
  await page.route(/\/message$/, (route) => route.abort());
  const hint = page.getByRole('textbox', { name: /^Hinweis an Ilse/ });
  for (const words of ['Nimm die am Grat', 'Halt, doch die im Tal']) {
    await hint.fill(words);
    await hint.press('Enter');
    await page.getByText(WAITS).waitFor();
  }
  await page.goto(`${norvd.url}/#/chats/${chat.id}`);
  // Waits until the task's page is gone. The hours then pass in the colleague's chat, where the
  // field for hints does not exist.
  await hint.waitFor({ state: 'detached' });
  await page.clock.fastForward('03:00:00');
  await page.unroute(/\/message$/);
  await page.clock.runFor(20_000);
  await page.getByText('Nicht gesendet, weil die Verbindung zu lange weg war.').waitFor();
  await button(page, 'Zum Auftrag').click();
  // Both hints come back into the one field, in the order in which they were written and with a
  // line break between them.
  await expect.poll(() => hint.inputValue()).toBe('Nimm die am Grat\nHalt, doch die im Tal');
  pause.release();
});

test.each(['down', 'lost'] as const)(
  'a voice memo on a line that is %s is sent after a reload, and so is the text after it',
  async (state) => {
    const { chat } = await norvd.hire(`Dora ${state}`);
    const { page, line } = await openChat(chat);
    await button(page, 'Sprachmemo aufnehmen').click();
    await button(page, 'Ohne Abschrift aufnehmen').click();
    await page.getByText(/^0:0[2-9]/).waitFor();
    line.set(state);
    await button(page, 'Sprachmemo senden').click();
    // The page now asks whether its connection is still alive.
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await page.getByText('wartet auf die Verbindung', { exact: true }).waitFor();
    await field(page).fill('Eilt nicht');
    await field(page).press('Enter');
    await expect.poll(() => field(page).inputValue()).toBe('');
    const next = await page.context().newPage();
    // The window is closed with the memo and the text still waiting, and a new one opens the chat.
    // Both therefore have to come from stored data, including the recording itself.
    await page.close();
    line.set('up');
    await next.goto(`${line.url}/#/chats/${chat.id}`);
    // A memo without a transcript has an empty text, so the first entry is the memo. The text
    // written after it must not overtake it, although it needs no upload.
    await expect
      .poll(async () => (await norvd.sent(chat)).map(({ text }) => text))
      .toEqual(['', 'Eilt nicht']);
    const [memo] = await norvd.sent(chat);
    expect(memo?.attachments?.[0]?.durationMs).toBeGreaterThan(1500);
  },
);

test('a refused voice memo that is uploaded again says that it is not sent yet', async () => {
  const { chat } = await norvd.hire('Dolly');
  const { page } = await openChat(chat);
  const refusal = { status: 424, json: { error: 'Die Abschrift ist gerade nicht möglich' } };
  // The route answers one request and then lets the others through. The first upload is refused,
  // and the repetition succeeds.
  await page.route(/\/attachments/, (route) => route.fulfill(refusal), { times: 1 });
  await button(page, 'Sprachmemo aufnehmen').click();
  await button(page, 'Ohne Abschrift aufnehmen').click();
  await page.getByText(/^0:0[2-9]/).waitFor();
  await button(page, 'Sprachmemo senden').click();
  await button(page, 'Noch einmal').click();
  await page.getByText('noch nicht gesendet').waitFor();
  // `Noch einmal` repeats the upload and does not send the message. The person has to press
  // `Senden` for that, which is why the page must say that the memo is still here.
  expect(await norvd.sent(chat)).toEqual([]);
  await button(page, 'Senden').click();
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
});

test('a recording that a reload ends waits in its own window, and nothing of it stays behind', async () => {
  const { chat } = await norvd.hire('Doris');
  const { page } = await openChat(chat);
  const memos = (window: Page) => window.getByRole('list', { name: 'Anhänge' }).getByText('Sprachmemo');
  // Counts the entries in the browser's store for files. IndexedDB reports through events, so both
  // steps are wrapped in promises. The connection is closed again, since an open one could block a
  // later change of the database.
  const storedPieces = () =>
    page.evaluate(async () => {
      const request = indexedDB.open('norv-files');
      await new Promise((resolve) => request.addEventListener('success', resolve));
      const count = request.result.transaction('files').objectStore('files').count();
      await new Promise((resolve) => count.addEventListener('success', resolve));
      request.result.close();
      return count.result;
    });
  const record = async () => {
    await button(page, 'Sprachmemo aufnehmen').click();
    await button(page, 'Ohne Abschrift aufnehmen').click();
    // More than two stored entries show that the recording is saved piece by piece while it is
    // running. A reload can then lose the latest piece at most, and not the whole recording.
    await expect.poll(storedPieces).toBeGreaterThan(2);
  };
  await record();
  // Keep the recorder running, as if the page ended first.
  await page.evaluate(() => {
    MediaRecorder.prototype.stop = () => {};
  });
  await button(page, 'Aufnahme verwerfen').click();
  await expect.poll(storedPieces).toBe(0);
  // The pause is long enough for the recorder to store another piece.
  await page.waitForTimeout(1500);
  expect(await storedPieces()).toBe(0);
  // The reload also restores the `stop` method of the recorder that was replaced above. The second
  // recording needs the real one.
  await page.reload();

  await record();
  const second = await page.context().newPage();
  await second.goto(page.url());
  await field(second).waitFor();
  // The pause is long enough for the second window to take the recording if it did not belong to the first.
  await second.waitForTimeout(3000);
  await page.reload();
  await memos(page).waitFor();
  expect(await memos(second).count()).toBe(0);
  // The second reload checks that showing the memo once has not used up what is stored.
  await page.reload();
  await memos(page).waitFor();
  await button(page, 'Senden').click();
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [memo] = (await norvd.sent(chat))[0]?.attachments ?? [];
  expect(memo?.durationMs).toBeGreaterThan(5000);
  const seconds = await page.evaluate(async (id) => {
    const file = await fetch(`/api/attachments/${id}`);
    return (await new AudioContext().decodeAudioData(await file.arrayBuffer())).duration;
  }, memo?.id);
  // Decodes the sent file and compares its real length with the stated one, with one second of
  // tolerance. With a stated length of 6000 ms, more than 5000 ms have to be playable. Pieces that
  // are missing or joined wrongly would show here.
  expect(seconds * 1000).toBeGreaterThan(Number(memo?.durationMs) - 1000);
  await expect.poll(storedPieces).toBe(0);
});

test('a reload asks first if the browser cannot store the recording, which then goes on', async () => {
  const { chat } = await norvd.hire('Dorit');
  const { page, line } = await openChat(chat);
  // The script runs at each load before the app's own code. It has no effect on the page that is
  // already open, hence the reload after it.
  await page.addInitScript(() => {
    indexedDB.open = () => {
      throw new Error('no storage');
    };
  });
  await page.reload();
  await button(page, 'Sprachmemo aufnehmen').click();
  await button(page, 'Ohne Abschrift aufnehmen').click();
  await page.getByText(/^0:0[2-9]/).waitFor();
  line.set('down');
  const question = page.waitForEvent('dialog');
  // The timer lets `evaluate` return before the reload begins. Otherwise the call would be caught
  // up in the page's question. Dismissing the question keeps the page, and the recording goes on.
  await page.evaluate(() => setTimeout(() => location.reload()));
  await (await question).dismiss();
  line.set('up');
  await button(page, 'Sprachmemo senden').click();
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
});

test('a reload keeps the picture beside the typed text', async () => {
  const { chat } = await norvd.hire('Elsa');
  const { page } = await openChat(chat);
  await field(page).fill('Schau mal');
  const picture = { name: 'tafel.png', mimeType: 'image/png', buffer: Buffer.from('x') };
  await page.locator('input[type=file]').setInputFiles(picture);
  // The file holds one byte, and its size is on the page once it has been attached. A reload
  // before that could come too early for the picture to be kept.
  await page.getByText('1 B').waitFor();
  await page.reload();
  await page.getByText('tafel.png').waitFor();
  await field(page).press('Enter');
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [sent] = await norvd.sent(chat);
  expect([sent?.text, sent?.attachments?.map(({ name }) => name)]).toEqual(['Schau mal', ['tafel.png']]);
});

test('a text and its files are sent once the line is back, whatever the person does meanwhile', async () => {
  const { chat } = await norvd.hire('Emil');
  const { chat: other } = await norvd.hire('Emma');
  const { page, line } = await openChat(chat);
  const attach = (name: string) =>
    page
      .locator('input[type=file]')
      .setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from('x') });
  await attach('rechnung.txt');
  // The first file is attached while the line works, and the second after it has gone down. The
  // message therefore has one file that is ready and one that has yet to be uploaded, and it must
  // wait for both.
  await page.getByText('1 B').waitFor();
  line.set('down');
  await attach('beleg.txt');
  await page.getByText('wartet auf die Verbindung', { exact: true }).waitFor();
  await field(page).fill('Bitte heute bezahlen');
  await field(page).press('Enter');
  await page.getByText(WAITS).waitFor();
  // Leaving the chat must not stop the waiting upload or the message. Both are finished while
  // another chat is on the screen.
  await page.goto(`${line.url}/#/chats/${other.id}`);
  line.set('up');
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [sent] = await norvd.sent(chat);
  expect([sent?.text, sent?.attachments?.map(({ name }) => name)]).toEqual([
    'Bitte heute bezahlen',
    ['rechnung.txt', 'beleg.txt'],
  ]);
});

test('the next window has the text and the picture that a closed one has left, and an open one keeps its own', async () => {
  const { chat } = await norvd.hire('Elke');
  const { page, line } = await openChat(chat);
  await field(page).fill('Schau mal');
  const picture = { name: 'tafel.png', mimeType: 'image/png', buffer: Buffer.from('x') };
  await page.locator('input[type=file]').setInputFiles(picture);
  await page.getByText('1 B').waitFor();
  const second = await page.context().newPage();
  await second.goto(page.url());
  await field(second).waitFor();
  // After a reload, the text still belongs to the first window.
  await page.reload();
  await page.getByText('tafel.png').waitFor();
  await second.reload();
  await field(second).waitFor();
  // The draft stays with the window in which it was written, also after both have been loaded
  // again. If the second one took it too, the same text could be sent from two places.
  expect([await field(page).inputValue(), await field(second).inputValue()]).toEqual(['Schau mal', '']);

  // With `runBeforeUnload`, the page closes as it does for a person, and the call does not wait
  // until it is closed. The poll does that, so that the second window is reloaded after the draft
  // has been given up.
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => page.isClosed()).toBe(true);
  await second.reload();
  await second.getByText('tafel.png').waitFor();
  expect(await field(second).inputValue()).toBe('Schau mal');
  await field(second).press('Enter');
  await expect.poll(async () => (await norvd.sent(chat)).length).toBe(1);
  const [sent] = await norvd.sent(chat);
  expect([sent?.text, sent?.attachments?.map(({ name }) => name)]).toEqual(['Schau mal', ['tafel.png']]);

  await field(second).fill('Und noch etwas');
  const third = await crash(second, line);
  await field(third).waitFor();
  expect(await field(third).inputValue()).toBe('Und noch etwas');
  // The crashed window had already sent the picture with an earlier message. The new one takes
  // over the unsent text, and the picture must not come back with it.
  expect(await third.getByRole('list', { name: 'Anhänge' }).getByText('tafel.png').count()).toBe(0);
});

test('the last wish about a task counts, and one that comes after its end says so', async () => {
  const { chat } = await norvd.hire('Greta');
  const { agent } = await norvd.hire('Hanna');
  const pause = norvd.pause();
  const result = ownToolStep('report_result', { title: 'Fertig', content: 'Erledigt.' });
  norvd.answer(
    'Lass Hanna suchen',
    delegateStep('Hanna', 'Hotel suchen', `${pause.step}\n${result}`),
    '#say Gut.',
  );
  await norvd.say(chat, 'Lass Hanna suchen');
  const isNow = (status: string) => expect.poll(async () => (await taskOf(agent))?.status).toBe(status);
  await isNow('running');
  const line = await startLine(norvd.url);
  const page = await openPage(`${line.url}/#/tasks/${(await taskOf(agent))?.id}`);
  await button(page, 'Anhalten').waitFor();

  line.set('lost');
  await button(page, 'Anhalten').click();
  await page.getByText('wird angehalten, sobald norvd antwortet …').waitFor();
  // Three wishes follow each other while none of them can arrive. The last one is to pause, so the
  // task has to end up paused, whatever the two before it said.
  await button(page, 'Fortsetzen').click();
  await page.getByText('wird fortgesetzt, sobald norvd antwortet …').waitFor();
  await button(page, 'Anhalten').click();
  await page.getByText('wird angehalten, sobald norvd antwortet …').waitFor();
  line.set('up');
  await isNow('paused');

  // A message to the task waits in the same way, and continues it.
  const hint = page.getByRole('textbox', { name: /^Hinweis an Hanna/ });
  line.set('lost');
  await hint.fill('Lieber am See');
  await hint.press('Enter');
  await page.getByText(WAITS).waitFor();
  expect(await hint.inputValue()).toBe('');
  line.set('up');
  await isNow('running');
  await page.getByText('Lieber am See', { exact: true }).waitFor();

  line.set('lost');
  await button(page, 'Abbrechen').click();
  // The button in the question has the same name as the one on the page, so it is looked for
  // inside the `alertdialog`.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Abbrechen' }).click();
  await page.getByText('wird abgebrochen, sobald norvd antwortet …').waitFor();
  // The task is finished before the wish to cancel it has reached the daemon. When the line is
  // back, the wish comes too late, the task stays done, and the page has to say why nothing was
  // cancelled.
  pause.release();
  await isNow('done');
  line.set('up');
  await page.getByRole('alert').getByText('Nicht abgebrochen, denn die Arbeit war schon fertig.').waitFor();
  await isNow('done');
});

test('a round goes on without an answer once the line is back, although the page was loaded again', async () => {
  await norvd.ask('PUT', '/api/owner', { name: 'Olga Berg' });
  const agents = [await norvd.hire('Emil'), await norvd.hire('Ida')];
  const memberIds = agents.map(({ agent }) => agent.id);
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Messe', memberIds });
  // The agent addresses the owner by the name that was set above. The round then waits for the
  // owner, which is why the button to go on without them appears.
  norvd.answerAs('Emil', 'Welche Halle', '#say @Olga Berg, passt dir Halle 4?');
  await norvd.say(round, '@Emil Welche Halle nehmen wir?');
  const { page, line } = await openChat(round);
  const withoutMe = page.getByRole('button', { name: 'Weiter ohne mich' }).first();
  await withoutMe.waitFor();
  // The second reply is scripted after the first one has been given, for the same words. It is the
  // one that the agent gives when the round goes on.
  norvd.answerAs('Emil', 'Welche Halle', '#say Dann nehmen wir Halle 4.');
  line.set('lost');
  await withoutMe.click();
  await page.getByText('wird fortgesetzt, sobald norvd antwortet').waitFor();
  line.set('up');
  await page.reload();
  await page.getByText('Dann nehmen wir Halle 4.').first().waitFor();
  await norvd.atRest();
  // The wish was made before the reload and is carried out after it. If both the old and the new
  // page had delivered it, the agent could have replied twice.
  const posts = (await norvd.messages(round)).filter(({ text }) => text === 'Dann nehmen wir Halle 4.');
  expect(posts).toHaveLength(1);
});

test('a work round is started once, also if the page ends before the answer', async () => {
  for (const name of ['Jule', 'Konrad']) await norvd.hire(name);
  const line = await startLine(norvd.url);
  const page = await openPage(line.url);
  await button(page, 'Neue Runde').first().click();
  const dialog = page.getByRole('dialog', { name: 'Neue Runde' });
  for (const name of ['Jule', 'Konrad']) await dialog.getByRole('button', { name }).click();
  await dialog.getByRole('combobox', { name: 'Leitung' }).click();
  await page.getByRole('option', { name: 'Jule' }).click();
  await dialog.getByText('Arbeitsrunde', { exact: true }).click();
  await dialog.getByLabel('Ziel').fill('Zehn Kisten bestellen');
  line.set('held');
  await button(page, 'Arbeitsrunde starten').click();
  await dialog.getByText('Arbeitsrunde wird gestartet, sobald norvd antwortet').waitFor();
  const next = await crash(page, line);
  // Looks for the round by its goal, because the daemon also holds the chats of the other tests.
  const rounds = async () =>
    (await norvd.ask<AppState>('GET', '/api/state')).chats.filter(
      ({ group }) => group?.goal === 'Zehn Kisten bestellen',
    );
  await expect.poll(async () => (await rounds()).length).toBe(1);
  // Once the stored wish is gone, the new window has dealt with what the crashed one left behind.
  // Only then does the second count prove that no further round was started.
  await expect
    .poll(() => next.evaluate("Object.keys(localStorage).join().includes('kept.wish')"))
    .toBe(false);
  expect(await rounds()).toHaveLength(1);
});
