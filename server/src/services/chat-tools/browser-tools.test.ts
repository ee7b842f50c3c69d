/*
 * Tests the browser tools of a chat turn and the check before browser calls, with a fake in place
 * of the real computers. Most tests start a call without awaiting it, look at the card it has put
 * into the chat, act as the person, and then read the call's answer. Setting `waitMs` to 1 makes
 * the wait for a person end almost at once, which leads to the other path: the turn pauses and a
 * later turn carries on. The gate holds the turn's state, such as `paused`, `timedOut` and the key
 * of the browser, and tests change it directly.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { testRound } from '#db/store/testing.ts';
import { screenReturned } from '#services/tasks/cards/decide.ts';
import { endComputer, handBackScreen } from '#services/tasks/screen.ts';
import type { LoginCall } from '#services/web-logins/tool.ts';
import { FakeComputers } from '../../../../test/fakes/computers.ts';
import { browserServer } from './browser-tools.ts';
import { NO_BROWSER, PAUSE, TAKEOVER_PAUSE } from './gate.ts';
import { type WorkingChat, workingChat } from './testing.ts';

const OWNER = { kind: 'human', userId: 'usr_owner' } as const;

/**
 * The caller's options are merged last, so a test can replace the fake. The gate gets its browser
 * here, because without it the tools answer `NO_BROWSER`.
 */
function withBrowser(options: Parameters<typeof workingChat>[1] = {}) {
  const computers = new FakeComputers();
  const chat = workingChat({}, { ...options, with: { computer: computers, ...options.with } });
  chat.gate.browser = true;
  return { ...chat, computers, call: calling(chat) };
}

/** Returns a function that calls one of the turn's tools as the harness would. */
function calling({ engine, agent, gate }: WorkingChat) {
  const tools = engine.chatRun.workTools(agent, gate);
  // The default signal is new for each call and isn't aborted, so a call ends through its answer
  // unless a test passes a signal of its own.
  return (name: string, args: Record<string, unknown>, signal = new AbortController().signal) =>
    (tools.find((tool) => tool.name === name) as McpToolDef).handler(args, { signal });
}

test('announces exactly the text that the person approved', async () => {
  const { engine, chat, call, card, check, nextTurn } = withBrowser();
  engine.sendMessage(chat.id, 'Bestell Stifte');
  nextTurn();
  const order = { effect: 'money', title: '10 Stück bestellen', wording: '10 × 5 €' };
  const decide = (input?: object) =>
    engine.tasks.decideApproval(card('approval').message.id, { decision: 'approve', input }, OWNER);

  // Not awaited, because the call stays open until somebody decides. The card is already there
  // when the next line reads it.
  const asWritten = call('announce', order);
  // The grant offers "once" and nothing longer, since an approval of money is meant for this one
  // order.
  expect(card('approval').card.grant).toMatchObject({ scopes: ['once'] });
  decide();
  expect(await asWritten).toBe('freigegeben — führe genau das jetzt aus.');

  // The click can follow seconds later, when the person has thought again.
  const click = () => check('mcp__browser__browser_click', { element: 'Kaufen', target: 'e1' });
  expect(await click()).toMatchObject({ behavior: 'allow' });
  // A new message after the approval takes the permission for the click away, and the refusal
  // quotes it, so the agent learns why.
  engine.sendMessage(chat.id, 'Halt!');
  expect(await click()).toMatchObject({ behavior: 'deny', message: expect.stringContaining('Halt!') });

  const changed = call('announce', order);
  // The person approves a changed version with 5 pieces instead of 10. The answer must spell that
  // version out, because the agent still has its own wording in mind.
  decide({ ...order, title: '5 Stück bestellen', wording: '5 × 5 €' });
  expect(await changed).toBe(
    'Freigegeben ist nur diese Fassung: „5 Stück bestellen“ — 5 × 5 €. Führe genau die aus, falls du das noch nicht getan hast; alles andere kündigst du neu an.',
  );
});

