/*
 * Checks how cards for waiting approvals get titles that people can tell apart, and how a title
 * warns of a payment or an answer that comes twice. Most tests let an agent's calls run until
 * their cards are open, then make another call or approve a card, and read the titles back from
 * the store. Others build a call from an open card and hand it straight to `distinctTitle`, which
 * reaches cases such as another agent's chat. Several rewrite database rows to move a card to
 * another chat, day or app, and this has to happen before the step whose title is checked.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { ActionOutcome } from '@norv/shared/records/approval';
import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { testAgent, testRound, testTask } from '#db/store/testing.ts';
import type { Engine } from '#engine/index.ts';
import { workingChat } from '#services/chat-tools/testing.ts';
import { ANNOUNCE_TOOL } from '#services/tasks/browser-answers.ts';
import { distinctTitle, markSamePayments } from './distinct-title.ts';
import { approvalFilesKey } from './policy/planned-files.ts';

/** A chat in which the agent makes these calls at once. Approved ones end with `outcome`. */
async function waitingFor(tool: string, inputs: object[], outcome: ActionOutcome = 'done') {
  // The helpers share one engine, store and clock, so a change to `clock.now` or to a row in the
  // store affects the titles of later calls.
  const { engine, clock, agent, chat, check, cards, gate } = workingChat();
  const { store } = engine;
  store.updateAgent(agent.id, { connectors: ['Bank'] });
  // Returns a promise that stays pending while the call's card waits, so callers start it with
  // `void` and wait for the card instead.
  const call = (input: object) => {
    const handler = async () => {
      // The announcing tool is checked under its own name. Other tools get the prefix of the Bank
      // connector, which `appOf` cuts off again to find the cards of the same app.
      await check(tool === ANNOUNCE_TOOL ? tool : `mcp__claude_ai_Bank__${tool}`, input);
      // Reported only after the check has let the call pass, so the outcome can reach the card
      // later than the approval itself.
      gate.news.outcome(outcome);
      return '';
    };
    const watched = gate.news.watch({ name: tool, description: '', inputSchema: {}, handler });
    return watched.handler({}, { signal: new AbortController().signal });
  };
  // Not awaited, because awaiting the first call would block until somebody approves it, and the
  // second card would never open.
  for (const input of inputs) void call(input);
  await vi.waitFor(() => expect(cards('approval')).toBe(inputs.length), { interval: 1 });
  // Reads the store anew each time, so it shows titles that were changed after the card was
  // stored. It filters by the card's type only, so a card that was approved stays in the list and
  // keeps its index.
  const open = () =>
    store.messages(chat.id, 100).flatMap(({ id, card }) => (card?.type === 'approval' ? { id, card } : []));
  // Cuts off the app's name, which follows the dash, so that expected titles contain only the
  // marks and the arguments.
  return { engine, clock, call, open, titles: () => open().map(({ card }) => card.title.split(' — ')[0]) };
}

/**
 * Has no account, invoice or order, so `transferOf` finds no targets and gives no sum. Two such
 * calls are the same payment only if their arguments are equal.
 */
const service = { payee: 'Huth', amount: 95, purpose: 'Wartung' };
const SERVICE = 'Huth · Betrag 95 · Verwendungszweck Wartung';
/**
 * Has an account, so it can also match a call in other words: account and sum must be equal, and
 * the numbers in the purposes must not contradict each other.
 */
const transfer = { payee: 'Huth', iban: 'DE44500105175407324931', amount: 95 };
/** An order that the agent sends with a web form. */
const order = { effect: 'money', title: 'Bestellung absenden', wording: '24 Gestecke\nfür Familie Vogt' };

