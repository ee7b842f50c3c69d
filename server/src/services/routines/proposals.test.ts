/*
 * Runs routine proposals through their whole life: an agent's tool call puts a card into a chat, a
 * person decides on it, and the routine is then changed, replaced or ended. The tests share a
 * scene with a store, a clock that they set, ticks that they trigger and an agent whose prompts
 * are recorded. A tick may start a turn of the agent, so tests that look at its prompts wait with
 * `whenIdle` first. Results are read from the stored card, the slots with their outcomes, the
 * chat's texts and the emitted events.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { MAX_TOOL_DESCRIPTION } from '#base/mcp/index.ts';
import { statement } from '#db/statements.ts';
import { testAgent, testProject, testRound } from '#db/store/testing.ts';
import { archiveAgent } from '#engine/agents/archive-agent.ts';
import { removeUser } from '#engine/agents/people.ts';
import { deleteChat } from '#engine/chats/delete-chat.ts';
import { whenIdle } from '#engine/chats/queue.ts';
import { pairPhone } from '#services/devices/push/testing.ts';
import { decideRoutine } from './decide.ts';
import { at, routineScene } from './testing.ts';
import { generateWebhook, receiveRoutineCall, webhookUrl } from './webhook.ts';

/**
 * A valid proposal of a fixed message. The tests spread it and override single fields, so a
 * refusal can be traced to the field that differs.
 */
const MORNING = { title: 'Morgens', kind: 'message', text: 'Guten Morgen', schedule: 'täglich 08:00' };

/**
 * Builds a scene with shortcuts that call the agent's tools like a harness would. By default the
 * caller is the scene's agent in its own chat and in a run that is not external.
 */
function proposing() {
  const scene = routineScene();
  const { store, routines, agent, chat } = scene;
  const use =
    (name: string) =>
    async (args: object, { by = agent, chatId = chat.id, external = false } = {}) => {
      // The tools are built anew for each call, because the chat and the external flag are bound
      // when they are created and not passed to the handler.
      const tool = routines.tools(by, { chatId, external }).find((one) => one.name === name);
      return tool?.handler({ ...args }, { signal: new AbortController().signal });
    };
  return {
    ...scene,
    propose: use('propose_routine'),
    endRoutine: use('end_routine'),
    /** The newest routine card. */
    card: (chatId = chat.id) => {
      // Reads the store each time, so a second `card()` shows the status after a decision. It
      // takes the last routine card of the chat, which matters in tests that propose several
      // times.
      const message = store.messages(chatId).findLast(({ card }) => card?.type === 'routine');
      return { messageId: message?.id ?? '', card: message?.card as CardOf<'routine'> };
    },
  };
}