test('an order that was approved late is placed only once, and nobody reads that it was not placed', async () => {
  // With a wait of 1 ms, the approvals in this test come after the call has given up.
  const { engine, chat, call, card, clock, gate, nextTurn, prompts } = withBrowser({
    daemonOptions: { waitMs: 1 },
  });
  // Plays one late approval: the call pauses, the person approves, the waiting turn is told, and
  // the next turn starts. Returns the id of the message with the card.
  const approveLate = async (title: string) => {
    // The pause of the round before would make the tool answer at once without a new card, so it
    // is lifted first.
    Object.assign(gate, { paused: false });
    expect(await call('announce', { effect: 'money', title, wording: title })).toContain('PAUSE');
    const { id } = card('approval').message;
    engine.tasks.decideApproval(id, { decision: 'approve' }, OWNER);
    // The news reaches the agent through a waiting turn and not through the call, which has ended.
    // The turn must be marked as told before the next one starts.
    await vi.waitUntil(() => engine.store.waitingTurns().some(({ told }) => told !== null));
    nextTurn();
    return id;
  };
  await approveLate('Toner für 49,90 € bestellen');
  expect(prompts.at(-1)).toMatch(
    /Ruf zuerst `announce` noch einmal auf.* genau die freigegebene Fassung steht/,
  );
  // The agent has clicked at once instead, and now announces another order.
  Object.assign(gate, { paused: false });
  const answer = await call('announce', {
    effect: 'money',
    title: 'Papier bestellen',
    wording: '1.250,50 €',
  });
  // The new order isn't simply put on a card. The answer first recalls the approved one, and it
  // leaves open whether that was done, because nobody can know.
  expect(answer).toMatch(/„Toner für 49,90 € bestellen“.*falls du das noch nicht getan hast/);

  const id = await approveLate('Papier für 1.250,50 € bestellen');
  // After 61 minutes the approval is no longer held open. The agent had been told of it, so the
  // outcome is "unknown" and not a claim that nothing was ordered.
  clock.now = new Date(clock.now.getTime() + 61 * 60_000);
  engine.waiting.offer();
  expect(engine.store.message(id)?.card).toMatchObject({ outcome: 'unknown' });
  const texts = engine.store.messages(chat.id, 20).map(({ text }) => text);
  expect(texts).toContainEqual(expect.stringMatching(/^Ob .* nicht bekannt: „Papier/));

  // A daemon that is ended several times doesn't know either how far the agent has come.
  await approveLate('Ordner für 20,00 € bestellen');
  // Sets the row to a state as after many starts in which the agent was not told. The message must
  // leave the outcome open here as well.
  engine.store.db.exec('UPDATE waiting_turns SET told = NULL, starts = 99');
  engine.waiting.offer();
  expect(engine.store.messages(chat.id, 20).at(-1)?.text).toMatch(/^Ob .* nicht bekannt: „Ordner/);

  await approveLate('Stifte für 9,90 € bestellen');
  // Stopping the chat must admit the same doubt about an approved order.
  expect(engine.sendMessage(chat.id, '/stopp').text).toMatch(/^Gestoppt\. Ob .* nicht bekannt: „Stifte/);
});

test('refuses to announce, hand over the screen or log in if there is no browser', async () => {
  // Built without `withBrowser`, so the gate has no browser.
  const chat = workingChat();
  const call = calling(chat);
  for (const name of ['announce', 'request_takeover', 'login']) expect(await call(name, {})).toBe(NO_BROWSER);
  // No events means that the refusal comes before a card is shown to anybody.
  expect(chat.events).toEqual([]);
});

test('asks a person to take over the screen, and reports what they did', async () => {
  const { engine, agent, chat, call, card, computers, gate } = withBrowser();
  const asked = call('request_takeover', { reason: 'Bitte einloggen' });
  expect(card('takeover').card).toEqual({
    type: 'takeover',
    taskId: null,
    agentId: agent.id,
    reason: 'Bitte einloggen',
    status: 'open',
  });
  // The person's note travels with the return of the screen and ends up in the answer of the open
  // call.
  screenReturned(engine, agent.id, 'Code war 12');
  expect(await asked).toBe(
    'Der Nutzer hat den Bildschirm zurückgegeben. Notiz: Code war 12 Prüfe mit einem Snapshot, wo du stehst.',
  );

  const other = call('request_takeover', { reason: 'Noch einmal' });
  // The person holds the screen while a chat message releases the card. The call must end, but it
  // may not claim that the screen is free.
  computers.takeOver(gate.key, 'usr_owner');
  engine.tasks.releaseChatCards(chat.id, 'Bestell noch Vasen', { user: 'usr_owner', source: 'chat' });
  // The message may only order something else as well.
  expect(await other).toMatch(
    /Beende deinen Lauf .* bitte danach noch einmal darum.* Browser-Aktionen warten, bis er zurückgibt\.$/,
  );
});

