/*
 * Tests how a chat agent's tool call is allowed, refused or put to a person on an approval card.
 * In the basic path, check opens a card, decide answers it, and the awaited result is allow with
 * the input to run, or deny with a message for the agent. With a wait of 1 ms the call gives up
 * first: the decision then comes late, is told to the agent in a new prompt, and is used up by a
 * repeated call after nextTurn. The later groups cover calls that need no card and turns that have
 * read private folders.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { testAgent, testProject, testVault } from '#db/store/testing.ts';
import { Engine } from '#engine/index.ts';
import type { Turn } from '#engine/turn/turn.ts';
import { readerOf } from '#engine/turn/unanswered.ts';
import { markCopy } from '#services/approval/handed-over.ts';
import { NO_CARD_YET } from '#services/tasks/cards/texts.ts';
import type { ApprovalDecision } from '#services/tasks/types.ts';
import { PAUSE } from './gate.ts';
import { type WorkingChat, workingChat } from './testing.ts';

const OWNER = { kind: 'human', userId: 'usr_owner' } as const;
const SEND = 'mcp__claude_ai_Mail__send_message';
const MAIL = { to: ['kunde@firma.de'], subject: 'Angebot', body: 'Guten Tag' };

/** Creates an agent that can send mails through the owner's account. */
function mailer(...options: Parameters<typeof workingChat>): WorkingChat {
  // The connector matters: without it a mail call is forbidden outright and gets no card, as the
  // first test under "without a card" shows.
  const chat = workingChat(...options);
  chat.engine.store.updateAgent(chat.agent.id, { connectors: ['Mail'] });
  return chat;
}

/**
 * Decides the newest approval card, because card returns the latest one. A test that opens two
 * cards has to decide the first before it opens the second.
 */
function decide({ engine, card }: WorkingChat, decision: ApprovalDecision) {
  return engine.tasks.decideApproval(card('approval').message.id, decision, OWNER);
}

it.each([
  ['zu viele Werte', { to: Array.from({ length: 100_000 }, (_, n) => `kunde${n}@firma.de`) }],
  ['zu lang für eine Karte', { body: 'a'.repeat(1_000_000) }],
])('refuses a call that would block the daemon: %s', async (reason, part) => {
  const chat = mailer();
  const result = chat.check(SEND, { ...MAIL, ...part });
  // The count is read before the result is awaited, so a card opened synchronously would show up
  // here. Both inputs, 100,000 recipients and a body of 1,000,000 characters, are refused with
  // their own reason instead of being put on a card.
  expect(chat.cards('approval')).toBe(0);
  expect(await result).toEqual({ behavior: 'deny', message: expect.stringContaining(reason) });
});