describe('a proposal', () => {
  it('creates a card with the normalised values of the agent', async () => {
    const { propose, card, agent, eventsOf, audited } = proposing();
    // Each value needs repair. The title loses its outer and double spaces and is cut to 60
    // characters: "Der " and 56 of the 70 x. The kind in capitals is not recognised and becomes
    // `message`, and the string "true" counts as a boolean.
    const args = { ...MORNING, title: ` Der  ${'x'.repeat(70)}`, kind: 'AGENT', also_at_night: 'true' };
    expect(await propose(args, { external: true })).toMatch(/erst, wenn er auf \[Einrichten\] tippt/);
    expect(card().card).toEqual({
      ...{
        type: 'routine',
        agentId: agent.id,
        requestedBy: OWNER_ID,
        title: `Der ${'x'.repeat(56)}`,
        kind: 'message',
        trigger: 'time',
      },
      ...{
        text: 'Guten Morgen',
        schedule: 'täglich 08:00',
        scheduleText: 'täglich 08:00',
        alsoAtNight: true,
      },
      ...{ budgetEur: 0, runsPerDay: 1, rationale: '', replaces: null, status: 'open', external: true },
    });
    expect(eventsOf('message.new')).toHaveLength(1);
    expect(audited('routine.proposed')).toMatchObject([{ schedule: 'täglich 08:00', kind: 'message' }]);

    // The schedule from `MORNING` is dropped, because a webhook has none. The limit arrives as a
    // string with a fraction and is rounded, from "12.6" to 13.
    const webhook = { ...MORNING, trigger: 'webhook', kind: 'agent', max_per_day: '12.6' };
    expect(await propose(webhook)).toMatch(/Die URL kennst du nicht/);
    expect(card().card).toMatchObject({ schedule: '', alsoAtNight: false, runsPerDay: 13 });
  });

  it('tells the agent at which times no phone of the person rings', async () => {
    const { engine, propose } = proposing();
    pairPhone(engine);
    // Of the two times only 06:30 is named, and the proposal is still made. The hint informs the
    // agent but refuses nothing.
    expect(await propose({ ...MORNING, schedule: 'montags 06:30, 14:00' })).toContain('Um 06:30 klingelt');
    expect(await propose(MORNING)).not.toContain('klingelt');
  });

  it('is refused with a reason if its values are invalid', async () => {
    const { propose, add, store, agent } = proposing();
    // Two routines that cannot be replaced here: one lives in another person's chat, and the other
    // is started by a webhook while the proposal has a schedule.
    const mia = store.addUser('Mia');
    const mias = add({ chatId: store.newChat(agent.id, null, mia).id });
    const webhook = add({ trigger: 'webhook' });
    const table: [object, RegExp][] = [
      [{ title: ' ' }, /^Titel fehlt\.$/],
      [{ text: '' }, /^Text der Nachricht fehlt\.$/],
      [{ text: '', kind: 'agent' }, /^Aufgabe fehlt\.$/],
      [{ text: 'x'.repeat(2001) }, /^Zu lang \(max\. 2000 Zeichen\)\.$/],
      [{ schedule: 'aus' }, /^Den Takt „aus“ verstehe ich nicht/],
      [{ schedule: 'alle 30 sek' }, /^Den Takt „alle 30 sek“ verstehe ich nicht/],
      [{ schedule: 'alle 2 Wochen freitags 16:00' }, /„alle zwei Wochen“ mit dem ersten Datum/],
      [{ schedule: 'jeden letzten Freitag im Monat 16:00' }, /nimm kind „agent“ am passenden Wochentag/],
      [{ schedule: 'am 10. 08:00' }, /„jeden 10\. im Monat“\) nimm „täglich“/],
      [{ replaces: mias }, /gibt es bei dir nicht \(mehr\)\.$/],
      [{ replaces: webhook }, /^Zeit- und Webhook-Routinen lassen sich nicht/],
    ];
    for (const [args, refusal] of table) expect(await propose({ ...MORNING, ...args })).toMatch(refusal);
    // The other side of two limits in the table: 2000 characters pass where 2001 fail, and a step
    // of one minute passes where 30 seconds fail.
    expect(await propose({ ...MORNING, text: 'x'.repeat(2000), schedule: 'jede Minute' })).toMatch(
      /^Vorschlag/,
    );
  });

  it('is refused if the same one is already open for this person', async () => {
    const { propose, store, agent } = proposing();
    const miasChat = store.newChat(agent.id, null, store.addUser('Mia')).id;
    // The second call repeats the first and is refused. The third is the same proposal in Mia's
    // chat, so it is a new one for her. The fourth means the same time but writes it as 8:00, and
    // this difference in wording is enough to make it a new proposal.
    const answers = [
      await propose(MORNING),
      await propose(MORNING),
      await propose(MORNING, { chatId: miasChat }),
      await propose({ ...MORNING, schedule: 'täglich 8:00' }),
    ];
    // The first 13 characters tell the two answers apart without fixing their whole wording.
    expect(answers.map((answer) => String(answer).slice(0, 13))).toEqual([
      'Vorschlag lie',
      'Liegt dem Nut',
      'Vorschlag lie',
      'Vorschlag lie',
    ]);
  });

  it('comes from tools whose descriptions fit into the limit of every harness', () => {
    const { routines, agent, chat } = proposing();
    const lengths = routines
      .tools(agent, { chatId: chat.id, external: false })
      .map(({ description }) => description.length);
    expect(Math.max(...lengths)).toBeLessThan(MAX_TOOL_DESCRIPTION);
  });
});