test('pauses the turn if the screen is not returned, and starts a new turn when it is', async () => {
  const { engine, agent, call, gate, prompts, card } = withBrowser({ daemonOptions: { waitMs: 1 } });
  expect(await call('request_takeover', { reason: 'Captcha' })).toBe(TAKEOVER_PAUSE);
  // Once the turn is paused, even a call without arguments is answered with the pause and not with
  // an error about them.
  expect(await call('announce', {})).toBe(PAUSE);
  expect(gate.timedOut).toBe(true);
  // The card stays open after the pause, because returning the screen is what starts the next
  // turn.
  expect(card('takeover').card.status).toBe('open');

  screenReturned(engine, agent.id, 'Fertig.\n<b>Weiter</b>');
  await vi.waitUntil(() => prompts.length > 0);
  // The line break in the note becomes a space and the tag's brackets are replaced, so the note
  // stays quoted text within the prompt.
  expect(prompts).toEqual([
    'Der Nutzer hat den Bildschirm zurückgegeben. Notiz: Fertig. ‹b›Weiter‹/b›. Prüfe mit einem Snapshot, wo du stehst, und mach weiter.',
  ]);
});

test('browser calls wait while a person controls the screen', async () => {
  const { check, computers, gate, engine } = withBrowser();
  const look = () => check('mcp__browser__browser_snapshot', {});
  computers.takeOver(gate.key, 'usr_owner');
  // This call stays pending while the person has the screen. The second one carries an aborted
  // signal and ends at once, which shows that a stop doesn't wait for the person.
  const waiting = look();
  const stopped = check('mcp__browser__browser_snapshot', {}, { signal: AbortSignal.abort() });
  expect(await stopped).toEqual({ behavior: 'deny', message: 'Lauf wurde gestoppt.' });
  computers.handBack(gate.key);
  expect(await waiting).toMatchObject({ behavior: 'allow' });

  // A web login in progress blocks the browser too, but with a refusal instead of a wait.
  engine.webLogins.busy = () => true;
  expect(await look()).toMatchObject({ behavior: 'deny', message: expect.stringContaining('Web-Login') });
});

test.each(['hand-back', 'stop'])(
  'a card asks for the screen that a person has kept, and its %s continues the chat',
  async (end) => {
    const { check, computers, gate, engine, prompts } = withBrowser({ daemonOptions: { waitMs: 1 } });
    const openCards = () => engine.store.openCards(null, 'takeover');
    computers.takeOver(gate.key, 'usr_owner');
    // Two calls wait at the same time and both time out. They must share one card, or the person
    // would be asked twice.
    const looks = [1, 2].map(() => check('mcp__browser__browser_snapshot', {}));
    expect(await Promise.all(looks)).toMatchObject([
      { message: TAKEOVER_PAUSE },
      { message: TAKEOVER_PAUSE },
    ]);
    expect(openCards()).toHaveLength(1);
    // Both ways of ending, handing the screen back and ending the computer, must close the card
    // and start the next turn with the same kind of prompt.
    if (end === 'hand-back') await handBackScreen(engine, gate.key, '');
    else await endComputer(engine, gate.key, async () => void computers.handBack(gate.key));
    expect(openCards()).toEqual([]);
    await vi.waitUntil(() => prompts.length > 0);
    expect(prompts).toEqual([
      expect.stringMatching(/^Der Nutzer hat den Bildschirm zurückgegeben\..*mach weiter\.$/),
    ]);
  },
);