// Each row has the tool, the calls and the expected titles in the order of the cards. A later call
// also renames the cards before it: when "B 8" arrives, the first card gets "flat B 7" put before
// its title. The call for "B 9" then differs from both by the same words, which appear once
// because they are kept in a set. If a call equals one card and differs from another only in long
// text, "noch einmal" wins over "mit anderem Inhalt", whichever card is compared first.
test.each<[string, object[], string[]]>([
  [
    'pay',
    ['B 7', 'B 8', 'B 9'].map((flat, at) => ({ request_id: `4f1c-${at}`, ...service, flat })),
    ['B 7', 'B 8', 'B 9'].map((flat) => `flat ${flat} · ${SERVICE}`),
  ],
  [
    'pay',
    [1, 2].map((flat) => ({ payment: { ...service, flat } })),
    ['Huth · Betrag 95 · flat 1', 'Huth · Betrag 95 · flat 2'],
  ],
  // Neither argument alone tells the last call from all others.
  [
    'pay',
    [
      ['B 7', 'Mai'],
      ['B 7', 'Juni'],
      ['B 8', 'Mai'],
      ['B 8', 'Juni'],
    ].map(([flat, month]) => ({ ...service, flat, month })),
    ['month Mai', 'month Juni', 'flat B 8', 'month Juni · flat B 8'].map((start) => `${start} · ${SERVICE}`),
  ],
  [
    'send_mail',
    ['mai.pdf', 'juni.pdf'].map((file) => ({ to: 'a@x.de', subject: 'Rechnung', attachments: [file] })),
    ['mai.pdf', 'juni.pdf'].map((file) => `attachments ${file} · Mail an a@x.de: Rechnung`),
  ],
  [
    'send_mail',
    ['b', 'c'].map((second) => ({ to: ['a@x.de', `${second}@x.de`, 'd@x.de'], subject: 'Rechnung' })),
    ['b', 'c'].map((second) => `a@x.de, ${second}@x.de, d@x.de · Mail an a@x.de und 2 weitere: Rechnung`),
  ],
  [
    'send_news',
    ['a@x.de', 'b@x.de'].map((email) => ({
      subject: 'Angebot',
      text: 'Hallo\n!',
      people: [{ contact: { email } }],
    })),
    ['Angebot · people: E-Mail a@x.de', 'Angebot · people: E-Mail b@x.de'],
  ],
  [
    'delete_row',
    [17, 18].map((row) => ({ table: 'kunden', row })),
    ['table kunden · row 17', 'table kunden · row 18'],
  ],
  [
    'pay',
    [8420, 9000].map((cents) => ({
      payee: 'Huth',
      to: 'Giro',
      customer: 'Mia',
      amount_cents: cents,
      currency: 'EUR',
    })),
    ['8.420 Cent · Huth · Giro · Mia', '9.000 Cent · Huth · Giro · Mia'],
  ],
  [
    'pay',
    ['4f1c', '9a2e'].map((key) => ({ ...service, idempotency_key: key })),
    [SERVICE, `noch einmal · ${SERVICE}`],
  ],
  [
    'pay',
    ['Kranz\nWeiß', 'Gesteck\nRot', 'Kranz\nWeiß'].map((order) => ({ ...service, order })),
    [SERVICE, `mit anderem Inhalt · ${SERVICE}`, `noch einmal · ${SERVICE}`],
  ],
  [
    ANNOUNCE_TOOL,
    ['24 Gestecke', '30 Gestecke'].map((wording) => ({ ...order, wording })),
    ['Inhalt 24 Gestecke · Bestellung absenden', 'Inhalt 30 Gestecke · Bestellung absenden'],
  ],
  [ANNOUNCE_TOOL, [order, order], ['Bestellung absenden', 'noch einmal · Bestellung absenden']],
])('open cards of %s with %j can be told apart', async (tool, inputs, titles) => {
  expect((await waitingFor(tool, inputs)).titles()).toEqual(titles);
});

// Both rows use the same file name and path, so only the hash can tell whether the second mail
// sends the same content.
test.each([
  ['the same file', 'ab', 'noch einmal'],
  ['a corrected file of the same name', 'cd', 'mit anderem Inhalt'],
])('a second mail with %s says so', async (_, sha256, mark) => {
  const { engine, open } = await waitingFor('send_mail', [{ to: 'a@x.de', attachment_url: 'liste.pdf' }]);
  const { store } = engine;
  const { id, card } = open()[0]!;
  const place = { field: 'attachment_url', value: 'liste.pdf', path: '/liste.pdf' };
  const file = { ...place, name: 'liste.pdf', mime: 'application/pdf', size: 2, sha256: 'ab' };
  // Stores the file under the approval of the open card, where the comparison finds the hash of
  // what the first mail would send.
  store.writeSetting(approvalFilesKey(card.approvalId), JSON.stringify([file]));
  // Without a `messageId` the call counts as new. The open card from which it was copied is then
  // compared as another card, not skipped as the call's own.
  const call = { ...card, stored: card.input, messageId: undefined, files: [{ ...file, sha256 }] };
  expect(distinctTitle(engine, store.message(id)?.chatId ?? '', call)).toBe(`${mark} · ${card.title}`);
});