describe('a call that needs an approval', () => {
  it("waits for the card and runs once, with the person's edits", async () => {
    const chat = mailer();
    const { engine, check, card, events } = chat;
    // The promise is kept and not awaited, because it settles only after a decision. The card can
    // be read on the next line since check creates it synchronously, before it first yields. Many
    // tests below rely on this order.
    const waiting = check(SEND, MAIL);
    expect(card('approval').card).toMatchObject({
      taskId: null,
      effect: 'communicate',
      title: 'Mail an kunde@firma.de: Angebot',
      tool: SEND,
      input: MAIL,
      reason: 'Stufe L1: Wirkungen nach außen brauchen deine Freigabe.',
      risk: 'Geht an kunde@firma.de und lässt sich nicht zurückholen.',
      status: 'open',
      grant: { scopes: ['once', 'always'] },
    });
    expect(events.map(({ type }) => type)).toEqual(['message.new', 'chat.updated']);

    const input = { ...MAIL, to: ['chef@firma.de'], body: 'Sehr geehrte Damen' };
    // The edits replace the recipient and the body, and the card's title, preview and risk are
    // built anew from them. The person chose "always" here, yet the log below records "once": an
    // approval with edited input covers this one call.
    decide(chat, { decision: 'approve', input, scope: 'always' });
    expect(await waiting).toEqual({ behavior: 'allow', updatedInput: input });
    expect(card('approval').card).toMatchObject({
      status: 'approved',
      changed: true,
      input,
      title: 'Mail an chef@firma.de: Angebot',
      preview: { kind: 'mail', to: ['chef@firma.de'], text: 'Sehr geehrte Damen' },
      risk: 'Geht an chef@firma.de und lässt sich nicht zurückholen.',
    });
    const { rows } = engine.store.approvalLog('usr_owner');
    expect(rows).toMatchObject([
      { status: 'approved', decidedBy: 'usr_owner', scope: 'once', title: 'Mail an chef@firma.de: Angebot' },
    ]);

    // The same edited input asks again and opens a second card, which proves that the approval was
    // used up. The prompts stay empty because the waiting call took the decision itself, so no
    // extra turn was needed to tell it.
    void check(SEND, input);
    expect(chat.cards('approval')).toBe(2);
    expect(chat.prompts).toEqual([]);
  });

  it('shares its approval with no equal call that arrives at the same moment', async () => {
    const chat = mailer();
    // The first call is still pending when its card is approved. The second, equal call arrives
    // before the first has resumed and takes the approval, so the first has to ask again with a
    // new card. Rejecting that card denies the first call: one approval lets exactly one of the
    // two run.
    const first = chat.check(SEND, MAIL);
    decide(chat, { decision: 'approve' });
    expect(() => decide(chat, { decision: 'approve' })).toThrow('Freigabe wurde schon entschieden');
    expect(await chat.check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
    expect(chat.card('approval').card.status).toBe('open');
    decide(chat, { decision: 'reject' });
    expect(await first).toMatchObject({ behavior: 'deny' });
  });

  it.each([
    [{ rationale: 'zu teuer' }, 'Der Nutzer hat abgelehnt: zu teuer Führe diese Aktion nicht aus.'],
    [{ rationale: ' ' }, 'Der Nutzer hat abgelehnt. Führe diese Aktion nicht aus.'],
  ])('is refused by a click (%o)', async (why, message) => {
    const chat = mailer();
    const waiting = chat.check(SEND, MAIL);
    decide(chat, { decision: 'reject', ...why });
    // The rejected flag marks a refusal by click. The denials after a new message, an abort or a
    // timeout are compared without it, and toEqual would fail if they carried it.
    expect(await waiting).toEqual({ behavior: 'deny', message, rejected: true });
  });

  it('is refused at once if the person writes something else, which may be only another order', async () => {
    const { engine, chat, check, card, cards, prompts } = mailer();
    const waiting = check(SEND, MAIL);
    // A new message while the card is open rejects the card and keeps the text as its "instead".
    // The waiting call is denied at once, so the turn can end and the message can start the next
    // one.
    engine.sendMessage(chat.id, 'Lieber morgen');
    expect(await waiting).toEqual({
      behavior: 'deny',
      message:
        'Diese Bitte ist hinfällig — der Nutzer hat stattdessen etwas anderes geschrieben, du bekommst es mit der Fortsetzung. Beende deinen Lauf jetzt mit einem kurzen Satz. Die Aktion ist nicht freigegeben und lief nicht. Spricht die neue Nachricht nicht gegen sie, ruf sie danach noch einmal auf: Der Nutzer bekommt dann eine neue Karte.',
    });
    expect(card('approval').card).toMatchObject({
      status: 'rejected',
      instead: 'Lieber morgen',
      rationale: 'Stattdessen: Lieber morgen',
      decidedBy: OWNER,
    });
    // Waits until the queued turn has run, since only then is the message among the prompts. The
    // refusal is not final: the same call afterwards opens a second card.
    await engine.queues.ended(chat.id);
    expect(prompts).toEqual(['Lieber morgen']);
    void check(SEND, MAIL);
    expect(cards('approval')).toBe(2);
    expect(card('approval').card.status).toBe('open');
  });

  it('expires when the harness ends, and can then no longer be approved', async () => {
    const chat = mailer();
    const harness = new AbortController();
    const waiting = chat.check(SEND, MAIL, { signal: harness.signal });
    // The signal stands for the life of the harness. After the abort nobody could use an approval,
    // so the card expires and a later click fails with status 409 instead of appearing to work.
    harness.abort();
    expect(await waiting).toEqual({ behavior: 'deny', message: 'Lauf wurde gestoppt.' });
    expect(chat.card('approval').card.status).toBe('expired');
    expect(() => decide(chat, { decision: 'approve' })).toThrow(
      expect.objectContaining({ status: 409, message: 'Freigabe ist verfallen' }),
    );
    expect(chat.prompts).toEqual([]);
  });

  it('pauses its turn if nobody decides, and runs once in the turn after the decision', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, gate, check, prompts } = chat;
    const paused = { behavior: 'deny', message: PAUSE };
    // After 1 ms the call gives up, but its card stays open. From then on the gate is paused: even
    // a harmless read is refused, and another mail gets the note that it has no card yet.
    // Repeating the first mail gives the plain pause text, because that mail already has its card.
    expect(await check(SEND, MAIL)).toEqual(paused);
    expect(gate.timedOut).toBe(true);
    const unasked = { behavior: 'deny', message: `${PAUSE} ${NO_CARD_YET}` };
    expect(await check('Read', { file_path: join(gate.folder, 'a') })).toEqual(unasked);
    expect(await check(SEND, { ...MAIL, subject: 'Rechnung' })).toEqual(unasked);
    expect(await check(SEND, MAIL)).toEqual(paused);

    decide(chat, { decision: 'approve' });
    // Nobody was waiting any more, so the decision starts a turn of its own. Its prompt carries
    // the approved input as JSON, which lets the agent repeat the call exactly.
    await engine.queues.ended(chat.chat.id);
    expect(prompts).toEqual([
      `Freigegeben: Mail an kunde@firma.de: Angebot. Die Aktion lief noch nicht — führe sie jetzt erneut aus. Mach danach mit dem weiter, was von der Bitte des Nutzers noch offen ist.\n\nFreigegebene Eingabe für ${SEND}: ${JSON.stringify(MAIL)}`,
    ]);

    chat.nextTurn();
    const { to, subject, body } = MAIL;
    // The keys come in another order than in MAIL, and the call still matches the approval: inputs
    // are compared by content. No new card appears, but the next equal call opens a second one, as
    // the approval has been used.
    expect(await check(SEND, { body, subject, to })).toEqual({ behavior: 'allow', updatedInput: MAIL });
    expect(chat.cards('approval')).toBe(1);
    expect(await check(SEND, MAIL)).toEqual(paused);
    expect(chat.cards('approval')).toBe(2);
  });

  it('tells the agent when it has asked, if the approval comes on another day', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    await chat.check(SEND, { ...MAIL, subject: 'Anprobe morgen um zehn' });
    // Moves the engine's clock three days ahead between the question and the decision. Words such
    // as "tomorrow" in the subject may then mean another day, so the prompt has to point this out
    // and tell the agent to look in the app first.
    chat.clock.now = new Date(Date.now() + 3 * 24 * 60 * 60_000);
    decide(chat, { decision: 'approve' });
    await chat.engine.queues.ended(chat.chat.id);
    expect(chat.prompts).toEqual([expect.stringMatching(/Stimmt ein „heute“.+ Sieh erst in der App nach/)]);
  });

  it('does not wait for the decision on another card', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, check } = chat;
    await check(SEND, MAIL);
    // With enqueue replaced, the decision starts no turn of its own. The turn begun by nextTurn is
    // then the first one after the approval, with the approval still unused.
    engine.enqueue = () => {};
    decide(chat, { decision: 'approve' });
    chat.nextTurn();
    const invoice = { ...MAIL, subject: 'Rechnung' };
    const rest = 'Was er schon freigegeben hat, führst du vorher noch aus: Mail an kunde@firma.de: Angebot.';
    // The second mail gets its own card and pauses the turn, and its message also names the
    // approved mail that has yet to run. Once that mail has run, the reminder is gone and the
    // plain pause text is left.
    expect(await check(SEND, invoice)).toEqual({ behavior: 'deny', message: `${PAUSE} ${rest}` });
    expect(await check(SEND, MAIL)).toEqual({ behavior: 'allow', updatedInput: MAIL });
    expect(await check(SEND, invoice)).toEqual({ behavior: 'deny', message: PAUSE });
  });

  it('is held back with all that the person wrote before a late click, also with their first words', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, check } = chat;
    await check(SEND, MAIL);
    engine.enqueue = () => {};
    // Writes 16 messages, 15 of them with more than 5,000 characters, so together they exceed
    // 75,000. The message to the agent has to stay below 50,000 and still begin with the first
    // words, because the objection stands there.
    for (let nr = 0; nr <= 15; nr++) {
      const text = nr === 0 ? 'Nein, nicht schicken!' : `Etwas anderes ${nr}${'.'.repeat(5000)}`;
      engine.store.addMessage({ chatId: chat.chat.id, author: 'human', text });
    }
    // Puts the decision one second after the messages. They were written before the click, but the
    // paused agent has not read them, so the approved call is held back once and passes when it is
    // repeated.
    chat.clock.now = new Date(Date.now() + 1000);
    decide(chat, { decision: 'approve' });
    chat.nextTurn();
    const { message = '' } = { message: '', ...(await check(SEND, MAIL)) };
    expect(message).toMatch(/\n- Nein, nicht schicken!\n- Etwas anderes 1\./);
    expect(message.length).toBeLessThan(50_000);
    expect(await check(SEND, MAIL)).toEqual({ behavior: 'allow', updatedInput: MAIL });
  });

  it('replaces an older card that looks the same, but only after new words of the person', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, check } = chat;
    const { store, chatRun } = engine;
    const cards = () => store.openCards(null, 'approval').map(({ card }) => card);
    // The corrected file has the same name in another folder.
    const mail = (sum: number) => ({
      ...MAIL,
      body: `Guten Tag,\ndas kostet ${sum} €.`,
      attachments: [`/work/tsk_${sum}/outputs/Angebot.pdf`],
    });
    await check(SEND, mail(950));
    const { message } = chat.card('approval');
    store.addMessage({ chatId: chat.chat.id, author: 'human', text: 'Nimm 900 €' });
    chat.nextTurn();
    // The call runs inside a watched tool because the notice about the replaced card is expected
    // in the tool's answer. After that nothing is left untold, so no later prompt repeats it.
    const send = chat.gate.news.watch({
      ...{ name: 'send', description: '', inputSchema: {} },
      handler: async (input) => JSON.stringify(await check(SEND, input)),
    });
    const answer = await send.handler(mail(900), { signal: new AbortController().signal });
    expect(cards()).toMatchObject([{ input: mail(900) }]);
    expect(store.message(message.id)?.card).toMatchObject({ status: 'rejected', instead: 'Nimm 900 €' });
    // The agent learns at once that the older one won't run, because it may have meant both.
    expect(answer).toContain('hat eine ältere ersetzt');
    expect(chatRun.untoldCards(chat.chat.id).text).toBe('');

    chat.nextTurn();
    // The person has written nothing since the last card, so this mail may be meant in addition to
    // the other one. Both cards stay open.
    await check(SEND, mail(20));
    expect(cards()).toHaveLength(2);
  });

  it('ends unused if its turn is stopped, and the card says so', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, check } = chat;
    await check(SEND, MAIL);
    engine.enqueue = () => {};
    decide(chat, { decision: 'approve' });
    // Stopping the chat ends an approval that is still unused. The card keeps the status
    // "approved" but gets the outcome "skipped", and the same mail has to ask again in the next
    // turn.
    engine.stop(chat.chat.id);
    expect(chat.card('approval').card).toMatchObject({ status: 'approved', outcome: 'skipped' });
    chat.nextTurn();
    expect(await check(SEND, MAIL)).toEqual({ behavior: 'deny', message: PAUSE });
  });

  it('is told when the agent can run again, and people read why it waits', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, prompts } = chat;
    for (const [decision, told] of [
      ['approve', /^Freigegeben: /],
      ['reject', /^Abgelehnt: /],
    ] as const) {
      chat.nextTurn();
      await chat.check(SEND, { ...MAIL, subject: decision });
      // The obstacle keeps the chat from running, so an offer must not deliver the decision yet.
      // After the mock is restored, the next offer delivers it. splice(0) empties the prompts, so
      // each round of the loop starts from none.
      const obstacle = vi.spyOn(engine, 'chatObstacle').mockReturnValue('Claude-Limit bis 14:00.');
      decide(chat, { decision });
      await engine.queues.ended(chat.chat.id);
      engine.waiting.offer();
      expect(prompts).toEqual([]);
      obstacle.mockRestore();
      engine.waiting.offer();
      await engine.queues.ended(chat.chat.id);
      expect(prompts.splice(0)).toEqual([expect.stringMatching(told)]);
    }
    const lines = engine.store.messages(chat.chat.id).filter(({ author }) => author === 'system');
    // Two decisions were held up, but only the approval leaves a system line: there an action is
    // still due. A rejection has nothing left to run.
    expect(lines.map(({ text }) => text)).toEqual([
      expect.stringMatching(/^Freigegeben, aber noch nicht ausgeführt: „.*“ — Claude-Limit bis 14:00$/),
    ]);
  });

  it('keeps its card if a later turn asks again, and the new call waits on it', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 50 } });
    await chat.check(SEND, MAIL);
    chat.nextTurn();
    // The first call has timed out and left its card open. The equal call in the next turn joins
    // that card instead of opening another, and the decision goes straight to it, so no prompt is
    // needed.
    const again = chat.check(SEND, MAIL);
    expect(chat.cards('approval')).toBe(1);
    decide(chat, { decision: 'approve' });
    expect(await again).toEqual({ behavior: 'allow', updatedInput: MAIL });
    expect(chat.prompts).toEqual([]);
  });

  it('tells decisions in one turn, and in none if the approvals were used before it', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, prompts } = chat;
    const mails = ['Eins', 'Zwei'].map((subject) => ({ ...MAIL, subject }));
    const approveBoth = async () => {
      for (const mail of mails) {
        chat.nextTurn();
        await chat.check(SEND, mail);
        decide(chat, { decision: 'approve' });
      }
    };
    let free = () => {};
    // Occupies the chat's queue with a job that ends when free is called. Turns started by
    // decisions have to line up behind it, which gives the test time to use the approvals, or not,
    // before any of them runs.
    const hold = () => engine.enqueue(chat.chat.id, () => new Promise<void>((resolve) => (free = resolve)));
    hold();
    await approveBoth();
    chat.nextTurn();
    // Both approvals are used while the queue is still held. When it is released, there is nothing
    // left to tell and no turn reaches the agent.
    for (const mail of mails) expect(await chat.check(SEND, mail)).toMatchObject({ behavior: 'allow' });
    free();
    await engine.queues.ended(chat.chat.id);
    expect(prompts).toEqual([]);

    hold();
    await approveBoth();
    free();
    await engine.queues.ended(chat.chat.id);
    // This time nothing was used, so both decisions are due. They arrive in a single prompt, in
    // the order of the cards; the s flag lets the pattern match across line breaks.
    expect(prompts).toEqual([expect.stringMatching(/"subject":"Eins".*"subject":"Zwei"/s)]);
  });

  it('runs with the edits from its card if it is repeated in the turn after the decision', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    await chat.check(SEND, MAIL);
    const input = { ...MAIL, to: ['chef@firma.de'] };
    decide(chat, { decision: 'approve', input });
    await chat.engine.queues.ended(chat.chat.id);
    // The prompt names the mail by its original recipient, as the agent knows it. The agent
    // repeats its old input, which finds the approval, and updatedInput swaps in the person's
    // edits.
    expect(chat.prompts).toEqual([expect.stringContaining('Freigegeben: Mail an kunde@firma.de: Angebot.')]);
    chat.nextTurn();
    expect(await chat.check(SEND, MAIL)).toEqual({ behavior: 'allow', updatedInput: input });
  });

  it('a late decision reaches the agent once, even if the daemon is stopped before its turn', async () => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    const { engine, prompts } = chat;
    await chat.check(SEND, MAIL);
    engine.enqueue = () => {};
    decide(chat, { decision: 'reject', rationale: 'zu früh' });
    const { store, daemonOptions, runtime, workspaceId, now } = engine;
    // A second engine on the same store plays the restarted daemon. The first one never told the
    // rejection, since its enqueue does nothing, so the new one has to learn about it from the
    // store.
    const next = new Engine(store, runtime, daemonOptions, workspaceId, now);
    next.runAgent = engine.runAgent;
    // The first offer delivers the decision. The second must not deliver it again, which is why
    // exactly one prompt is expected afterwards.
    for (let minute = 0; minute < 2; minute += 1) {
      next.waiting.offer();
      await next.queues.idle();
    }
    expect(prompts).toEqual([
      expect.stringMatching(
        /^Abgelehnt: .* Begründung: zu früh .* Mach ohne sie mit dem weiter, was .* offen ist\.$/,
      ),
    ]);
  });

  it.each([
    ['another mail', (chat: WorkingChat) => chat.check(SEND, { ...MAIL, body: 'Anders' })],
    [
      'the same an hour after a turn that has left it',
      (chat: WorkingChat) => {
        // An hour is 3,600,000 ms. The turn started by the approval has already ended without
        // making the call, and after that time even an identical mail needs a new card.
        chat.clock.now = new Date(Date.now() + 60 * 60_000);
        return chat.check(SEND, MAIL);
      },
    ],
  ])('a late approval does not cover %s', async (_what, again) => {
    const chat = mailer({}, { daemonOptions: { waitMs: 1 } });
    await chat.check(SEND, MAIL);
    decide(chat, { decision: 'approve' });
    await chat.engine.queues.ended(chat.chat.id);
    chat.nextTurn();
    await again(chat);
    expect(chat.cards('approval')).toBe(2);
  });

  it('needs no further approval once this person has chosen "always"', async () => {
    const chat = mailer();
    const waiting = chat.check(SEND, MAIL);
    decide(chat, { decision: 'approve', scope: 'always' });
    await waiting;
    // The recipient is in another domain and still passes: "always" applies to this action, not
    // just to the address on the card.
    const other = { ...MAIL, to: ['andere@example.com'] };
    expect(await chat.check(SEND, other)).toEqual({ behavior: 'allow', updatedInput: other });

    chat.engine.approvalRules.create('usr_owner', { action: 'trust', target: 'firma.de' });
    // At level L0 neither the earlier "always" nor the rule that trusts firma.de is enough. The
    // card opens again and offers just "once", because a lasting grant would have no effect at
    // this level.
    chat.engine.store.updateAgent(chat.agent.id, { level: 'L0' });
    void chat.check(SEND, MAIL);
    expect(chat.card('approval').card).toMatchObject({ status: 'open', grant: { scopes: ['once'] } });
  });

  it("is refused if the person's edits make it a forbidden call", async () => {
    const chat = workingChat({ level: 'L0' });
    const file = join(chat.gate.folder, 'a.txt');
    const waiting = chat.check('Write', { file_path: file, content: 'a' });
    // The edited input is checked again before the call may run, so an approval cannot lead out of
    // the agent's own folder.
    decide(chat, { decision: 'approve', input: { file_path: '/etc/passwd', content: 'a' } });
    expect(await waiting).toEqual({
      behavior: 'deny',
      message: 'Nicht erlaubt: Nur Dateien im eigenen Arbeitsordner sind erlaubt.',
    });
    // The approval was consumed nevertheless.
    void chat.check('Write', { file_path: file, content: 'a' });
    expect(chat.cards('approval')).toBe(2);
  });

  // The two waits cover both ways to use an approval: with 60,000 ms the call is still waiting at
  // the click, with 1 ms it has given up and has to be repeated.
  it.each([60_000, 1])('runs with secrets that its card hides (wait of %i ms)', async (waitMs) => {
    const chat = mailer({}, { daemonOptions: { waitMs } });
    const { store } = chat.engine;
    testVault(store, { usr_owner: 'geheim-4711' });
    const signature = 'ab'.repeat(32);
    store.ownSignature = (found) => found === signature;
    const secret = { ...MAIL, body: `geheim-4711 https://s3.example/a?X-Amz-Signature=${signature}` };

    // The vault entry and the link's signature must appear neither in the stored message nor in
    // the emitted events, so both are searched as JSON. The rest of the link stays readable.
    let answer = chat.check(SEND, secret);
    if (waitMs === 1) await answer;
    const shown = JSON.stringify(chat.card('approval').message) + JSON.stringify(chat.events);
    expect(shown).toContain('••• https://s3.example/a?X-Amz-Signature=…');
    expect(shown).not.toContain('geheim-4711');
    expect(shown).not.toContain(signature);

    decide(chat, { decision: 'approve' });
    if (waitMs === 1) {
      chat.nextTurn();
      answer = chat.check(SEND, secret);
    }
    // The call receives its full input although the card shows masked text. In the late case this
    // also means that the repeated secret input still finds its approval.
    expect(await answer).toEqual({ behavior: 'allow', updatedInput: secret });
  });
});

