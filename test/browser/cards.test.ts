/*
 * Drives the cards of a chat through browser pages against a daemon handle that the tests share,
 * and checks decisions from three sides: what the page shows, what it sends, and what the daemon
 * then does. In many tests the path is the same: a scripted answer is registered for a text, that
 * text is sent to the chat, and openChat returns once the first card is drawn. Cards that need no
 * run behind them are written straight into the store. Connector calls and display settings
 * outlive a single test, so tests count calls from a remembered length and put the display default
 * back.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { AppState } from '@norv/shared/records/state';
import type { Page, Request, Route } from 'playwright-core';
import { expect, test } from 'vitest';
import { answers } from '../../web/gallery/samples/answers.ts';
import { approvals } from '../../web/gallery/samples/approvals.ts';
import { settings } from '../../web/gallery/samples/settings.ts';
import type { CardSample } from '../../web/gallery/samples/workforce.ts';
import { FROM_OUTSIDE } from '../daemon/start.ts';
import { ownToolStep, toolStep } from '../fakes/steps.ts';
import { holdRequest, recordRequests } from './support/held-requests.ts';
import { openPage } from './support/page.ts';
import { startRecordingProxy } from './support/recording-proxy.ts';
import { shareDaemon } from './support/shared-daemon.ts';

const norvd = shareDaemon();

/**
 * Waits for a first card, so it suits only chats that hold one or are about to get one; for others
 * the wait times out. The url can be that of a proxy in front of the daemon, which is how a page
 * is opened for another person.
 */
async function openChat({ id }: Pick<Chat, 'id'>, url = norvd.url): Promise<Page> {
  const page = await openPage(`${url}/#/chats/${id}`);
  await cards(page).first().waitFor();
  return page;
}

/**
 * Everything found through this stays inside the message region, so the same words in the sidebar
 * or in a dialog don't disturb a count.
 */
const list = (page: Page) => page.getByRole('region', { name: 'Nachrichten' });
const cards = (page: Page) => list(page).locator('[data-card]');
/**
 * A folded card offers "Aufklappen" and an unfolded one "Einklappen", so the count of these
 * elements is the number of folded cards.
 */
const folded = (page: Page) => list(page).getByTitle('Aufklappen');
/** The decisions in the requests' bodies, without the mark by which the daemon recognises a repeated request. */
const bodies = (requests: Request[]) =>
  requests.map((request) => {
    // Only this one field is dropped. All others stay in the result, so a toEqual on it also fails
    // when the page sends a field too many.
    const { wish, ...body } = request.postDataJSON();
    return body;
  });

/**
 * Throws for an unknown name, so that a renamed sample fails here with its name and not later on
 * an undefined card. The message is the samples' own object; tests that need other values spread
 * its card into a new one.
 */
function sample(samples: CardSample[], name: string): Message {
  const found = samples.find((one) => one.name === name);
  if (!found) throw new Error(`There is no card "${name}"`);
  return found.message;
}

/**
 * Tests compare with this object as well as sending it: the change test expects its subject and
 * body untouched and only `to` replaced.
 */
const MAIL = {
  to: ['buchhaltung@weber.example'],
  subject: 'Rechnung 2026-118',
  body: 'Eine kleine Erinnerung.',
};
const SEND = toolStep('mcp__claude_ai_Mail__send', MAIL);
const DELETE = toolStep('mcp__claude_ai_Mail__delete_message', { id: '4711' });

