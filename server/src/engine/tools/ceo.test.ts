/*
 * Tests what the CEO can do from its conversation with the owner: start rounds, delegate tasks,
 * propose agents and use web tools. `withCeo` builds a fresh engine per test, in which running an
 * agent does nothing, the rounds service is replaced by recorders and created tasks are collected.
 * The tests call the engine directly and compare the answer with these records, the stored
 * messages and the emitted events. Refusals are recognised by their German text, so a changed
 * wording there has to be changed here too.
 */
import type { AgentProposal, Level } from '@norv/shared/records/agent';
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { putMessage, testAgent, testRound, testTask } from '#db/store/testing.ts';
import type { CeoRunContext } from '#services/ceo/index.ts';
import type { GroupRun } from '#services/rounds/index.ts';
import { delegationOrigin } from '../chats/delegate.ts';
import { handOff } from '../chats/hand-off.ts';
import type { Engine } from '../index.ts';
import { dismissProposal } from '../reception/agent-proposals.ts';
import { testEngine } from '../testing.ts';
import { chatBuiltin } from '../turn/builtin-tools.ts';
import { storeTasks } from './testing.ts';

/** Creates the CEO's conversation with the owner, and the agents Ada and Ben at `L2` and Cleo at `L3`. */
function withCeo(level: Level = 'L2') {
  // Calls to the rounds service in order: an object for each `create`, a pair of text and agent id
  // for each `kickoff`.
  const rounds: unknown[] = [];
  const test = testEngine({ with: { runAgent: async () => {} } });
  const { engine } = test;
  const { store } = engine;
  // The returned chat comes from `testRound` and ignores the requested title. That is why answers
  // speak of „Runde“ while the record holds „Logo“.
  engine.groups.create = ({ title, memberIds, leadId }, userId, actor) => {
    rounds.push({ title, memberIds, leadId, userId, actor });
    return store.chat(testRound(store, userId))!;
  };
  engine.groups.kickoff = (chat, text, agentId) => {
    rounds.push([text, agentId]);
    return store.addMessage({ chatId: chat.id, author: 'agent', agentId, text });
  };
  // One entry per created task, holding the arguments of the call. Index 1 is the worker's chat id
  // and index 4 the context text.
  const created = storeTasks(engine);
  const [ada, ben, cleo] = (['Ada', 'Ben', 'Cleo'] as const).map((name) =>
    testAgent(store, { name, level: name === 'Cleo' ? 'L3' : 'L2' }),
  );
  // Narrows the types, since destructuring a mapped array may yield undefined.
  if (!ada || !ben || !cleo) throw new Error('unreachable');
  const ceo = testAgent(store, { id: CEO_ID, name: 'Chef', level }).agent;
  const conversation = store.newNorvChat(CEO_ID, OWNER_ID).chat;
  // Defaults to a plain turn in which the person asked directly; each test overrides only what it
  // examines.
  const context = (values: Partial<CeoRunContext> = {}): CeoRunContext => ({
    wake: false,
    external: false,
    fromMessage: null,
    chain: [],
    source: conversation,
    ...values,
  });
  // A message without text is represented by the type of its card, so one list shows the texts and
  // cards of a chat in order.
  const texts = (chatId: string) => store.messages(chatId).map(({ text, card }) => text || card?.type);
  return { ...test, store, ada, ben, cleo, ceo, conversation, context, texts, created, rounds };
}