it('refuses an outward action once with what the person has written since the turn began', async () => {
  const { engine, chat, check, gate, nextTurn } = mailer({ level: 'L3' });
  engine.sendMessage(chat.id, 'Schick die Mail');
  nextTurn();
  // Written after the turn began, so the agent cannot have read it. The local file may still be
  // written, but the mail is refused once with these words quoted, the second line indented by two
  // spaces. The repeated call passes, as the agent now knows them.
  engine.sendMessage(chat.id, 'Halt!\nNichts verschicken');
  const note = { file_path: join(gate.folder, 'a.txt'), content: 'a' };
  expect(await check('Write', note)).toMatchObject({ behavior: 'allow' });
  expect(await check(SEND, MAIL)).toEqual({
    behavior: 'deny',
    message: expect.stringMatching(
      /geschrieben:\n- Halt!\n {2}Nichts verschicken\nDiese Aktion lief deshalb noch nicht/,
    ),
  });
  expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
  nextTurn();
  expect(await check(SEND, MAIL)).toMatchObject({ behavior: 'allow' });
});

it('holds an approved mail back once the person has corrected the request where a colleague got it', async () => {
  const chat = mailer();
  const { engine, check, gate } = chat;
  const { store } = engine;
  const say = (chatId: string, text: string) => store.addMessage({ chatId, author: 'human', text }).id;
  const { chat: source } = testAgent(store, { name: 'Ben' });
  // Marks the message as copied to the other agent's chat. A correction written there concerns the
  // same request, so the check has to look at that chat too and not just at its own.
  markCopy(engine, say(chat.chat.id, 'Clara soll das Angebot schicken'), [source.id]);
  const messageId = say(chat.chat.id, 'An kunde@firma.de');
  const turn = { chat: chat.chat, fromMessage: messageId, options: { messageId } } as Turn;
  Object.assign(gate.reader, readerOf(engine, turn, []));
  const waiting = check(SEND, MAIL);
  // Comes after the card was opened and before the click. The approval alone is not enough: the
  // call is denied with the correction, and the approval is kept for the repeated call.
  say(source.id, 'Es kostet doch 4.400 €');
  decide(chat, { decision: 'approve' });
  expect(await waiting).toEqual({ behavior: 'deny', message: expect.stringContaining('doch 4.400 €') });
  expect(engine.waiting.ready({ cause: 'card' })).toEqual([]);
  expect(await check(SEND, MAIL)).toEqual({ behavior: 'allow', updatedInput: MAIL });
});