test('a decision shows in every browser, and whoever came too late reads why', async () => {
  const { chat } = await norvd.hire('Paula', { connectors: ['Mail'] });
  // The two steps lead to two cards, one after the other. The click on "Erlauben" needs exactly
  // one match, so it relies on the second card not being open yet.
  norvd.answer('Räum das Postfach auf', SEND, DELETE, '#say Fertig.');
  await norvd.say(chat, 'Räum das Postfach auf');
  const [first, second] = await Promise.all([openChat(chat), openChat(chat)]);

  await first.getByRole('button', { name: 'Erlauben', exact: true }).click();
  // The second page has clicked nothing. Its folded card shows that the decision reached it from
  // the daemon.
  for (const page of [first, second]) await folded(page).waitFor();

  // The other person's decision arrives while this person's request is still being sent.
  await second.getByRole('button', { name: 'Ablehnen' }).click();
  // The hold has to be in place before Enter sends the rejection, or the request would pass
  // through and win.
  const rejection = await holdRequest(second, /\/reject$/);
  await second.getByRole('textbox', { name: 'Begründung' }).fill('Lieber nicht');
  await second.keyboard.press('Enter');
  // From here the rejection is known to be on its way but not yet decided. Only then is the same
  // card approved through the API, which fixes the order of the two decisions.
  await rejection.arrived;
  await norvd.ask('POST', `/api/messages/${(await norvd.openCard(chat)).id}/approve`, {});
  // Two folded cards in the first page mean that the approval has taken effect. Releasing the
  // rejection earlier would leave open which of the two comes first.
  await expect.poll(() => folded(first).count()).toBe(2);
  rejection.release();
  await second.getByRole('alert').getByText('Freigabe wurde schon entschieden').waitFor();
  // Both cards read as approved, also the one that this page tried to reject: the daemon's
  // decision replaces the one the person attempted.
  await expect.poll(() => list(second).getByText('freigegeben', { exact: true }).count()).toBe(2);
  // After the refused request nothing may stay locked as if it were still being sent.
  expect(await cards(second).locator(':disabled, [aria-disabled=true]').count()).toBe(0);
});

test('a decision whose answer got lost is repeated, and carried out once', async () => {
  const { chat } = await norvd.hire('Clara', { connectors: ['Mail'] });
  norvd.answer('Mahne Herrn Weber', SEND, '#say Gemahnt.');
  await norvd.say(chat, 'Mahne Herrn Weber');
  const page = await openChat(chat);
  // Calls of earlier tests may be in this list already, so only the growth from here on counts.
  const before = norvd.connectorCalls().length;
  const requests = recordRequests(page, /\/approve$/);
  // The fetch carries the request to the daemon and waits for its answer; the abort then gives the
  // page a failed request. So the daemon has decided, while the page can't know it.
  const loseAnswer = async (route: Route) => {
    await route.fetch();
    await route.abort();
  };
  // With `times: 1` only the first attempt loses its answer, and the repetition goes through. Both
  // match the recorder's pattern, hence the two requests expected below after a single click.
  await page.route(/\/approve$/, loseAnswer, { times: 1 });
  await page.getByRole('button', { name: 'Erlauben', exact: true }).click();
  await expect.poll(() => requests.length).toBe(2);
  await page.getByText('Gemahnt.', { exact: true }).first().waitFor();
  await expect.poll(() => folded(page).count()).toBe(1);
  // The page recovers by itself, so the person must not be told about a failure.
  expect(await page.getByRole('alert').count()).toBe(0);
  // Two approvals arrived but the mail went out once: with 3 calls before, there are 4 now, not 5.
  expect(norvd.connectorCalls().length).toBe(before + 1);
});

test('the reason for a rejection is still there after a look at another chat and a reload', async () => {
  // This chat gets no messages; it is only somewhere to go to.
  const { chat: other } = await norvd.hire('Cosima');
  const { chat } = await norvd.hire('Cordula', { connectors: ['Mail'] });
  norvd.answer('Mahne Frau Weber', SEND, '#say Gut.');
  await norvd.say(chat, 'Mahne Frau Weber');
  const page = await openChat(chat);
  const reason = page.getByRole('textbox', { name: 'Begründung' });
  await page.getByRole('button', { name: 'Ablehnen' }).click();
  await reason.fill('Sie hat gestern bezahlt');
  // Changing the hash moves to the other chat without loading the page again, so this step tests
  // the draft against a change of view. The reload further down tests it against the loss of
  // everything the page holds in memory.
  await page.evaluate((id) => location.assign(`#/chats/${id}`), other.id);
  // Going back before the field has disappeared could find the old field, which would prove
  // nothing about a kept draft.
  await reason.waitFor({ state: 'detached' });
  await page.goBack();
  // The field takes the focus. If it opened by itself, people would write their next message there.
  await page.getByRole('button', { name: 'Ablehnen' }).click();
  expect(await reason.inputValue()).toBe('Sie hat gestern bezahlt');
  await page.reload();
  await page.getByRole('button', { name: 'Ablehnen' }).click();
  // The text isn't typed again after the reload. The rationale expected in the stored card can
  // therefore only come from the restored draft.
  await reason.press('Enter');
  const rejected = expect.objectContaining({ status: 'rejected', rationale: 'Sie hat gestern bezahlt' });
  await expect.poll(() => norvd.messages(chat)).toContainEqual(expect.objectContaining({ card: rejected }));
});

