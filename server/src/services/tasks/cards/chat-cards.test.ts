/*
 * Checks what becomes of cards in a chat when a person decides on them, writes something else,
 * hands the screen back, or lets them expire. `start` builds a separate engine for each test, and
 * the tests observe three places: the verdict that a waiting call receives, the card in the store,
 * and `later`, which records what is handed to the chat for a later turn. A wait must be
 * registered before the step that ends it, because whether a call waits is looked up at that
 * moment. The last test follows approved text into the memory search instead.
 */
import type { Card, CardOf } from '@norv/shared/records/cards';
import { expect, test, vi } from 'vitest';
import { actingAs } from '#base/acting-person.ts';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { showUnused } from '#services/approval/unused.ts';
import type { ApprovalDecision } from '../types.ts';
import { screenReturned } from './decide.ts';

/** A chat of the member Mia, with a function that posts cards on which calls wait. */
function start(options: Parameters<typeof testEngine>[0] = {}) {
  const { engine, eventsOf } = testEngine(options);
  const { store } = engine;
  const mia = store.addUser('Mia');
  const { agent } = testAgent(store);
  const chat = store.newChat(agent.id, null, mia);
  const waits = engine.tasks;
  const later: string[] = [];
  // Both hand-overs to the chat are replaced by recorders. A decision adds the message id, and a
  // returned screen adds the id, a space and the note, so `later` also shows their order.
  engine.chatRun.decided = ({ id }) => later.push(id);
  engine.chatRun.takeoverReturned = ({ id }, note) => later.push(`${id} ${note}`);

  const post = (card: Card, chatId = chat.id) =>
    store.addMessage({ chatId, author: 'agent', agentId: agent.id, card });
  // Nothing keeps the controller, so its signal never aborts. The wait has to end through the
  // card.
  const wait = (messageId: string) => waits.awaitCard(messageId, new AbortController().signal);
  const approval = (values: Partial<CardOf<'approval'>> = {}) => {
    const tool = 'mcp__apps__notion__create_page';
    const input = { title: 'Plan' };
    // The approval is stored first because the card carries its id. `values` changes only the
    // card: the stored approval keeps this tool and input.
    const approvalId = store.createApproval({
      runId: null,
      taskId: null,
      agentId: agent.id,
      tool,
      input,
      effect: 'modify-external',
      chatId: chat.id,
    });
    const message = post({
      type: 'approval',
      approvalId,
      taskId: null,
      effect: 'modify-external',
      title: 'Seite anlegen',
      tool,
      input,
      preview: { kind: 'text', text: '' },
      reason: '',
      status: 'open',
      grant: { key: tool, label: 'notion', scopes: ['once', 'always'] },
      ...values,
    });
    // The link back can only be set now, since the message id did not exist before.
    store.setApprovalMessage(approvalId, message.id);
    return message;
  };
  // `taskId: null` makes this a card of the chat, which `releaseChatCards` requires. Another
  // `chatId` puts it into another conversation.
  const takeover = (chatId = chat.id) =>
    post({ type: 'takeover', taskId: null, agentId: agent.id, reason: 'Anmelden', status: 'open' }, chatId);
  const decide = (messageId: string, decision: ApprovalDecision, userId = mia) =>
    waits.decideApproval(messageId, decision, { kind: 'human', userId });
  return { engine, store, eventsOf, mia, agent, chat, waits, later, post, wait, approval, takeover, decide };
}

test('a decision goes to the waiting call or to a new turn, and a second one is refused', async () => {
  const { wait, approval, decide, later, store, eventsOf } = start();
  const first = approval();
  const waiting = wait(first.id);
  decide(first.id, { decision: 'approve', input: { title: 'Plan' }, scope: 'task' });
  // The input sent along equals the one on the card, so it does not count as a change.
  expect(await waiting).toEqual({ kind: 'approved', input: { title: 'Plan' }, changed: false });
  expect(() => decide(first.id, { decision: 'reject' })).toThrow('Freigabe wurde schon entschieden');
  // Also stored for a later turn, because the daemon may be stopped before the call goes on.
  expect(later).toEqual([first.id]);

  const second = approval();
  decide(second.id, { decision: 'reject', rationale: ' nein ' });
  // No call waits for the second card, so the hand-over is the only way its decision reaches the
  // agent.
  expect(later).toEqual([first.id, second.id]);
  expect(store.message(second.id)?.card).toMatchObject({ status: 'rejected', rationale: 'nein' });
  // One update per decision: the refused second decision on the first card has announced nothing.
  expect(eventsOf('message.updated').map(({ message }) => message.id)).toEqual([first.id, second.id]);

  const other = store.addMessage({ chatId: second.chatId, author: 'agent', text: 'Hallo' });
  expect(() => decide(other.id, { decision: 'approve' })).toThrow('Keine Freigabe gefunden');
});