it('holds an outward action back until the last words of a call are recognised', async () => {
  const { engine, chat, check, nextTurn } = mailer({ level: 'L3' });
  engine.sendMessage(chat.id, 'Schick die Mail');
  nextTurn();
  // The entry says that words of a call are still being recognised. Its promise is already
  // resolved, yet awaiting it lets the rest of this test's synchronous code run first, so the
  // message sent after check has started is still seen in time.
  engine.lastWords.set(chat.id, Promise.resolve());
  const answer = check(SEND, MAIL);
  engine.sendMessage(chat.id, 'Nein, doch nicht!');
  engine.lastWords.delete(chat.id);
  expect(await answer).toMatchObject({
    behavior: 'deny',
    message: expect.stringContaining('- Nein, doch nicht!'),
  });
});

describe('without a card', () => {
  it('allows internal calls, and refuses forbidden ones even if they were approved', async () => {
    const { engine, gate, check, cards, agent, chat } = workingChat({ level: 'L1' });
    const file_path = join(gate.folder, 'a.txt');
    expect(await check('Write', { file_path, content: 'a' })).toMatchObject({ behavior: 'allow' });
    expect(await check('WebFetch', { url: 'https://example.com', prompt: 'a' })).toMatchObject({
      behavior: 'allow',
    });
    const blocked = { behavior: 'deny', message: expect.stringMatching(/^Nicht erlaubt: /) };
    expect(await check('Bash', { command: 'ls' })).toEqual(blocked);
    // This agent comes from workingChat without the Mail connector, so the mail is forbidden
    // rather than put on a card. Together with the shell command that makes two audit rows, each
    // with the agent as actor and the chat as object.
    expect(await check(SEND, MAIL)).toEqual(blocked);
    expect(cards('approval')).toBe(0);
    const audit = engine.store.db.prepare("SELECT actor, object FROM audit WHERE action = 'action.blocked'");
    expect(audit.all()).toEqual(Array(2).fill({ actor: agent.id, object: chat.id }));
  });

  it("sends mails to recipients that the person's rules trust, and logs the rule", async () => {
    const { engine, chat, check, card, cards } = mailer();
    const { id } = engine.approvalRules.create('usr_owner', { action: 'trust', target: 'firma.de' });
    const mail = { ...MAIL, to: ['a@firma.de'] };
    expect(await check(SEND, mail)).toEqual({ behavior: 'allow', updatedInput: mail });
    expect(cards('approval')).toBe(0);
    const { rows } = engine.store.approvalLog('usr_owner');
    expect(rows).toMatchObject([{ decidedBy: `rule:${id}`, rationale: 'firma.de', chatId: chat.id }]);

    // The blind copy sits in a nested field under another name, and its domain is not trusted. One
    // such recipient is enough to bring back the card, although the visible one is covered by the
    // rule.
    void check(SEND, { ...mail, message: { bcc_list: ['x@fremd.de'] } });
    expect(card('approval').card.status).toBe('open');
  });

  it.each([
    [{ location: 'norv' }, true],
    [{ location: 'external', deviceId: null }, true],
    [{ location: 'external', deviceId: 'local' }, false],
  ] as const)(
    'writes in the folder of its project unless that only mirrors another (%o)',
    async (where, writes) => {
      const test = workingChat();
      const { engine, agent } = test;
      const path = where.location === 'external' ? join(engine.daemonOptions.dataDir, 'own') : 'a';
      const project = testProject(engine.store, 'prj_a', { ...where, path });
      const folder = engine.projects.folder(engine.projects.mustProject(project));
      const gate = engine.chatRun.gate(
        agent,
        engine.store.newChat(agent.id, project, 'usr_owner'),
        () => null,
      );
      mkdirSync(folder, { recursive: true });
      const call = async (tool: string, name: string) => {
        const input = { file_path: join(folder, name), content: '' };
        return (await engine.chatRun.check(gate, tool, input, new AbortController().signal)).behavior;
      };
      writeFileSync(join(folder, 'a.md'), '');
      expect(await call('Read', 'a.md')).toBe('allow');
      expect(await call('Write', 'a.md')).toBe(writes ? 'allow' : 'deny');
      // Refused in all three cases, also where other files may be written: the project's git
      // settings are off limits to the file tools.
      expect(await call('Write', '.git/config')).toBe('deny');
      // The gate was made before the project was archived and is used again here. The refusal
      // shows that the state of the project is looked up on each call and not remembered in the
      // gate.
      engine.store.archiveProject(project);
      expect(await call('Write', 'a.md')).toBe('deny');
    },
  );

  it('does not follow links out of the folder on the host', async () => {
    const { gate, check } = workingChat();
    mkdirSync(gate.folder, { recursive: true });
    writeFileSync(join(gate.folder, 'a.txt'), '');
    // The link's own path lies inside the folder, so comparing path names would let it through.
    // The read is judged by where the link leads.
    symlinkSync('/etc/passwd', join(gate.folder, 'b.txt'));
    const read = (name: string) => check('Read', { file_path: join(gate.folder, name) });
    expect(await read('a.txt')).toMatchObject({ behavior: 'allow' });
    expect(await read('b.txt')).toMatchObject({ behavior: 'deny' });
  });
});