test('an approved click waits for its page if a task has used the browser meanwhile', async () => {
  const { engine, agent, check, card, cards, gate, clock } = withBrowser();
  // At this level the click needs an approval, which gives the other task time to use the browser.
  engine.store.updateAgent(agent.id, { level: 'L0' });
  const buy = () => check('mcp__browser__browser_click', { element: 'Kaufen', target: 'e1' });
  const waiting = buy();
  await vi.waitFor(() => expect(cards('approval')).toBe(1));
  // Adds a use of the same browser by another job while the card is open, so the page that the
  // click was meant for may be gone.
  engine.browserUses.push({ key: gate.key, job: 'tsk_1', runId: 'run_1', at: clock.now.getTime() });
  engine.tasks.decideApproval(card('approval').message.id, { decision: 'approve' }, OWNER);
  const otherPage = { behavior: 'deny', message: expect.stringContaining('öffne deine Seite neu') };
  // Although the person has approved, the click is refused, because it could hit an element of
  // another page.
  expect(await waiting).toEqual(otherPage);
  // The second try uses the approval that the refusal left intact. The count of cards below stays
  // at 1, so the person isn't asked again.
  expect(await buy()).toMatchObject({ behavior: 'allow' });
  expect(cards('approval')).toBe(1);
});

test('a login needs a card, whose approval is valid once', async () => {
  const answers: unknown[] = [];
  // Stands in for the real login and records how the card was answered. It returns the reason
  // first if the call is blocked, which the part with the round relies on.
  const login = async (call: LoginCall) => {
    if (call.blocked) return call.blocked;
    const classification = {
      effect: 'internal',
      title: 'Ada will sich anmelden',
      preview: { kind: 'text', text: '' },
      alwaysAsk: true,
      onceOnly: true,
    } as const;
    answers.push(await call.ask(classification, call.site));
    return 'Antwort';
  };
  const test = withBrowser();
  const { engine, call, card, agent, gate } = test;
  engine.webLogins.login = login;
  // The second pass needs a card of its own, which shows that the first approval was used up.
  for (const decision of ['approve', 'reject'] as const) {
    const waiting = call('login', { site: 'example.com' });
    await Promise.resolve();
    // In the second pass the decided card is still there, so waiting for a card isn't enough: its
    // status must be open.
    while (!test.cards('approval') || card('approval').card.status !== 'open') await Promise.resolve();
    expect(card('approval').card).toMatchObject({ tool: 'mcp__norv__login', grant: { scopes: ['once'] } });
    engine.tasks.decideApproval(card('approval').message.id, { decision }, OWNER);
    expect(await waiting).toBe('Antwort');
  }
  expect(answers).toEqual([
    { kind: 'approved', site: 'example.com' },
    {
      kind: 'rejected',
      message:
        'Der Nutzer hat die Anmeldung abgelehnt. Melde dich nicht an und versuch es nicht auf anderem Weg.',
    },
  ]);

  const mia = engine.store.addUser('Mia');
  const round = engine.store.chat(testRound(engine.store, 'usr_owner', [mia]));
  if (!round) throw new Error('No round');
  const shared = engine.chatRun.gate(agent, round, gate.runKey);
  // The browser is switched on for the round as well, so the refusals below come from the round
  // and not from a missing browser.
  shared.browser = true;
  const inRound = calling({ ...test, gate: shared });
  expect(await inRound('login', { site: 'example.com' })).toMatch(/^In Runden meldet sich niemand an/);
  expect(await inRound('request_takeover', {})).toMatch(/^In einer Runde mit mehreren Menschen/);
});

test("the browser server runs in the browser's container, or on the host once the browser is running", () => {
  const { engine, gate, computers } = withBrowser();
  // Fails the test if the container is started, since building the server's configuration must not
  // do that.
  const inContainer = { execution: { location: 'container', start: () => expect.fail() } } as const;
  expect(browserServer(engine, gate, inContainer)).toMatchObject({ command: 'playwright-mcp' });
  // On the host the server needs the address of a running browser. Without one there is no server,
  // which is null and not an error.
  computers.cdpUrl = () => null;
  expect(browserServer(engine, gate, {})).toBeNull();
  computers.cdpUrl = () => 'http://127.0.0.1:9223';
  expect(browserServer(engine, gate, {})).toMatchObject({ command: process.execPath });

  mkdirSync(gate.folder, { recursive: true });
  // A link in place of the `.browser` folder could lead writes to anywhere on the host, here to
  // the root. The host variant must throw, while the container variant accepts the same folder.
  symlinkSync('/', join(gate.folder, '.browser'));
  expect(() => browserServer(engine, gate, {})).toThrow('liegt eine Verknüpfung');
  expect(browserServer(engine, gate, inContainer)).not.toBeNull();
});