describe('a round that the CEO starts', () => {
  const WISH = { title: 'Logo', members: [' ada', 'BEN', 'Chef', 'Ada'], lead: 'ben', message: ' Welches? ' };

  it("begins with the CEO's message and belongs to the person of the conversation", () => {
    const { engine, ada, ben, ceo, conversation, context, texts, rounds } = withCeo();
    const { chat, ...answer } = engine.startRound(ceo, WISH, context());
    expect(answer).toEqual({
      ok: true,
      message:
        'Runde „Runde“ gestartet (2 Mitglieder). Der Nutzer findet sie unter „Runden“. Sag ihm in einem Satz, worum es geht.',
    });
    // Four names shrink to two members: case and spaces are ignored, the second Ada is a
    // duplicate, and „Chef“ is the CEO itself. The round belongs to the owner, although the CEO is
    // the actor.
    expect(rounds).toEqual([
      {
        title: 'Logo',
        memberIds: [ada.agent.id, ben.agent.id],
        leadId: ben.agent.id,
        userId: OWNER_ID,
        actor: CEO_ID,
      },
      ['Welches?', CEO_ID],
    ]);
    expect(texts(conversation.id)).toEqual(['Runde „Runde“ gestartet mit Ada, Ben — läuft unter „Runden“.']);
    expect(chat?.type).toBe('group');
    // Cleo exists but is not a member, so the round starts without a lead. Index 2 is the second
    // `create`, after the first round's `create` and `kickoff`.
    engine.startRound(ceo, { ...WISH, lead: 'Cleo' }, context());
    expect(rounds[2]).toMatchObject({ leadId: null });
  });

  // Columns: the CEO's level, changes to the wish, changes to the context, and part of the
  // expected refusal. The ceiling is not just the CEO's level: in a call an L3 CEO is held to L2,
  // and a chain with an id that this setup gives to no agent lowers it to L0. A call counts as a
  // wake-up while `wakeNow` returns true. Members given as a string instead of a list count as
  // none.
  it.each<[Level, object, Partial<CeoRunContext>, string]>([
    ['L0', {}, { wake: true }, 'Als Beobachter (L0) startest du keine Runden selbst'],
    ['L2', {}, { wake: true }, 'Aus einem Weckruf heraus startest du keine Runden'],
    ['L2', {}, { call: true, wakeNow: () => true }, 'Aus einem Weckruf heraus startest du keine Runden'],
    ['L2', { members: ['Ada', 'Eva', 'Max'] }, {}, 'Nicht gefunden: eva, max. Agenten: Ada, Ben, Cleo'],
    ['L2', { members: ['Cleo'] }, {}, 'Cleo (L3) steht höher als du (L2) — solche Runden startet der Nutzer'],
    ['L1', { members: ['Ada', 'Cleo'] }, {}, 'Ada (L2), Cleo (L3) stehen höher als du (L1)'],
    [
      'L3',
      { members: ['Ada', 'Cleo'] },
      { call: true },
      'Cleo (L3) steht über L2 — aus dem Anruf startest du',
    ],
    ['L3', {}, { chain: ['agt_observer'] }, 'stehen über L0 — mit einer weitergereichten Bitte startest du'],
    ['L2', { members: ['Ada', 'Chef'] }, {}, 'Eine Runde braucht mindestens zwei Agenten'],
    ['L2', { members: 'Ada, Ben' }, {}, 'Eine Runde braucht mindestens zwei Agenten'],
    ['L2', { message: ' ' }, {}, 'message fehlt — womit soll die Runde starten?'],
  ])('at %s with %j in %j is refused', (level, args, values, message) => {
    const { engine, store, ceo, context, events, rounds } = withCeo(level);
    // The CEO's current level counts, not the level at the time when the tool was built.
    const before = { ...ceo, level: 'L3' } as const;
    // Makes sure that the stored level differs from the stale `L3` copy in the rows below L3;
    // otherwise they would not show which of the two is used.
    expect(store.agent(CEO_ID)?.level).toBe(level);
    const answer = engine.startRound(before, { ...WISH, ...args }, context(values));
    expect(answer).toEqual({ ok: false, message: expect.stringContaining(message) });
    // `events` collects from the engine's creation on, so this also relies on a setup that emits
    // nothing.
    expect([events, rounds]).toEqual([[], []]);
  });

  // `wake` alone is refused in the table above; `routine` is what makes the difference.
  it("can be started by a person's scheduled routine, and reports a refusal of the rounds service", () => {
    const { engine, ceo, context, texts, conversation } = withCeo();
    expect(engine.startRound(ceo, WISH, context({ wake: true, routine: true })).ok).toBe(true);
    // Replaced only after the successful start, so the second attempt passes the engine's own
    // checks and fails inside the service.
    engine.groups.create = () => {
      throw new HttpError(400, 'Höchstens 8 Agenten pro Runde.');
    };
    expect(engine.startRound(ceo, WISH, context())).toEqual({
      ok: false,
      message: 'Höchstens 8 Agenten pro Runde.',
    });
    // The one message is the note about the first round. The failed attempt leaves none.
    expect(texts(conversation.id)).toHaveLength(1);
  });
});