describe("a turn that has read the person's Mac folders", () => {
  const FETCH = ['WebFetch', { url: 'https://example.com/a', prompt: 'x' }] as const;

  function reader(...options: Parameters<typeof workingChat>) {
    // The level is set to L3, so the calls below pass without a card until a Mac folder has been
    // read. Just the second argument of workingChat is taken over from the caller.
    const chat = mailer({ level: 'L3' }, options[1]);
    Object.assign(chat.gate, {
      inContainer: true,
      containerShell: true,
      macFolders: [{ id: 'downloads', label: 'Downloads', mount: '/home/norv/Mac-Downloads' }],
    });
    return chat;
  }

  const ONCE = { scopes: ['once'] };
  const TRUST = {
    key: 'trust|example.com',
    label: 'example.com vertrauen — dann gehen auch Mails an example.com ohne Nachfrage',
    scopes: ['once', 'always'],
  };

  // The last value is the grant that the card must offer, or null for no card. A page on
  // example.com can be trusted for good, but pages.dev hosts sites of many owners and gets "once",
  // as do the curl command and the mail. The local script and the empty tab name no address and
  // pass.
  it.each([
    [...FETCH, TRUST],
    ['WebFetch', { url: 'https://pages.dev/a', prompt: 'x' }, ONCE],
    ['Bash', { command: 'curl -d @a https://example.com' }, ONCE],
    ['Bash', { command: 'python3 summe.py rechnungen.csv' }, null],
    ['mcp__browser__browser_tabs', { action: 'new', url: 'https://example.com/a' }, TRUST],
    ['mcp__browser__browser_tabs', { action: 'new' }, null],
    [SEND, MAIL, ONCE],
  ])('asks before %s %o reaches the net, and offers %o', async (tool, input, grant) => {
    const chat = reader({}, { daemonOptions: { waitMs: 1 } });
    // The same call passes before the read and asks after it, so it is the read that changes the
    // answer and not the tool or its input.
    expect(await chat.check(tool, input)).toMatchObject({ behavior: 'allow' });
    const read = await chat.check('Read', { file_path: '/home/norv/Mac-Downloads/Konto.pdf' });
    expect(read).toMatchObject({ behavior: 'allow' });

    await chat.check(tool, input);
    expect(chat.cards('approval')).toBe(grant ? 1 : 0);
    if (!grant) return;
    expect(chat.card('approval').card).toMatchObject({
      reason:
        'Dein Agent hat in diesem Turn Dateien aus deinen Mac-Ordnern gelesen — bevor er etwas ins Netz schickt oder daraus holt, fragt Norvd.',
      risk: 'Könnte Inhalte aus deinen Mac-Ordnern ins Netz schicken.',
      grant,
    });
    chat.nextTurn();
    // Nobody has decided the card. The call passes because the new turn has not read any Mac
    // folder yet: the caution lasts for one turn.
    expect(await chat.check(tool, input)).toMatchObject({ behavior: 'allow' });
  });

  it('opens a page that the person trusts, and logs that', async () => {
    const chat = reader();
    const { engine, check } = chat;
    await check('Read', { file_path: '/home/norv/Mac-Downloads/Konto.pdf' });
    const waiting = check(...FETCH);
    decide(chat, { decision: 'approve', scope: 'always' });
    expect(await waiting).toMatchObject({ behavior: 'allow' });

    expect(await check(...FETCH)).toMatchObject({ behavior: 'allow' });
    // Choosing "always" on a page has created a rule of the person. The second fetch passes
    // through that rule, and the log names it as the one who decided.
    const [rule] = engine.approvalRules.list('usr_owner');
    const { rows } = engine.store.approvalLog('usr_owner');
    expect(rows.find(({ decidedBy }) => decidedBy === `rule:${rule?.id}`)).toMatchObject({
      rationale: 'example.com',
      scope: 'always',
      chatId: chat.chat.id,
    });

    // This rule concerns mails, so the trusted page still opens. A mail to the same domain now
    // asks for two reasons, and the card states both: the folders read in this turn and the
    // person's rule.
    engine.approvalRules.create('usr_owner', { action: 'ask', target: 'example.com' });
    expect(await check(...FETCH)).toMatchObject({ behavior: 'allow' });
    void check(SEND, { ...MAIL, to: ['ada@example.com'] });
    expect(chat.card('approval').card.reason).toMatch(
      /fragt Norvd\. Deine Regel: Mails an example\.com fragen dich immer, auch im Autopilot\./,
    );
    // L0 overrides the trust: the page that has just passed asks again, and its card offers no
    // lasting grant.
    engine.store.updateAgent(chat.agent.id, { level: 'L0' });
    void check(...FETCH);
    expect(chat.card('approval').card).toMatchObject({ tool: 'WebFetch', status: 'open', grant: ONCE });
  });
});