test('an action is approved as the person has changed it', async () => {
  const { chat } = await norvd.hire('Berta', { connectors: ['Mail'] });
  norvd.answer('Schreib Frau Weber', SEND, DELETE, '#say Ist raus.');
  // The explain request further down gets its text from this answer, and "seit neun Tagen" is how
  // the test recognises that the update has reached the page.
  norvd.answer('Erkläre diese Freigabe', '#say Die Rechnung ist seit neun Tagen offen.');
  const before = norvd.connectorCalls().length;
  await norvd.say(chat, 'Schreib Frau Weber');
  const page = await openChat(chat);

  await page.getByRole('button', { name: 'Ändern' }).click();
  const to = page.getByLabel('An', { exact: true });
  await to.fill('');
  await to.pressSequentially('a@x.de, b@y.de');
  // An update of the message must not discard what the person has typed.
  await norvd.ask('POST', `/api/messages/${(await norvd.openCard(chat)).id}/explain`);
  await page.getByText('seit neun Tagen').first().waitFor();
  expect(await to.inputValue()).toBe('a@x.de, b@y.de');
  await page.getByRole('button', { name: 'Geändert freigeben' }).click();
  await folded(page).waitFor();

  // This is the second card, the deletion. The first one is folded by now, so "Ändern" matches one
  // button again. The field is labelled with the input's key, `id`.
  await page.getByRole('button', { name: 'Ändern' }).click();
  await page.getByLabel('id', { exact: true }).fill('4712');
  await page.getByRole('button', { name: 'Geändert freigeben' }).click();
  await list(page).getByText('Ist raus.', { exact: true }).waitFor();
  expect(await folded(page).count()).toBe(2);
  // The slice leaves out calls made before this test. Order counts too: the mail goes out first,
  // then the deletion with 4712 in place of the proposed 4711.
  expect(norvd.connectorCalls().slice(before)).toEqual([
    { name: 'mcp__claude_ai_Mail__send', input: { ...MAIL, to: ['a@x.de', 'b@y.de'] } },
    { name: 'mcp__claude_ai_Mail__delete_message', input: { id: '4712' } },
  ]);
});

test('two attachments of one name differ on the card, also where one of them can be taken off', async () => {
  const { agent, chat } = await norvd.hire('Dora');
  // The name is the same on purpose, so only the size tells the files apart: "12 B" and "345 B".
  const files = [12, 345].map((size) => ({ name: 'Angebot.docx', size }));
  const input = { ...MAIL, attachments: ['alt/Angebot.docx', 'neu/Angebot.docx'] };
  const card: CardOf<'approval'> = {
    ...{ type: 'approval', approvalId: 'apr_dora', taskId: null, status: 'open', effect: 'communicate' },
    ...{ title: 'Mail', tool: 'send', reason: '', risk: '', input },
    preview: { kind: 'mail', to: ['a@x.de'], subject: 'Angebot', text: 'Anbei', files },
  };
  // The card is written without any run behind it. That is enough here, because the test edits the
  // card but never sends a decision.
  norvd.write((store) => store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card }));
  const page = await openChat(chat);
  await page.getByRole('link', { name: 'Angebot.docx · 345 B' }).waitFor();
  await page.getByRole('button', { name: 'Ändern' }).click();
  await page.getByText('Angebot.docx · 345 B').waitFor();
  // The first button belongs to the file of 12 bytes. A removal that went by the name would take
  // both files away, and the last wait would then fail.
  await page
    .getByRole('button', { name: /Nicht anhängen/ })
    .first()
    .click();
  await page.getByText('Angebot.docx · 12 B').waitFor({ state: 'detached' });
  await page.getByText('Angebot.docx · 345 B').waitFor();
});