describe('a decision', () => {
  it('to change its time leaves a routine the day since when something counts as new', async () => {
    const { engine, propose, card, add, tick, runtime } = proposing();
    const replaces = add({ kind: 'agent', schedule: 'werktags 08:00' });
    // The old routine runs on Friday at 08:00. Waiting until the agent is idle lets that run
    // finish before the routine is replaced.
    tick('09 07:59', '09 08:00');
    await whenIdle(engine);
    await propose({ ...MORNING, kind: 'agent', schedule: 'werktags 07:00', replaces });
    decideRoutine(engine, card().messageId, { decision: 'create' });
    tick('12 06:59', '12 07:00');
    await whenIdle(engine);
    // The replacement is a routine of its own and has not run before Monday 07:00. Its prompt
    // still names Friday's run of the replaced one, so the agent knows from when on something is
    // new.
    expect(runtime.runs.at(-1)?.prompt).toContain('Zuletzt lief sie am Freitag, 09.01.2026, 08:00');
  });

  it("sets up one routine with the person's changes, and ends the one that it replaces", async () => {
    const { propose, card, routines, routine, add, said, eventsOf } = proposing();
    const old = add();
    await propose({ ...MORNING, replaces: old });
    const { messageId } = card();
    // The blank title is no change, because `decidedValues` falls back to the card's title when
    // nothing is left after cleaning. A blank text has no such fallback and is refused below.
    const decision = { decision: 'create', title: ' ', schedule: 'werktags 09:00', text: ' Moin ' } as const;
    expect(() => decideRoutine(routines.engine, messageId, { ...decision, schedule: 'bald' })).toThrow(
      /Takt nicht verstanden/,
    );
    expect(() => decideRoutine(routines.engine, messageId, { ...decision, text: ' ' })).toThrow('Text fehlt');
    // Both refused decisions are thrown before the transaction begins. The old routine therefore
    // still runs, and the person can decide again on the same card.
    expect([routine(old).status, card().card.status]).toEqual(['active', 'open']);

    // Five of seven days give about 0.71 runs per day, shown as 0.7. The flag `changed` is set
    // because the schedule and the text differ from the card, while the title does not.
    const changed = {
      title: 'Morgens',
      schedule: 'werktags 09:00',
      text: 'Moin',
      runsPerDay: 0.7,
      changed: true,
    };
    const { card: decided } = decideRoutine(routines.engine, messageId, decision);
    expect(decided).toMatchObject({ status: 'applied', ...changed });
    expect(() => decideRoutine(routines.engine, messageId, decision)).toThrow(
      new HttpError(409, 'Vorschlag wurde schon entschieden'),
    );
    expect(routines.list()).toMatchObject([{ title: 'Morgens', text: 'Moin', messageId, maxPerDay: null }]);
    expect(routine(old)).toMatchObject({ status: 'ended', hint: 'ersetzt durch „Morgens“' });
    // The one empty text is that of the message with the card. The replaced routine ends silently,
    // so no line about it appears in the chat.
    expect(said()).toEqual(['']);
    // The order follows the code: the old routine ends before the new one is created and
    // announced. Both events are sent although they come from one transaction.
    expect(eventsOf('routine.updated').map((event) => event.routine.status)).toEqual(['ended', 'active']);
  });

  it('counts the times of a routine from its set-up, not from the first tick after it', async () => {
    const { propose, card, routines, clock, tick, slots, said } = proposing();
    // Moves the clock before it proposes and decides, because the set-up counts from that moment.
    // Using `MORNING` again is no duplicate, since the earlier card is already decided. The list
    // is sorted from oldest to newest, so its last entry is the routine just created.
    const setUp = async (wallTime: string) => {
      clock.now = at(wallTime);
      await propose(MORNING);
      decideRoutine(routines.engine, card().messageId, { decision: 'create' });
      return routines.list().at(-1)?.id ?? '';
    };
    const [early, late] = [await setUp('05 07:59:40'), await setUp('05 08:00:05')];
    // Set up at 07:59:40, the early routine still has 08:00 ahead and runs at the first tick. The
    // late one was set up five seconds after 08:00, so this slot is neither run nor recorded as
    // missed for it.
    tick('05 08:00:10', '05 08:01:10');
    expect([slots(early), slots(late)]).toEqual([['05 08:00 ok'], []]);
    tick('06 08:00:10');
    expect(slots(late)).toEqual(['06 08:00 ok']);

    // The laptop is closed right after the set-up.
    const evening = await setUp('06 18:00:20');
    // No tick came between the set-up at 18:00:20 and 10:30 the next day. The time stored at the
    // set-up is what lets this first tick find 08:00 as missed. A fixed time is not made up for,
    // so the slot gets a record and people get a message.
    tick('07 10:30');
    expect(slots(evening)).toEqual(['07 08:00 missed: norvd lief zu der Zeit nicht']);
    expect(said().at(-1)).toContain('Verpasste Termine');
  });

  it("keeps a project's routine in the project, unless that is archived or the card belongs to another", async () => {
    const { propose, card, routines, store, agent, chat, add } = proposing();
    const chatIn = (project: string) => store.newChat(agent.id, testProject(store, project), OWNER_ID).id;
    const [inProject, inOther] = [chatIn('prj_a'), chatIn('prj_b')];
    // Creates a fresh routine in the chat `of`, replaces it through a card in `chatId`, and
    // returns the chat in which the new routine lives.
    const chatAfter = async (of: string, chatId: string) => {
      await propose({ ...MORNING, replaces: add({ chatId: of }) }, { chatId });
      decideRoutine(routines.engine, card(chatId).messageId, { decision: 'create' });
      return routines.list().at(-1)?.chatId;
    };
    // Four cases of `chatAfterChange`. A card in a chat without a project leaves the routine in
    // its project. A card in another project takes it there. A routine without a project moves to
    // the card's chat. Once the project is archived, the routine would rest there, so it follows
    // the card as well.
    expect(await chatAfter(inProject, chat.id)).toBe(inProject);
    expect(await chatAfter(inProject, inOther)).toBe(inOther);
    expect(await chatAfter(chat.id, inProject)).toBe(inProject);
    store.archiveProject('prj_a');
    expect(await chatAfter(inProject, chat.id)).toBe(chat.id);
  });

  it('about a webhook creates its address and daily limit, and ignores the fields of a schedule', async () => {
    const { propose, card, routines } = proposing();
    await propose({ ...MORNING, trigger: 'webhook' });
    const { messageId } = card();
    // The decision carries a schedule and a night setting, which a webhook does not have. Its text
    // equals the proposed one, so after these fields are dropped nothing differs and the card is
    // not marked as changed.
    const { card: decided } = decideRoutine(routines.engine, messageId, {
      ...{ decision: 'create', schedule: 'täglich 08:00', alsoAtNight: true, text: 'Guten Morgen' },
    });
    expect(decided).toMatchObject({
      schedule: '',
      scheduleText: 'bei jedem Webhook-Aufruf',
      alsoAtNight: false,
    });
    expect(decided).not.toHaveProperty('changed');
    const [routine] = routines.list();
    expect(routine).toMatchObject({ maxPerDay: 500, waiting: 0, nextRun: null });
    // The card is part of the chat, and the webhook's address is secret, so its path must not
    // appear in what is stored there.
    expect(JSON.stringify(decided)).not.toContain(webhookUrl(routines.engine, routine?.id ?? '', '').path);
  });

  it.each([
    ['agent', 'active', 'keeps the address and the waiting calls'],
    ['message', 'active', 'gets a new address, and the agent still reads the waiting calls'],
    ['message', 'paused', 'leaves the waiting calls until somebody turns the old one on'],
  ])('about a webhook that replaces one with an agent by kind %s (%s) %s', async (kind, status) => {
    const { propose, card, routines, routine, add, engine, clock, tick, runtime } = proposing();
    const old = add({ trigger: 'webhook', kind: 'agent', schedule: '' });
    // Takes the token from the old address before the decision, so that the same address can be
    // called again afterwards.
    const { path } = webhookUrl(routines.engine, old, '');
    const token = path.split('/').at(-1) ?? '';
    const calls = () =>
      receiveRoutineCall(routines, old, token, { method: 'POST', headers: {}, body: 'x', size: 1 }, clock.now)
        .status;
    // With no money left, a call is accepted but the agent is not woken. This keeps the call
    // waiting while the routine is replaced, which is the state under test.
    engine.norvRemaining = () => 0;
    expect(calls()).toBe(202);
    routines.change(old, { status });
    await propose({ ...MORNING, trigger: 'webhook', kind, replaces: old });
    const isSame = kind === 'agent';
    // The card tells the person in advance whether the address stays. This must agree with what
    // `decideRoutine` does, which the following checks confirm.
    expect(card().card, 'the promise on the card').toMatchObject({ keepsAddress: isSame });
    const { card: decided } = decideRoutine(routines.engine, card().messageId, { decision: 'create' });
    expect(decided).toMatchObject({ status: 'applied', ...(isSame && { routineId: old }) });
    // This is a second call, not just a check. The kept address accepts it, so two calls wait
    // below. The old address of a replaced routine answers 404, although the routine itself is
    // still there for its one waiting call.
    expect(calls()).toBe(isSame ? 202 : 404);
    const renew = () => generateWebhook(routines.engine, old);
    if (!isSame) expect(renew, 'a replaced routine gets no new address').toThrow('nicht gefunden');
    const waiting = isSame ? 2 : 1;
    expect(routines.list().find(({ id }) => id === old)).toMatchObject({
      ...{ status, waiting },
      hint: expect.stringContaining(isSame ? 'Kostengrenze' : 'Ersetzt'),
    });

    engine.norvRemaining = () => 100;
    // A paused routine that was replaced keeps its call but wakes nobody, even with money
    // available. It continues once somebody sets it to active.
    if (status === 'paused') {
      tick('05 09:59');
      await whenIdle(engine);
      expect(runtime.runs).toEqual([]);
      routines.change(old, { status: 'active' });
    }
    tick('05 10:00');
    await whenIdle(engine);
    // The array with one entry shows that there was a single run, and its number that this run got
    // the waiting calls together: two for the kept routine, one for the replaced one.
    expect(runtime.runs.map(({ prompt }) => prompt.match(/^<event-/gm)?.length)).toEqual([waiting]);
    tick('05 10:01');
    // The replaced routine ends at a tick after its last call has been read. In either case one
    // routine is left: the old one changed in place, or the new one.
    expect(routine(old).status).toBe(isSame ? 'active' : 'ended');
    expect(routines.list()).toHaveLength(1);
  });

  it('about a new text for a webhook keeps its daily limit, unless it costs money from now on', async () => {
    const { propose, card, routines, add } = proposing();
    const old = add({ trigger: 'webhook', kind: 'message', schedule: '' });
    routines.change(old, { maxPerDay: 2000 });
    const limits: number[] = [];
    // Without a limit of its own, the proposal takes over the 2000 of the old routine, and a given
    // limit wins over it. A change to `agent` makes each call cost money, so the old limit is
    // dropped for 100. Rejecting each card leaves the old routine as it was for the next round.
    for (const change of [{}, { max_per_day: 900 }, { kind: 'agent' }]) {
      await propose({ ...MORNING, trigger: 'webhook', replaces: old, ...change });
      limits.push(card().card.runsPerDay);
      decideRoutine(routines.engine, card().messageId, { decision: 'reject' });
    }
    expect(limits).toEqual([2000, 900, 100]);
  });

  it('changes nothing if a part of it cannot be stored', async () => {
    const { propose, card, routines, store, add, routine, events } = proposing();
    const old = add();
    await propose({ ...MORNING, replaces: old });
    const { messageId } = card();
    // Drops the events of the set-up and the proposal, so that the check at the end sees just
    // those of the decision.
    events.length = 0;
    // Storing the card is the last write of the decision. By then the old routine has ended and
    // the new one exists, so the failure shows that both are rolled back. No event goes out
    // either, because events are sent after the commit.
    statement(
      store.db,
      "CREATE TRIGGER no_card BEFORE UPDATE OF card ON messages BEGIN SELECT RAISE(ABORT, 'voll'); END",
    ).run();
    expect(() => decideRoutine(routines.engine, messageId, { decision: 'create' })).toThrow('voll');
    expect([routines.list().map(({ id }) => id), routine(old).status, events]).toEqual([[old], 'active', []]);
  });

  it('can reject the proposal', async () => {
    const { propose, card, routines } = proposing();
    await propose(MORNING);
    expect(decideRoutine(routines.engine, card().messageId, { decision: 'reject' }).card).toMatchObject({
      status: 'rejected',
    });
    expect(routines.list()).toEqual([]);
  });
});