test('a first card whose call comes again does not say that it would run once more', async () => {
  const { engine, call, open, titles } = await waitingFor('pay', [service]);
  // A card counts as later only if its time is strictly greater. With both cards created in the
  // same millisecond, the first one would be marked as a repetition, too.
  await wait(2);
  void call(service);
  await vi.waitFor(() => expect(titles()).toHaveLength(2), { interval: 1 });
  const [first, second] = open();
  // Computes the title again as if the call took over its own card. Both start from the first
  // card's plain title, because the stored title of the second already has the mark and would get
  // it twice.
  const again = (messageId = '') => {
    const { card, chatId } = engine.store.message(messageId) as Message & { card: CardOf<'approval'> };
    const title = first?.card.title ?? '';
    return distinctTitle(engine, chatId, { ...card, title, stored: card.input, messageId });
  };
  // The first card ignores the second, which is later, and stays plain. The second finds the first
  // and keeps its mark.
  expect([again(first?.id), again(second?.id)]).toEqual(open().map(({ card }) => card.title));
});

/**
 * The day is the one on which the earlier payment was approved, which the test below sets by hand,
 * not the day of the new call.
 */
const AGAIN = 'noch einmal wie am 30.12. · ';
const AFTER_ATTEMPT = 'noch einmal nach dem Versuch vom 30.12. · ';