test.each([
  [['x'], 'nicht lesbar'],
  [{ content: 'x'.repeat(1_000_000) }, 'zu lang'],
  [{ tags: Array(20_000).fill('x') }, 'zu lang'],
])('a changed version that fits on no card is refused, and the card stays open (%#)', (input, reason) => {
  // The third input has 20,000 one-letter strings, so the limit must cover the input as a whole
  // and not just single long texts.
  const { approval, decide, store } = start();
  const { id } = approval();
  expect(() => decide(id, { decision: 'approve', input })).toThrow(reason);
  expect(store.message(id)?.card).toMatchObject({ status: 'open' });
});

test.each([
  [{ scope: 'always' }, 'always', true],
  [{ scope: 'task' }, undefined, false],
  [{ scope: 'always', input: { title: 'Neu' } }, undefined, false],
] as const)('remembers only what the card offers and the person left as it was (%o)', (how, scope, kept) => {
  const { approval, decide, store, agent, mia } = start();
  const message = approval();
  const { card } = decide(message.id, { decision: 'approve', ...how });
  // The card offers `once` and `always`. `task` is therefore dropped, and so is `always` once the
  // title has been changed to "Neu". The approval itself goes through in all three cases.
  expect((card as CardOf<'approval'>).scope).toBe(scope);
  // The key starts with Mia's id, because a permission given in a chat holds for the person of
  // that chat.
  expect(store.grants(agent.id).map(({ key }) => key)).toEqual(
    kept ? [`@${mia}|mcp__apps__notion__create_page`] : [],
  );
});

test("only the chat's person can trust a page, and the approval stays valid if the rule cannot be created", () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { engine, approval, decide, mia, agent, store } = start();
  const trust = (host: string, person: string) => {
    const message = approval({ grant: { key: `trust|${host}`, label: 'x', scopes: ['once', 'always'] } });
    const { card } = decide(message.id, { decision: 'approve', scope: 'always' }, person);
    // The card shows `always` as its scope even when no rule comes of it.
    expect(card).toMatchObject({ status: 'approved', scope: 'always' });
  };
  // The chat is Mia's, so the approval by another person creates a rule for neither of them.
  trust('example.com', 'usr_owner');
  expect(engine.approvalRules.list('usr_owner')).toEqual([]);
  expect(engine.approvalRules.list(mia)).toEqual([]);
  trust('example.com', mia);
  expect(warn).not.toHaveBeenCalled();
  // Creating a rule for this host fails. `trustHost` catches the error and logs it, so the
  // decision stands.
  trust('pages.dev', mia);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();

  const note = 'example.com vertraut (Karte)';
  expect(engine.approvalRules.list(mia)).toMatchObject([
    { action: 'trust', target: 'example.com', agentId: agent.id, note },
  ]);
  // A `trust|` key leads to a rule and must not be stored as a grant as well.
  expect(store.grants(agent.id)).toEqual([]);
});

test('a message closes only the cards on which a turn of the same chat waits', async () => {
  const { waits, wait, approval, takeover, store, mia, chat, agent } = start();
  const here = approval();
  const screen = takeover();
  const unheard = approval();
  const elsewhere = takeover(store.newChat(agent.id, null, mia).id);
  // `unheard` is left out on purpose: it is open in the same chat, but no call waits for it.
  const waiting = [here, screen, elsewhere].map(({ id }) => wait(id));

  const long = 'x'.repeat(500);
  expect(waits.releaseChatCards(chat.id, long, { user: mia, source: 'chat' })).toBe(2);
  const answer = { kind: 'instead', text: long, elsewhere: 'next' };
  expect(await Promise.all(waiting.slice(0, 2))).toEqual([answer, answer]);
  // The card keeps 200 characters, 199 of the 500 and the ellipsis, while the waiting calls
  // receive the full text.
  const instead = `${'x'.repeat(199)}…`;
  const card = ({ id }: { id: string }) => store.message(id)?.card;
  expect(card(here)).toMatchObject({ status: 'rejected', instead, rationale: `Stattdessen: ${instead}` });
  expect(card(screen)).toMatchObject({ status: 'done', instead });
  expect(card(unheard)).toMatchObject({ status: 'open' });
  expect(card(elsewhere)).toMatchObject({ status: 'open' });
  // The closed cards are no longer awaited, so a repeated message finds nothing to replace.
  expect(waits.releaseChatCards(chat.id, long, { user: mia, source: 'chat' })).toBe(0);
});