describe('a task that the CEO delegates', () => {
  const WISH = { agent: 'ada', title: ' Logo ', brief: 'Drei Entwürfe' };

  it("refers to the person's message, and wakes the CEO when it ends", () => {
    const { engine, store, ada, ceo, conversation, context, texts, created } = withCeo();
    const message = putMessage(store, conversation.id, { text: ' Ich brauche ein Logo ', userId: OWNER_ID });
    const run = { commitments: 0 };
    const answer = engine.delegateTask(ceo, conversation, WISH, context({ fromMessage: message, run }));
    const [task] = store.tasksForAgent(ada.agent.id);
    expect(answer.message).toContain(`Auftrag „Logo“ an Ada vergeben (id ${task?.id}).`);
    // Skips the first recorded argument. Title and origin text arrive trimmed, whereas the excerpt
    // in the context may keep the spaces of the message.
    expect(created[0]?.slice(1)).toEqual([
      ada.chat.id,
      { title: 'Logo', description: 'Drei Entwürfe' },
      message,
      expect.stringMatching(
        /^Vom Chef \(CEO\) an dich delegiert\. .+:\n\[.+\] Nutzer: +Ich brauche ein Logo *$/,
      ),
      {
        by: CEO_ID,
        sourceChatId: conversation.id,
        sourceMessage: message,
        origin: { chatId: conversation.id, messageId: message, text: 'Ich brauche ein Logo' },
      },
      { call: false, chain: [] },
    ]);
    // Delegating writes to both chats: the worker's gets a line saying who gave the task, the
    // CEO's gets a task card and a card for the promised summary.
    expect(texts(ada.chat.id)).toEqual(['Von Chef an Ada gegeben: Logo']);
    expect(texts(conversation.id)).toEqual([' Ich brauche ein Logo ', 'task', 'commitment']);
    expect(store.commitments()).toMatchObject([
      { agentId: CEO_ID, text: 'Ich fasse dir das Ergebnis von Ada zu „Logo“ zusammen.' },
    ]);
    // The caller's own `run` object is changed in place, so commitments add up over all tool calls
    // that share it.
    expect(run.commitments).toBe(1);
  });

  it('can go back to the agent that passed the request on, with the whole newest messages', () => {
    const { engine, store, ada, ceo, conversation, context, created } = withCeo();
    // 2,400 characters come before the deadline, so an excerpt that cut off the end of a long
    // message would lose it.
    const request = `${'Zeile '.repeat(400)}Frist: 3. Mai`;
    putMessage(store, conversation.id, { text: request, userId: OWNER_ID });
    // Ada is the last in the chain and may get the task back. With Ben after her in the chain, the
    // same wish is refused in the test of the checks below.
    const wish = context({ chain: [ada.agent.id] });
    expect(engine.delegateTask(ceo, conversation, WISH, wish).ok).toBe(true);
    expect(created[0]?.[4]).toContain('Frist: 3. Mai');
  });

  it('has no origin if anybody else could have written or influenced the request', () => {
    const { engine, store, ada, conversation, context } = withCeo();
    const mia = store.addUser('Mia');
    const own = { text: 'Ich brauche ein Logo', userId: OWNER_ID };
    // The only message that qualifies. The ones after it each break a condition: wrong chat,
    // written by an agent, by another person, blank, or marked as written by the daemon.
    const message = putMessage(store, conversation.id, own);
    const elsewhere = putMessage(store, ada.chat.id, own);
    const byAgent = putMessage(store, conversation.id, { text: 'Logo', author: 'agent' });
    const byMia = putMessage(store, conversation.id, { ...own, userId: mia });
    const empty = putMessage(store, conversation.id, { ...own, text: ' ' });
    const written = putMessage(store, conversation.id, own);
    engine.tasks.markWrittenByNorvd(written);
    // Ada's hand-off puts a message into the CEO's conversation that looks human. Its id is found
    // as the newest one, so nothing may be added before the next line.
    handOff(engine, ada, 'Chef', {}, 'Mach ein Logo', []);
    const copy = store.newestHumanMessage(conversation.id);

    const origin = (values: Partial<CeoRunContext>) =>
      delegationOrigin(engine, conversation, context({ fromMessage: message, ...values }));
    // Control case: without it, a function that returned null for everything would pass the list
    // below.
    expect(origin({})).toMatchObject({ messageId: message });
    // The first four entries keep the valid message and change the circumstances; the other eight
    // change only the message id.
    const none: Partial<CeoRunContext>[] = [
      { chain: [ada.agent.id] },
      { call: true },
      { external: true },
      { wake: true },
      ...[null, 'msg_none', elsewhere, byAgent, byMia, empty, written, copy].map((id) => ({
        fromMessage: id,
      })),
    ];
    expect(none.map(origin)).toEqual(none.map(() => null));
    // Even the message accepted above loses its origin now. This comes last because the earlier
    // expectations need a conversation without this mark.
    engine.noteForeign(conversation.id);
    expect(origin({})).toBeNull();
  });

  it('is refused in a fixed order of checks, and a refusal changes nothing', () => {
    const { engine, store, events, ada, ben, ceo, conversation, context, created } = withCeo('L0');
    // One of these four does not count towards the limit. If all did, three would remain once the
    // first is done, and the row after that would still be refused for too many tasks.
    const given = ['running', 'waiting', 'new', 'paused'].map((status) => {
      const id = testTask(store, ben.agent.id, ben.chat.id, { status });
      // Set directly in the table, because the CEO is at L0 here and `delegateTask` would refuse.
      statement(store.db, 'UPDATE tasks SET delegated_by = ? WHERE id = ?').run(CEO_ID, id);
      return id;
    });
    // Each row holds a preparation, the expected text, changes to the wish and changes to the
    // context. Preparations stay in force for later rows, so the rows cannot be reordered. Where
    // two reasons apply, the text shows which check comes first: the first row is both L0 and a
    // wake-up, and L0 wins.
    const refusals: [() => void, string, object?, Partial<CeoRunContext>?][] = [
      // Each row first removes the previous row's reason for the refusal.
      [() => {}, 'Als Beobachter (L0) vergibst du keine Aufträge selbst', {}, { wake: true }],
      [
        () => store.updateAgent(CEO_ID, { level: 'L2' }),
        'Aus einem Weckruf heraus vergibst du keine Aufträge',
        {},
        { call: true, wakeNow: () => true },
      ],
      [
        () => {
          engine.norvRemaining = () => 0;
        },
        'Sag das dem Nutzer in einem Satz.',
      ],
      [
        () => {
          // Something remaining is enough to reach the next check, which fails because of the
          // tasks stored above.
          engine.norvRemaining = () => 1;
        },
        'Es laufen schon 3 Aufträge, die du vergeben hast',
      ],
      [
        () => store.updateTask(given[0] ?? '', { status: 'done' }),
        'Keinen Agenten „Eva“ gefunden. Agenten: Ada, Ben, Cleo',
        { agent: 'Eva' },
      ],
      [() => {}, 'Das bist du selbst', { agent: 'Chef' }],
      [
        () => store.setAgentIncognito(ben.agent.id, true),
        'Ben ist inkognito und gibt keine Ergebnisse weiter.',
        { agent: 'Ben' },
      ],
      [() => {}, 'Ada hatte die Bitte schon', {}, { chain: [ada.agent.id, ben.agent.id] }],
      [
        () => {
          engine.runObstacle = () => 'Kein Harness.';
        },
        'Ada kann gerade nicht arbeiten: Kein Harness.',
      ],
      [
        () => {
          // With the obstacle gone, the empty brief shows. The last row keeps it empty and also
          // deletes the chat, and the answer names the chat: here that check precedes the one for
          // the texts, unlike in `askColleague`.
          engine.runObstacle = () => null;
        },
        'title und brief fehlen',
        { brief: '' },
      ],
      [() => store.deleteChat(ada.chat.id), 'Ada hat keinen Chat.', { brief: '' }],
    ];
    for (const [arrange, text, args, values] of refusals) {
      arrange();
      const answer = engine.delegateTask(ceo, conversation, { ...WISH, ...args }, context(values));
      expect(answer).toEqual({ ok: false, message: expect.stringContaining(text) });
    }
    // Covers all rows together, so the preparations must not emit events either.
    expect([events, created]).toEqual([[], []]);
  });
});