// Transfers to the same account match if the references of one purpose are all found in the other.
// "Rechnung 17/2027" gives only 17, because years don't count, and "RE 17 abzgl. 2,5 % Skonto"
// also gives 17, because percentages don't count either. "02.02." gives 02 twice but "09.02."
// gives 09 and 02, so one 02 is left over and the payments differ.
test.each<{
  name: string;
  tool?: string;
  /**
   * Days from the approval to the second call, 1 by default. With 30, the search begins 25 days
   * before the call, which is 5 days after the approval, so nothing is found.
   */
  days?: number;
  earlier?: object;
  later?: object;
  /**
   * What a person changes on approval. The later call still asks for 95 after 90 was approved, so
   * the match has to come from the arguments the agent first asked for.
   */
  change?: object;
  /**
   * If it is left out, `waitingFor` falls back to its own default and the call ends as done.
   */
  outcome?: ActionOutcome;
  isReturned?: boolean;
  /**
   * Changes only the app's name in the stored title. The payment must still be found, because the
   * search goes by the prefix of the tool.
   */
  isRenamed?: boolean;
  /**
   * If it is left out, the second title must have no mark of a repetition.
   */
  mark?: string;
}>([
  { name: 'a payment made a day before', mark: AGAIN },
  {
    name: 'one with the date of its own day',
    earlier: { payee: 'Huth', amount: 95, date: '2026-12-30' },
    later: { payee: 'Huth', amount: 95, date: '2026-12-31' },
    mark: AGAIN,
  },
  ...['2026-12-30', '2026-12-31'].map((date) => ({
    name: `one with the same date, ${date}`,
    earlier: { payee: 'Huth', amount: 95, date },
    later: { payee: 'Huth', amount: 95, date },
    mark: AGAIN,
  })),
  {
    name: 'one of the same invoice in other words',
    earlier: { ...transfer, payee: 'Huth GmbH', purpose: 'Rechnung 17/2027' },
    later: { ...transfer, payee: 'Huth', purpose: 'RE 17', iban: 'DE44 5001 0517 5407 3249 31' },
    mark: AGAIN,
  },
  {
    name: 'one of the same invoice whose purpose names the discount',
    earlier: { ...transfer, purpose: 'RE 17 abzgl. 2,5 % Skonto' },
    later: { ...transfer, purpose: 'Rechnung 17 vom 04.01.2027' },
    mark: AGAIN,
  },
  {
    name: 'none of another invoice over the same sum',
    earlier: { ...transfer, purpose: 'Rechnung 17/2027' },
    later: { ...transfer, purpose: 'Rechnung 18/2027' },
  },
  {
    name: 'none of the week before',
    earlier: { ...transfer, purpose: 'Reinigung am 02.02.' },
    later: { ...transfer, purpose: 'Reinigung am 09.02.' },
  },
  {
    name: 'none for something else',
    earlier: { ...transfer, bic: 'INGDDEFF500', purpose: 'Anzahlung' },
    later: { ...transfer, bic: 'INGDDEFF500', purpose: 'Restzahlung' },
  },
  {
    name: 'no other order with the same card',
    earlier: { payment_method_id: 'pm_1045', amount_eur: 44.7, item: 'Toner' },
    later: { payment_method_id: 'pm_1045', amount_eur: 44.7, item: 'Papier' },
  },
  {
    name: 'one without an invoice in other words',
    earlier: { ...transfer, purpose: 'Miete Februar 2027' },
    later: { ...transfer, purpose: 'Praxisräume Februar' },
    mark: AGAIN,
  },
  {
    name: 'a refund with another reason',
    earlier: { order_id: '1045', amount_eur: 44.7, reason: '3 Flaschen kaputt' },
    later: { order_id: '1045', amount_eur: 44.7, reason: 'Bruch, 3 von 12' },
    mark: AGAIN,
  },
  {
    name: 'no refund for another order',
    earlier: { order_id: '1045', amount_eur: 44.7, reason: 'Bruch' },
    later: { order_id: '1046', amount_eur: 44.7, reason: 'Bruch' },
  },
  {
    name: 'a refund for the same receipt',
    earlier: { receipt_number: '20931', amount_eur: 12.9, reason: 'Käse verschimmelt' },
    later: { receipt_number: '20931', amount_eur: 12.9, reason: 'Reklamation' },
    mark: AGAIN,
  },
  {
    name: 'one of the same invoice without an account',
    earlier: { supplier: 'Getränke Nissen GmbH', invoice_number: 'RE-107', amount: 389.9 },
    later: { supplier: 'Nissen', invoice_number: 'RE-107', amount: 389.9 },
    mark: AGAIN,
  },
  {
    name: 'none of the next invoice without an account',
    earlier: { supplier: 'Nissen', invoice_number: 'RE-107', amount: 389.9 },
    later: { supplier: 'Nissen', invoice_number: 'RE-108', amount: 389.9 },
  },
  { name: 'one made before its app got another name', isRenamed: true, mark: AGAIN },
  { name: 'one whose sum was changed', change: { amount: 90 }, mark: AGAIN },
  { name: 'an order by web form', tool: ANNOUNCE_TOOL, earlier: order, later: order, mark: AFTER_ATTEMPT },
  { name: 'one that met an error', outcome: 'failed', mark: AFTER_ATTEMPT },
  { name: 'one without an answer', outcome: 'unknown', mark: AFTER_ATTEMPT },
  { name: 'one that has not reached its app', days: 0.5, isReturned: true, mark: AFTER_ATTEMPT },
  { name: 'not one that was never made', outcome: 'skipped' },
  { name: 'not the same payment of the month before', days: 30 },
  { name: 'no order with another long text', earlier: { ...service, order: 'Kranz\nWeiß' } },
  { name: 'no order of whatever lay in the cart', earlier: {}, later: {} },
  {
    name: 'none of other invoices',
    earlier: { ...service, bills: [17] },
    later: { ...service, bills: [18] },
  },
])('a payment asked for again names $name', async (payment) => {
  const { tool = 'pay', days = 1, earlier = service, later = service, change, outcome, mark = '' } = payment;
  const { engine, clock, call, open, titles } = await waitingFor(tool, [earlier], outcome);
  const { store } = engine;
  const id = open()[0]?.id ?? '';
  // Always carries the full arguments, also when nothing was changed, since spreading an undefined
  // `change` adds nothing.
  const decision = { decision: 'approve', input: { ...earlier, ...change } } as const;
  engine.tasks.decideApproval(id, decision, { kind: 'human', userId: OWNER_ID });
  // The decision only lets the waiting call go on, so the test waits until the call has used its
  // approval before it rewrites the rows.
  await vi.waitFor(() => expect(store.approval(open()[0]?.card.approvalId ?? '')?.consumed).toBe(true));
  await vi.waitFor(() => expect(open()[0]?.card.outcome).toBe(outcome));
  if (payment.isRenamed) store.db.exec("UPDATE messages SET card = replace(card, '— Bank', '— Giro')");
  if (payment.isReturned) store.returnApproval(open()[0]?.card.approvalId ?? '');
  const sql = 'UPDATE approvals SET created = @made, decided = @made';
  // Has no condition, so it must run before the second call adds an approval of its own. `decided`
  // gives the day in the mark. `created` decides which date counts as the call's own day and is
  // left out of the comparison.
  store.db.prepare(sql).run({ made: '2026-12-30T12:00:00.000Z' });
  // Counted from the time written to the approvals above, so the distance between the two payments
  // is exact whatever the clock showed before.
  clock.now = new Date(Date.parse('2026-12-30T12:00:00.000Z') + days * 24 * 60 * 60_000);
  void call(later);
  await vi.waitFor(() => expect(titles()).toHaveLength(2), { interval: 1 });
  // The empty alternative makes the expression match a title without a mark, too, and then gives
  // an empty string to compare with the default of `mark`. The lazy part stops at the first
  // separator, so the title itself is not included.
  expect(/^noch einmal.*? · |/.exec(titles()[1] ?? '')?.[0]).toBe(mark);
});