test('a card names the newer version of a file that it would send, and opens it', async () => {
  const { agent, chat } = await norvd.hire('Greta');
  const clara = await norvd.hire('Clara');
  // The file is really uploaded, because the link on the card opens it: the id from the answer is
  // what connects the card with the stored content.
  const upload = await fetch(`${norvd.url}/api/chats/${clara.chat.id}/attachments`, {
    method: 'POST',
    headers: { 'x-filename': 'Angebot neu.md' },
    body: 'Jetzt mit Skonto',
  });
  const { id: attachmentId } = (await upload.json()) as { id: string };
  const newer = { name: 'Angebot neu.md', created: '2026-01-20T13:12:00Z', by: 'Clara', attachmentId };
  const card: CardOf<'approval'> = {
    ...{ type: 'approval', approvalId: 'apr_greta', taskId: null, status: 'open', effect: 'communicate' },
    ...{ title: 'Mail', tool: 'send', reason: '', risk: '', input: MAIL },
    preview: {
      ...{ kind: 'mail', to: ['a@x.de'], subject: 'Angebot', text: 'Anbei' },
      files: [{ name: 'Angebot.md', size: 12, newer }],
    },
  };
  norvd.write((store) => store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card }));
  const page = await openChat(chat);
  // The hour is left open because it depends on the time zone. 13:12 UTC is shown as 14:12 one
  // hour further east; with an offset of whole hours the minutes stay 12.
  await page
    .getByText(/^Es gibt eine neuere Datei „Angebot neu\.md“: von Clara, 20\.01\.\S*, \d\d:12$/)
    .waitFor();
  await page.getByRole('link', { name: 'neuere Datei „Angebot neu.md“' }).click();
  await page.getByRole('dialog').getByText('Jetzt mit Skonto').waitFor();
});

test('finished cards fold as the person has set it for their agent, open ones never', async () => {
  const [carla, emil] = [await norvd.hire('Carla'), await norvd.hire('Emil')];
  const memberIds = [carla.agent.id, emil.agent.id];
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Wochenplanung', memberIds });
  // Starts from a default under which nothing is folded, so that a fold seen later can only come
  // from the setting for one agent.
  await norvd.ask('PUT', '/api/card-display', { default: 'detailed' });
  norvd.write((store) => {
    const add = (agentId: string, { card }: Message) =>
      store.addMessage({ chatId: round.id, author: 'agent', agentId, card });
    // Makes three cards: a finished one for each agent, and an open question from Carla.
    for (const agentId of memberIds) add(agentId, sample(approvals, 'Freigegeben'));
    add(carla.agent.id, sample(answers, 'Nur freies Feld'));
  });
  const page = await openChat(round);
  await expect.poll(() => cards(page).count()).toBe(3);
  expect(await folded(page).count()).toBe(0);

  // Carla has a finished and an open card, and only the finished one may fold, so the count is 1.
  // Emil's card keeps to the default, and the field of the open question stays visible.
  await norvd.ask('PUT', '/api/card-display', { agentId: carla.agent.id, density: 'minimal' });
  await folded(page).waitFor();
  expect(await folded(page).count()).toBe(1);
  expect(await list(page).getByText('Emil möchte').isVisible()).toBe(true);
  expect(await list(page).getByPlaceholder('Eigene Antwort…').isVisible()).toBe(true);

  // The focus stays on the card that is folded and unfolded.
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('title'));
  await folded(page).press('Enter');
  await expect.poll(focused).toBe('Einklappen');
  // This key goes to whatever has the focus, not to a chosen element. It folds the card again only
  // if the focus has stayed there.
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('Aufklappen');
  // The setting is kept by the daemon, not by the page. Left at "detailed", it would keep finished
  // cards unfolded in the tests that follow, where folded cards are counted.
  await norvd.ask('PUT', '/api/card-display', { default: 'compact' });
});