describe('proposed agents', () => {
  const proposal = (name: string, more: Partial<AgentProposal> = {}): AgentProposal => ({
    name,
    role: 'Zeichnet',
    description: '',
    level: 'L1',
    monthlyBudgetEur: 0,
    firstMessage: '',
    ...more,
  });

  it('are shown on a card until a person decides', () => {
    const { engine, store, conversation, eventsOf } = withCeo();
    // The proposals name no harness; the card takes the first one in this order.
    engine.harnessOrder.first = () => 'codex';
    const propose = (...args: [AgentProposal[], Parameters<Engine['proposeAgentsCard']>[3]?]) =>
      engine.proposeAgentsCard(conversation, CEO_ID, args[0], args[1] ?? []);
    const single = propose([proposal('Eva')]);
    expect(single).toMatchObject({
      author: 'agent',
      agentId: CEO_ID,
      card: { type: 'agent-proposal', proposal: { name: 'Eva', harness: 'codex' }, status: 'open' },
    });
    // The temporary key `design` becomes `new:1` in the department and in the proposal alike, so
    // the two stay linked.
    const department = { key: 'design', name: 'Design', parentId: null };
    expect(propose([proposal('Eva', { department: 'design' })], [department])?.card).toMatchObject({
      type: 'team-proposal',
      proposals: [{ department: 'new:1' }],
      departments: [{ key: 'new:1', name: 'Design' }],
    });
    expect(engine.proposeAgentsCard(conversation, null, [proposal('Max')], [])?.author).toBe('system');
    // An empty list yields no card, hence three messages after four calls.
    expect(propose([])).toBeNull();
    expect(store.messages(conversation.id)).toHaveLength(3);

    const id = single?.id ?? '';
    expect(dismissProposal(engine, id).card).toMatchObject({ status: 'dismissed' });
    expect(eventsOf('message.updated')).toHaveLength(1);
    expect(() => dismissProposal(engine, id)).toThrow(
      new HttpError(409, 'Vorschlag wurde schon entschieden'),
    );
    // An ordinary message and an unknown id get the same 404, whereas a proposal that was already
    // decided gives 409.
    const text = putMessage(store, conversation.id);
    for (const other of [text, 'msg_none']) {
      expect(() => dismissProposal(engine, other)).toThrow(new HttpError(404, 'Kein Vorschlag gefunden'));
    }
  });
});