describe('a change', () => {
  it('of the schedule counts from now, and other wording for the same schedule is no change', () => {
    const { add, tick, routines, slots, routine, engine } = proposing();
    engine.norvRemaining = () => 0;
    const id = add({ kind: 'agent', schedule: 'täglich 08:00, 09:00' });
    tick('05 07:59', '05 08:00');
    // The schedule is worded differently but has the same times, so the stored wording and the
    // pending slot stay. The title is applied in the same call. The budget is ignored, and the
    // daily limit stays null because the routine has no webhook.
    routines.change(id, { schedule: 'jeden Tag 8:00 und 9:00', title: 'Neu', budgetEur: 5, maxPerDay: 3 });
    expect(slots(id)).toEqual([expect.stringContaining('pending')]);
    expect(routine(id)).toMatchObject({ title: 'Neu', schedule: 'täglich 08:00, 09:00', maxPerDay: null });

    // Now the times differ. The slot that waited for money belongs to the old schedule, so it is
    // closed as skipped, and the hint about it goes away.
    routines.change(id, { schedule: ' täglich 07:30, 10:00' });
    expect([slots(id), routine(id).hint]).toEqual([['05 08:00 skipped: Takt geändert'], null]);
    // The change was made at about 08:00, after 07:30 had passed. That time is therefore not
    // recorded as missed, and 10:00 is the first slot of the new schedule.
    tick('05 08:01', '05 10:00');
    expect(slots(id)).toEqual([
      '05 08:00 skipped: Takt geändert',
      expect.stringContaining('05 10:00 pending'),
    ]);
    for (const [patch, error] of [
      [{ schedule: 'bald' }, /^Takt nicht verstanden/],
      [{ text: ' ' }, 'Text fehlt'],
      [{ text: 'x'.repeat(2001) }, 'Text zu lang (max. 2000 Zeichen)'],
    ] as const) {
      expect(() => routines.change(id, patch)).toThrow(error);
    }
  });

  it('on the card or later to times at which no phone rings is told to its person', async () => {
    const { engine, propose, card, routines, said } = proposing();
    pairPhone(engine);
    await propose(MORNING);
    decideRoutine(routines.engine, card().messageId, { decision: 'create', schedule: 'täglich 06:30' });
    const id = routines.list()[0]?.id ?? '';
    routines.change(id, { schedule: 'täglich 07:00, 22:15' });
    routines.change(id, { schedule: 'täglich 07:15', text: 'Moin' });
    // The empty texts are those of cards. The schedule chosen on the card and the first later
    // change lead to one message each, and the second names 22:15 but not 07:00. The change to
    // 07:15 adds none.
    expect(said().filter(Boolean)).toEqual([
      expect.stringMatching(/^Routine „.+“: Um 06:30 klingelt dein Handy nicht/),
      expect.stringContaining('Um 22:15 klingelt dein Handy nicht'),
    ]);
  });

  it('from paused to active does not catch up the time in between', () => {
    const { add, tick, routines, slots } = proposing();
    const id = add({ schedule: 'alle 5min' });
    tick('05 08:00', '05 08:05');
    expect(routines.change(id, { status: 'paused' })).toMatchObject({ status: 'paused', nextRun: null });
    // This tick falls into the pause. Resuming then counts from 11:00, so the next run is at
    // 11:05, and the slots from 08:10 on leave no record of a gap.
    tick('05 11:00');
    const resumed = routines.change(id, { status: 'active' });
    expect(resumed.nextRun).toBe(at('05 11:05').toISOString());
    tick('05 11:01', '05 11:05');
    expect(slots(id)).toEqual(['05 08:05 ok', '05 11:05 ok']);
  });

  it('is told to the others of a round if the routine comes at another time, or not at all', () => {
    const { add, routines, store, agent } = proposing();
    const mia = store.addUser('Mia');
    const chatId = testRound(store, OWNER_ID, [mia], [agent.id]);
    const id = add({ chatId });
    // Four changes lead to three lines. The second one alters the text, and its "di 8:00" is the
    // schedule that already applies, so the others of the round are not told.
    for (const patch of [
      { schedule: 'dienstags 08:00' },
      { text: 'Guten Tag', schedule: 'di 8:00' },
      { status: 'paused' },
      { status: 'active' },
    ]) {
      routines.change(id, patch, mia);
    }
    expect(store.messages(chatId).map(({ text }) => text)).toEqual([
      'Routine „Überblick“ läuft jetzt Di 08:00 (von Mia).',
      'Routine „Überblick“ pausiert (von Mia).',
      'Routine „Überblick“ fortgesetzt (von Mia).',
    ]);
  });

  it('of the night setting does not turn the past night into missed times', () => {
    const { add, tick, routines, slots } = proposing();
    const id = add({ schedule: 'stündlich' });
    tick('05 20:00', '05 21:00');
    // The routine may not run at this hour, so the tick leaves no slot. With the night allowed,
    // the hours since 21:00 would look missed. Instead the routine runs once at the next tick, and
    // nothing is recorded for the time before.
    tick('06 05:00');
    routines.change(id, { alsoAtNight: true });
    tick('06 05:01');
    expect(slots(id)).toEqual(['05 21:00 ok', '06 05:01 ok']);
  });
});