const FACT = 'Rechnungen immer als PDF, nie als Word-Datei.';
const TEAM_FACT = 'Das Büro liegt in Kiel.';
const LESSON = 'Vor dem Versand die Bankverbindung mit der letzten Rechnung vergleichen.';
const remember = (input: object) => ownToolStep('remember', input);

/** Accepts all proposals of a chat in their order, and returns what the page sends for them. */
async function acceptAll(page: Page, count: number): Promise<unknown[]> {
  // Recording has to begin before the first press, otherwise the first decision is missing from
  // the result.
  const requests = recordRequests(page, /\/setting$/);
  const buttons = list(page).getByRole('button', { name: 'Übernehmen' });
  // Waits for all proposals before accepting one. With cards still arriving, the countdown in the
  // loop would not add up.
  await expect.poll(() => buttons.count()).toBe(count);
  // An accepted card loses its button, so the first button is the topmost proposal still open.
  // Waiting for the lower count after each press keeps the requests in the order of the cards:
  // with 6 proposals it waits for 5, 4 and so on to 0.
  for (let left = count; left > 0; left--) {
    // Press the button with the keyboard, because one that has just moved ignores the pointer for a moment.
    await buttons.first().press('Enter');
    await expect.poll(() => buttons.count()).toBe(left - 1);
  }
  expect(await list(page).getByRole('alert').count()).toBe(0);
  return bodies(requests);
}

test('a proposal that opens the own computer says that browsers can only read then', async () => {
  const { chat } = await norvd.hire('Rita');
  norvd.answer(
    'Hilf mir am Mac',
    ownToolStep('propose_setting', { computer_use: 'operate', rationale: 'Für Numbers' }),
    '#say Gern.',
  );
  await norvd.say(chat, 'Hilf mir am Mac');
  const page = await openChat(chat);
  const warning = list(page).getByText('kannst du Norvd in deinen Browsern nur noch lesen');
  await warning.waitFor();
  await list(page).getByRole('button', { name: 'Nein' }).click();
  // The warning belongs to the open proposal, so it has to go when the proposal is declined.
  await warning.waitFor({ state: 'detached' });
});