it('without file and shell tools, only the CEO gets web tools, and only on Claude', () => {
  const { engine, store, ada, ceo, conversation } = withCeo();
  const group = { agentId: CEO_ID } as GroupRun;
  const builtin = chatBuiltin.bind(null, engine);
  const web = ['WebSearch', 'WebFetch'];
  expect(builtin(ceo, conversation, null, null)).toEqual({ builtin: web, builtinAllowed: web });
  // Each call differs from the successful one above: another harness, a round, a chat that is not
  // the CEO's, and another agent in its own chat.
  const none = [
    builtin({ ...ceo, harness: 'codex' }, conversation, null, null),
    builtin(ceo, conversation, group, null),
    builtin(ceo, store.chat(ada.chat.id)!, null, null),
    builtin(ada.agent, ada.chat, null, null),
  ];
  expect(none).toEqual(none.map(() => ({ builtin: [] })));
  // With a gate, Ada gets file and web tools too. The 60,000 ms equal `waitMs` in `testEngine`;
  // the extra 120,000 keep the tool from timing out before the wait for an approval ends.
  const gate = engine.chatRun.gate(ada.agent, ada.chat, () => null);
  expect(builtin(ada.agent, ada.chat, null, gate)).toMatchObject({
    builtin: expect.arrayContaining(['Read', 'WebFetch']),
    approvalTool: expect.stringContaining('request_approval'),
    toolTimeoutMs: 60_000 + 120_000,
  });
});