test('a message that waited for a connection leaves the cards open that are newer than its words', async () => {
  const { waits, wait, approval, store, mia, chat } = start();
  const [known, unknown] = [approval(), approval()];
  store.db.prepare('UPDATE messages SET created = ? WHERE id = ?').run('2026-01-01T08:00:00.000Z', known.id);
  const waiting = [known, unknown].map(({ id }) => wait(id));
  // The words are a minute old. `known` was backdated and is older than them, while `unknown` was
  // created just now and is newer.
  const wish = { id: 'late', wanted: Date.now() - 60_000 };
  await actingAs(mia, wish, () =>
    waits.releaseChatCards(chat.id, 'Und zehn Kisten Eier', { user: mia, source: 'chat' }),
  );
  // The wait for the newer card ends too, but as a timeout: the agent reads the message first and
  // can still learn of a later decision.
  expect(await Promise.all(waiting)).toMatchObject([{ kind: 'instead' }, { kind: 'timeout' }]);
  const statuses = [known, unknown].map(({ id }) => store.message(id)?.card);
  expect(statuses).toMatchObject([{ status: 'rejected' }, { status: 'open' }]);
});

test('a hand-back of the screen answers the cards that asked this person for a takeover', async () => {
  const { engine, wait, takeover, store, mia, agent, later } = start();
  const heard = takeover();
  const late = takeover();
  // Same agent but another person's chat. The key passed to `screenReturned` names agent and
  // person, so this card must stay open.
  const owners = takeover(store.chatForAgent(agent.id, 'usr_owner')?.id);
  const waiting = wait(heard.id);
  screenReturned(engine, `${agent.id}.${mia}`, 'angemeldet');
  expect(await waiting).toEqual({ kind: 'answer', text: 'angemeldet' });
  // `heard` is missing here because its waiting call took the note. Only the card without a call
  // is handed to the chat.
  expect(later).toEqual([`${late.id} angemeldet`]);
  expect(store.message(late.id)?.card).toMatchObject({ status: 'done', note: 'angemeldet' });
  expect(store.message(owners.id)?.card).toMatchObject({ status: 'open' });
});

test('an expiring card also ends its approval and the wait for it, and expires only once', async () => {
  const { waits, wait, approval, decide, store, post } = start();
  const open = approval();
  const waiting = wait(open.id);
  waits.expired(open);
  expect(await waiting).toMatchObject({ kind: 'rejected', rationale: 'Auftrag wurde abgebrochen.' });
  const { approvalId } = open.card as CardOf<'approval'>;
  expect(store.approval(approvalId)).toMatchObject({ status: 'expired' });

  const decided = approval();
  decide(decided.id, { decision: 'approve' });
  // `expired` acts only on open cards. Otherwise it would overwrite a decision already made.
  waits.expired(decided);
  expect(store.message(decided.id)?.card).toMatchObject({ status: 'approved' });

  const result = post({ type: 'task', taskId: 'tsk_1' });
  waits.expired(result);
  expect(store.message(result.id)?.card).toEqual(result.card);
});

test('the words of an approved mail are found again, unless it was rejected or not sent', async () => {
  const { engine, mia, approval, decide } = start();
  await engine.memory.loaded();
  const mail = (text: string) => approval({ preview: { kind: 'text', text } }).id;
  decide(mail('Der Uhu kostet 1.480 €'), { decision: 'approve' });
  decide(mail('Der Dachs kostet 320 €'), { decision: 'reject' });
  const unsent = mail('Der Marder kostet 95 €');
  decide(unsent, { decision: 'approve' });
  // Marks the approved mail as not carried out, which must take its words out of the search again.
  showUnused(engine, unsent);
  // Joins 50,000 numbers in base 36 without a space, which gives one run of about 152,000
  // characters.
  const file = Array.from({ length: 50_000 }, (_, nr) => nr.toString(36)).join('');
  decide(mail(`Anbei die Rechnung\nattachments: ${file}`), { decision: 'approve' });
  const find = async (word: string) =>
    (await engine.memory.search(word, { userId: mia })).map(({ text }) => text);
  // The first pass checks what the decisions themselves put into the memory, the second what a
  // rebuild restores. Both must agree, or rejected and unsent mails would come back.
  for (const _beforeAndAfter of [1, 2]) {
    expect(await find('1480')).toEqual([expect.stringContaining('Freigegeben: Seite anlegen')]);
    expect(await find('Dachs')).toEqual([]);
    expect(await find('Marder')).toEqual([]);
    await engine.memory.rebuild();
    // The content of a sent file has no words.
    expect(engine.memory.chunks.size).toBeLessThan(20);
  }
});