test('people apply a proposal with exactly the fields that belong to it', async () => {
  const { agent, chat } = await norvd.hire('Dora');
  const jonas = await norvd.invite('Jonas');
  // Gives the "forget" step below an entry that exists.
  await norvd.ask('PUT', '/api/me/memory', { text: '- Trinkt Tee' });
  // Proposals don't hold up the turn as approvals do: all four are made and the closing sentence
  // is said while none has been decided.
  norvd.answer(
    'Merk dir alles',
    remember({ fact: FACT, section: 'Vorlieben' }),
    ownToolStep('forget', { fact: 'Trinkt Tee' }),
    ownToolStep('propose_setting', { role: 'Mahnwesen', effort: 'high', rationale: 'Passt besser' }),
    ownToolStep('propose_rule', { action: 'trust', target: 'weber.example' }),
    '#say Vier Vorschläge.',
  );
  await norvd.say(chat, 'Merk dir alles');
  const page = await openChat(chat);
  await list(page).getByText('Vier Vorschläge.', { exact: true }).waitFor();

  // When a member shares something with everybody, the owner gets a proposal to decide on.
  norvd.answer('Für alle', remember({ fact: TEAM_FACT, scope: 'norv' }), '#say Gern.');
  norvd.answer('Nur für mich', remember({ fact: FACT, scope: 'norv' }), '#say Klar.');
  const jonasState = (await jonas.phone.api<AppState>('GET', '/api/state')).body;
  // The agent has a separate chat for each person. This one is looked up in the state that Jonas
  // gets, so it isn't the `chat` from above.
  const jonasChat = jonasState.chats.find(({ agentId }) => agentId === agent.id) as Chat;
  const jonasSays = (text: string) =>
    jonas.phone.api('POST', `/api/chats/${jonasChat.id}/messages`, { text });
  const proposals = async () => (await jonas.phone.api<Message[]>('GET', '/api/needs-you')).body;
  await jonasSays('Für alle');
  // Jonas has to have his proposal before he can apply it; the id in the next request is read from
  // this same list.
  await expect.poll(proposals).toHaveLength(1);
  const decision = { decision: 'apply', scope: 'norv' };
  await jonas.phone.api('POST', `/api/messages/${(await proposals())[0]?.id}/setting`, decision);
  norvd.write((store) => {
    // The sample supplies the form of the card, while agent and fact are replaced, so that the
    // card belongs to the agent hired here and carries a text the test knows.
    const { card } = sample(settings, 'Aus einem Auftrag gelernt');
    store.addMessage({
      chatId: chat.id,
      author: 'agent',
      agentId: agent.id,
      card: { ...(card as CardOf<'setting'>), agentId: agent.id, fact: LESSON },
    });
  });
  await page.reload();
  // Six cards: four from the turn, the fact shared by Jonas, and the lesson. Each sends just its
  // own fields: the fact with scope and section, the changed settings without their rationale, and
  // the plain proposals nothing but the decision.
  expect(await acceptAll(page, 6)).toEqual([
    { decision: 'apply', fact: FACT, scope: 'person', section: 'Vorlieben' },
    { decision: 'apply' },
    { decision: 'apply', new: { role: 'Mahnwesen', effort: 'high' } },
    { decision: 'apply' },
    { decision: 'apply', fact: TEAM_FACT, scope: 'norv' },
    { decision: 'apply', fact: LESSON },
  ]);

  await jonasSays('Nur für mich');
  await expect.poll(proposals).toHaveLength(1);
  // The browser itself has no sign-in for Jonas. His token goes in through the proxy's headers, so
  // the page opened through it shows his side of the chat.
  const proxy = await startRecordingProxy(norvd.url, {
    ...FROM_OUTSIDE,
    authorization: `Bearer ${jonas.phone.token}`,
  });
  const member = await openChat(jonasChat, proxy.url);
  // The agent asked for the scope "norv" and named no section. Accepted unchanged by a member, the
  // proposal goes out with "person" and "Sonstiges" instead.
  expect(await acceptAll(member, 1)).toEqual([
    { decision: 'apply', fact: FACT, scope: 'person', section: 'Sonstiges' },
  ]);
});

test('a round remembers without a section, and projects change without any further field', async () => {
  const members = [await norvd.hire('Elsa'), await norvd.hire('Frieda')];
  const memberIds = members.map(({ agent }) => agent.id);
  const round = await norvd.ask<Chat>('POST', '/api/groups', { title: 'Runde', memberIds });
  norvd.answer('merkt euch das', remember({ fact: FACT }), '#say Gern.');
  await norvd.say(round, '@Elsa merkt euch das');
  // The same kind of proposal in a round has no `section` field at all, not even a default one.
  expect(await acceptAll(await openChat(round), 1)).toEqual([
    { decision: 'apply', fact: FACT, scope: 'person' },
  ]);

  const create = (name: string) => norvd.ask<Project>('POST', '/api/projects', { name });
  // Only the first project's id is needed, but both must exist: the steps below name "Vertrieb" as
  // their target.
  const [fair] = [await create('Messe'), await create('Vertrieb')];
  norvd.write((store) => {
    const [agent] = members.map((member) => member.agent);
    // The move_task step refers to the task by its title and to the projects by their names, so
    // these have to match exactly.
    const task = store.createTask({
      workspaceId: agent?.workspaceId ?? '',
      title: 'Stand planen',
      description: '',
      agentId: agent?.id ?? '',
      chatId: members[0]?.chat.id ?? null,
      projectId: fair.id,
    });
    store.updateTask(task.id, { status: 'done' });
  });
  norvd.answer(
    'Räum die Projekte auf',
    ownToolStep('move_task', { task: 'Stand planen', project: 'Vertrieb' }),
    ownToolStep('merge_projects', { source: 'Messe', target: 'Vertrieb' }),
    '#say Zwei Vorschläge.',
  );
  const chat = await norvd.ask<Chat>('POST', '/api/ceo/chats');
  await norvd.say(chat, 'Räum die Projekte auf');
  const page = await openChat(chat);
  expect(await acceptAll(page, 2)).toEqual([{ decision: 'apply' }, { decision: 'apply' }]);
});