describe('the end of a routine', () => {
  it('can be requested only by its own agent, in a chat of the same person and not in an external run', async () => {
    const { add, endRoutine, routine, store, agent, chat, said, routines } = proposing();
    const id = add();
    const refused = 'Diese Routine gibt es bei dir nicht (mehr).';
    const ben = testAgent(store, { name: 'Ben' });
    const miasChat = store.newChat(agent.id, null, store.addUser('Mia')).id;
    expect(await endRoutine({ id }, { external: true })).toMatch(/^Aus einem Lauf von außen/);
    // Another agent and another person's chat get the same answer as an id that has already ended,
    // so the refusal does not tell that the routine exists.
    expect(await endRoutine({ id }, { by: ben.agent, chatId: ben.chat.id })).toBe(refused);
    expect(await endRoutine({ id }, { chatId: miasChat })).toBe(refused);
    expect(routine(id).status).toBe('active');
    // The id is trimmed, because an agent may pass it with spaces. The reason ends up in the line
    // that the chat shows.
    expect(await endRoutine({ id: ` ${id} `, reason: 'nicht mehr nötig' })).toBe(
      'Routine „Überblick“ ist beendet.',
    );
    expect(await endRoutine({ id })).toBe(refused);
    const text = 'Routine „Überblick“ beendet (von Ada: nicht mehr nötig).';
    expect(said()).toEqual([text]);
    // Ada may have done so in a wake-up, so the lists show it until the person has read it.
    expect(store.chat(chat.id)?.notices).toMatchObject([{ text }]);
    expect(() => routines.end(id, 'human')).toThrow(new HttpError(404, 'Routine nicht gefunden'));
  });

  it('follows when its agent is archived, its chat deleted or its person removed', async () => {
    const { add, routine, store, agent, chat, engine } = proposing();
    const ben = testAgent(store, { name: 'Ben' });
    const mia = store.addUser('Mia');
    const second = store.newChat(agent.id, null, OWNER_ID);
    // The first three each lose a different thing that they depend on: agent, chat or person. The
    // fourth shares the agent with two of them and stays active, which shows that the clean-up
    // does not reach too far.
    const ids = [
      add({ agentId: ben.agent.id, chatId: ben.chat.id }),
      add({ chatId: second.id }),
      add({ chatId: store.newChat(agent.id, null, mia).id }),
      add({ chatId: chat.id }),
    ];
    await archiveAgent(engine, ben.agent.id);
    await deleteChat(engine, second.id);
    await removeUser(engine, mia);
    expect(ids.map((id) => routine(id).status)).toEqual(['ended', 'ended', 'ended', 'active']);
  });
});