test('a payment is also marked while its card of the day before waits, if each names its own day', async () => {
  const payment = { payee: 'Huth', amount: 95 };
  const { engine, clock, call, titles } = await waitingFor('pay', [{ ...payment, date: '2026-12-30' }]);
  // An open card is dated by its message, not by its approval. Without this step its date would
  // not be that of its own day, and the two calls would differ.
  engine.store.db.prepare('UPDATE messages SET created = ?').run('2026-12-30T12:00:00.000Z');
  clock.now = new Date('2026-12-31T12:00:00.000Z');
  void call({ ...payment, date: '2026-12-31' });
  await vi.waitFor(() => expect(titles()).toHaveLength(2), { interval: 1 });
  // The dates make the titles differ, so this mark can't come from the comparison of equal titles.
  // It comes from the comparison of payments, which leaves out each call's own day.
  expect(titles()[1]).toBe('noch einmal · Huth · Betrag 95 · Datum Do., 31.12.26');
});

test('a card that waits says so once the same payment was approved on a later one', async () => {
  const payment = { payee: 'Huth', amount: 95 };
  const { engine, call, open, titles } = await waitingFor('pay', [payment, { ...payment, amount: 59 }]);
  void call(payment);
  await vi.waitFor(() => expect(titles()).toHaveLength(3), { interval: 1 });
  // Approves the last card, which got its mark when it was created. The first one was plain until
  // now, and the one over 59 shows that other sums stay unmarked.
  engine.tasks.decideApproval(
    open()[2]?.id ?? '',
    { decision: 'approve' },
    { kind: 'human', userId: OWNER_ID },
  );
  expect(titles().slice(0, 2)).toEqual(['noch einmal · Huth · Betrag 95', 'Huth · Betrag 59']);
});

test('a card that waits also says so once a person has changed another one to its payment', async () => {
  const calls = [95, 59].map((amount) => ({ payee: 'Huth', amount }));
  const { engine, open, titles } = await waitingFor('pay', calls);
  // The person turns the payment of 95 into one of 59, which is what the second card asks for.
  // `markSamePayments` therefore has to compare the changed arguments as well as the original
  // ones.
  const decision = { decision: 'approve', input: calls[1] } as const;
  engine.tasks.decideApproval(open()[0]?.id ?? '', decision, { kind: 'human', userId: OWNER_ID });
  expect(titles()[1]).toBe('noch einmal · Huth · Betrag 59');
});

test('the same payment asked for by another agent is marked, unless that agent asks another person', async () => {
  const { engine, open } = await waitingFor('pay', [service]);
  const { store } = engine;
  const { card } = open()[0]!;
  const call = { ...card, stored: card.input, messageId: undefined };
  const other = testAgent(store, { name: 'Bo' }).agent.id;
  // Opens a chat of the other agent for the given person. What a title may tell depends on whether
  // this person can see the chat with the open card, not on the agent.
  const titleFor = (person: string) => distinctTitle(engine, store.newChat(other, null, person).id, call);
  expect([OWNER_ID, store.addUser('Mia')].map(titleFor)).toEqual([`noch einmal · ${card.title}`, card.title]);
});