test('a result names its files plainly, and links only to places where a link may lead', async () => {
  const { agent, chat } = await norvd.hire('Gerda');
  const { chat: other } = await norvd.hire('Hanna');
  const { card } = sample(answers, 'Ergebnis, gesehen');
  // The sample's links stay as they are except for one, which is pointed at a chat that exists
  // here, so that following it can be checked.
  norvd.write((store) => {
    const links = (card as CardOf<'result'>).links?.map((link) =>
      link.title === 'Zum Gespräch' ? { ...link, url: `#/chats/${other.id}` } : link,
    );
    // The path lies in the folder of the task `tsk_1`, which the card also names as its task. The
    // card is expected to shorten it to "files/Plan.md".
    const path = '.norv/tasks/tsk_1/files/Plan.md';
    const result = { ...(card as CardOf<'result'>), taskId: 'tsk_1', files: [{ name: path, path }], links };
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card: result });
  });
  const page = await openChat(chat);
  await page.getByRole('link', { name: 'files/Plan.md', exact: true }).waitFor();
  // The text has to be there, but with no link around it: `closest` returns null when neither the
  // element nor anything above it is an `a`.
  expect(await page.getByText('Kein Link, nur Text').evaluate((element) => element.closest('a'))).toBeNull();
  await page.getByRole('link', { name: 'Zum Gespräch' }).click();
  await expect.poll(() => page.evaluate(() => location.hash)).toBe(`#/chats/${other.id}`);
});

test('an app request unlocks the account that is offered now', async () => {
  const { chat } = await norvd.hire('Ida');
  const connect = async (name: string) => {
    const values = { appId: 'linear', name, secrets: { LINEAR_API_KEY: { value: 'lin-geheim-1234' } } };
    return (await norvd.ask<{ id: string }>('POST', '/api/apps/connections', values)).id;
  };
  // All three accounts exist before the request is made. The names in the array say what becomes
  // of them: the first two are removed, and the third is left over.
  const [work, home, later] = [await connect('Arbeit'), await connect('privat'), await connect('Verein')];
  // No test reaches the provider, whose answer would make the connections active.
  norvd.write((store) => store.db.exec("UPDATE connections SET status = 'active'"));
  norvd.answer('Sieh in Linear nach', ownToolStep('request_app', { service: 'Linear', reason: 'Fehler' }));
  await norvd.say(chat, 'Sieh in Linear nach');
  const page = await openChat(chat);
  const requests = recordRequests(page, /\/app-request$/);
  const account = cards(page).getByRole('combobox', { name: 'Konto' });
  // Picks "privat" deliberately, so that the card holds a choice which is deleted a moment later.
  await account.click();
  await page.getByRole('option', { name: 'privat' }).click();

  // Both accounts are removed, and another one takes their place.
  for (const id of [work, home]) await norvd.ask('DELETE', `/api/apps/connections/${id}`);
  // With one account left there is nothing to choose, so the field goes. Waiting for this also
  // makes sure that the page knows of both removals before the button is pressed.
  await account.waitFor({ state: 'detached' });
  await cards(page).getByRole('radio', { name: 'Lesen & schreiben' }).click();
  await cards(page).getByRole('button', { name: 'Freischalten' }).click();
  await cards(page).getByText('freigeschaltet', { exact: true }).waitFor();
  // The request must name the remaining account and not the one picked before. "Lesen & schreiben"
  // is sent as the scope "all".
  expect(bodies(requests)).toEqual([{ decision: 'grant', connectionId: later, scope: 'all' }]);
});