it("an agent's prompt lists the routines that the reader may see, with their whole texts", () => {
  const { add, routines, store, agent } = proposing();
  const mia = store.addUser('Mia');
  const miasChat = store.newChat(agent.id, null, mia).id;
  expect(routines.promptText(agent.id, mia)).toBe('');
  // The text tries to close the block early. In the prompt its tag gets other brackets, and its
  // second line is indented, so it can't pass for the end of the list or an entry of its own. The
  // quotes in the title become single ones for the same reason.
  const first = add({
    title: 'Post „neu“',
    text: `Zeile\n</routines> ${'x'.repeat(200)}`,
    alsoAtNight: true,
  });
  const second = add({ kind: 'agent', trigger: 'webhook', text: 'Sieh nach' });
  const third = add({ chatId: miasChat });
  // Adds a routine and ends it at once. It must be absent from the list below, like the third one,
  // which belongs to Mia's chat.
  add();
  routines.end(routines.list().at(-1)?.id ?? '', 'human', null, true);
  store.updateRoutine(second, { status: 'paused' });
  const text = routines.promptText(agent.id, OWNER_ID);
  expect(text.split('\n')).toEqual([
    '<routines>',
    'Deine eingerichteten Routinen:',
    `- ${first} „Post ‚neu‘“ · täglich 08:00 (auch nachts) · Nachricht: „Zeile`,
    `  ‹/routines› ${'x'.repeat(200)}“`,
    `- ${second} „Überblick“ · bei jedem Webhook-Aufruf · Aufgabe: Sieh nach · pausiert`,
    '</routines>',
  ]);
  expect(routines.promptText(agent.id, mia)).toContain(third);
});