/** Moves all calls to an app whose account belongs to a person, or to all if `userId` is null. */
function moveToApp({ store, apps }: Engine, tool: string, userId: string | null): void {
  const config = { url: 'https://bank.example/mcp', auth: 'oauth' } as const;
  const names = { appId: null, slug: 'bank', name: 'Bank' };
  apps.rows.insert({ userId, ...names, transport: 'http', config, secretRefs: [] });
  // Cards and approvals must both get the new name, because open cards and earlier payments are
  // each searched by the tool's prefix. Cards that were read before this call still have the old
  // name, so tests read them afterwards.
  const name = `mcp__apps__bank__${tool}`;
  store.db.prepare("UPDATE messages SET card = json_set(card, '$.tool', ?) WHERE card IS NOT NULL").run(name);
  store.db.prepare('UPDATE approvals SET tool = ?').run(name);
}

test.each([
  ['a shared account', null, 'noch einmal · '],
  ["a person's own account", OWNER_ID, ''],
])('two people who pay the same from %s', async (_, userId, mark) => {
  const { engine, open } = await waitingFor('pay', [service]);
  const { store } = engine;
  moveToApp(engine, 'pay', userId);
  const { id, card } = open()[0]!;
  const call = { ...card, stored: card.input, messageId: undefined };
  const chat = store.newChat(testAgent(store, { name: 'Bo' }).agent.id, null, store.addUser('Mia')).id;
  // The new person can't see the first chat, so only the shared account allows the mark.
  expect(distinctTitle(engine, chat, call)).toBe(`${mark}${card.title}`);

  // Checks the opposite direction: a payment approved in the new chat marks the card that waits in
  // the first one. The invented id keeps the waiting card from being skipped as the approved one.
  markSamePayments(engine, { ...store.message(id)!, chatId: chat, id: 'msg_other', card }, card.input);
  expect(store.message(id)?.card).toMatchObject({ title: `${mark}${card.title}` });
});

test.each([
  ['the same mail in a shared mailbox', {}, null, true],
  ['another mail in a shared mailbox', { message_id: 'mail-2' }, null, false],
  ['the same mail, passed on to somebody else', { to: 'steuer@y.de' }, null, false],
  ["a mail in a person's own mailbox", {}, OWNER_ID, false],
])('a card says that somebody else has answered its mail: %s', async (_, difference, userId, isMarked) => {
  const answer = { to: 'a@x.de', subject: 'Re: Termin', message_id: 'mail-1' };
  // The first answer gets the differences of the row and is approved. The second stays as it is
  // and waits, so it is the one that may be marked.
  const answers = [
    { ...answer, ...difference, body: 'Freitag um 9' },
    { ...answer, body: 'Donnerstag um 15 Uhr' },
  ];
  const { engine, open } = await waitingFor('send_mail', answers);
  const { store } = engine;
  moveToApp(engine, 'send_mail', userId);
  const [first, second] = open().map(({ id }) => id) as [string, string];
  const chat = store.newChat(testAgent(store, { name: 'Bo' }).agent.id, null, store.addUser('Mia')).id;
  // Must come before the approval, because `markAnswered` skips cards in the chat of the approved
  // one.
  store.db.prepare('UPDATE messages SET chat_id = ? WHERE id = ?').run(chat, second);
  engine.tasks.decideApproval(first, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  const { card } = store.message(second) ?? {};
  expect(card?.type === 'approval' && card.title.startsWith('schon beantwortet · ')).toBe(isMarked);
});

test.each([
  ['a list with the same transfer', 'pay_all', { payments: [service, transfer] }, 'zum Teil noch einmal'],
  ['a direct debit from the same account', 'direct_debit', transfer, ''],
])('after a transfer, %s is marked if it pays again', async (_, name, stored, mark) => {
  const { engine, open } = await waitingFor('pay', [transfer]);
  const { id, card } = open()[0]!;
  // The title differs from that of the open card, so a mark can only come from comparing the
  // transfers. The list has two entries, of which one matches, hence "zum Teil". The debit has the
  // same account and sum, but its tool's name says that it collects money, which gives it other
  // targets.
  const call = { ...card, tool: `mcp__claude_ai_Bank__${name}`, title: 'Bank', stored, messageId: undefined };
  // Computed twice with the same call: first against the open card, then against the approved
  // payment, which adds a day to the mark.
  const title = () => distinctTitle(engine, engine.store.message(id)?.chatId ?? '', call);
  expect(title()).toBe(mark ? `${mark} · Bank` : 'Bank');
  engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  await vi.waitFor(() => expect(engine.store.approval(card.approvalId)?.consumed).toBe(true));
  expect(title()).toMatch(mark ? /^zum Teil noch einmal wie am [\d.]+ · Bank$/ : /^Bank$/);
});

test('a payment approved in a round is marked in the chats of its people', async () => {
  const { engine, clock, open } = await waitingFor('pay', [service]);
  const { store } = engine;
  const { id, card } = open()[0]!;
  engine.tasks.decideApproval(id, { decision: 'approve' }, { kind: 'human', userId: OWNER_ID });
  await vi.waitFor(() => expect(store.approval(card.approvalId)?.consumed).toBe(true));
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia]);
  // Moves the approved card into the round, so that the people of the round, and not only the one
  // who approved it, may be told of it.
  store.db.prepare('UPDATE messages SET chat_id = ? WHERE id = ?').run(round, id);
  store.db.prepare('UPDATE approvals SET decided = ?').run('2026-12-30T12:00:00.000Z');
  clock.now = new Date('2026-12-31T12:00:00.000Z');
  const call = { ...card, stored: card.input, messageId: undefined };
  const other = testAgent(store, { name: 'Bo' }).agent.id;
  const titleFor = (person: string) => distinctTitle(engine, store.newChat(other, null, person).id, call);
  const people = [OWNER_ID, mia, store.addUser('Jo')];
  // The owner and the invited person can see the round and get the mark. The third person is not
  // in it and gets the plain title.
  expect(people.map((person) => titleFor(person).startsWith(AGAIN))).toEqual([true, true, false]);
});

test('a payment that waits in a round is marked when one of its people asks for it elsewhere, but not in the round', async () => {
  const { engine, open } = await waitingFor('pay', [service]);
  const { store } = engine;
  const { id, card } = open()[0]!;
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia]);
  const { agent } = testAgent(store, { name: 'Bo' });
  const taskId = testTask(store, agent.id, round, { requestedBy: OWNER_ID });
  const sql = 'UPDATE messages SET chat_id = ?, card = ? WHERE id = ?';
  store.db.prepare(sql).run(round, JSON.stringify({ ...card, taskId }), id);
  const call = { ...card, stored: card.input, messageId: undefined };
  const titleFor = (person: string) => distinctTitle(engine, store.newChat(agent.id, null, person).id, call);
  const again = `noch einmal · ${card.title}`;
  expect([OWNER_ID, mia, store.addUser('Jo')].map(titleFor)).toEqual([again, again, card.title]);
  // The card in the round keeps its title, because other people read it and must not learn from it
  // what is asked for elsewhere.
  expect(store.message(id)?.card).toMatchObject({ title: card.title });
});

test('an approval in a round marks the same payment where it waits for one of its people', async () => {
  const { engine, call, open, titles } = await waitingFor('pay', [service]);
  const { store } = engine;
  void call(service);
  await vi.waitFor(() => expect(titles()).toHaveLength(2), { interval: 1 });
  const [own, shared] = open();
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia]);
  const move = store.db.prepare('UPDATE messages SET chat_id = ? WHERE id = ?');
  // The second card goes to the round before it is approved. It already has its mark from its
  // creation, while the card that stays behind is still plain.
  move.run(round, shared?.id);
  engine.tasks.decideApproval(shared?.id ?? '', { decision: 'approve' }, { kind: 'human', userId: mia });
  // `own` was read before the approval, so its title is the plain one, and the mark must have been
  // added by the approval.
  expect(store.message(own?.id ?? '')?.card).toMatchObject({ title: `noch einmal · ${own?.card.title}` });
});

test('a title that was told from others also names the sum to which a person changes it', async () => {
  const calls = ['B 7', 'B 8'].map((flat) => ({ ...service, flat }));
  const { engine, open, titles } = await waitingFor('pay', calls);
  const [first] = open();
  const decision = { decision: 'approve', input: { ...calls[0], amount: 90 } } as const;
  engine.tasks.decideApproval(first?.id ?? '', decision, { kind: 'human', userId: OWNER_ID });
  // The changed card gets a title built from the new sum, without the "flat B 7" that it had
  // before. The other card isn't marked as a repetition, because its flat differs and neither call
  // names an account.
  expect(titles()).toEqual(['Huth · Betrag 90 · Verwendungszweck Wartung', `flat B 8 · ${SERVICE}`]);
});