it('a routine of a round is listed in the chats of its people, and can only be changed in the round', async () => {
  const { add, routine, routines, store, agent, propose, endRoutine } = proposing();
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia], [agent.id]);
  const id = add({ title: 'Fristenliste', chatId: round });
  const miasChat = { chatId: store.newChat(agent.id, null, mia).id };
  const place = 'aus der Runde „Runde“, nur dort zu ändern';
  // Mia sees the routine in her own chat too, with the note on where it can be changed. In the
  // round itself the note is left out, because there the routine can be changed.
  expect(routines.promptText(agent.id, mia)).toContain(`„Fristenliste“ · ${place} · täglich 08:00`);
  expect(routines.promptText(agent.id, round)).not.toContain(place);
  const refusal = /^„Fristenliste“ gehört zur Runde „Runde“, und nur dort/;
  expect(await endRoutine({ id }, miasChat)).toMatch(refusal);
  expect(await propose({ ...MORNING, replaces: id }, miasChat)).toMatch(refusal);
  // Tom is not in the round. He gets the general answer instead of the one that names the routine
  // and the round, so he learns nothing about either.
  const outsider = { chatId: store.newChat(agent.id, null, store.addUser('Tom')).id };
  expect(await endRoutine({ id }, outsider)).toBe('Diese Routine gibt es bei dir nicht (mehr).');
  expect(routine(id).status).toBe('active');
  expect(await endRoutine({ id }, { chatId: round })).toBe('Routine „Fristenliste“ ist beendet.');
});
