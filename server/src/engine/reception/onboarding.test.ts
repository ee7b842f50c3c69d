/*
 * Checks how proposed agents and teams become real ones: the first agent from a sentence, the
 * acceptance of a card with the person's edits, and its dismissal. Most tests post a card in the
 * main chat, accept or dismiss it, and then compare the store, the departments and the card's new
 * state. Replies are produced in the background, so tests that look at them wait for `whenIdle`
 * first. The last group throws in the middle of an acceptance, or stores what one would leave
 * behind, and checks that a second click completes the work or cleans it up without doing anything
 * twice.
 */
import type { AgentProposal } from '@norv/shared/records/agent';
import type { Card, CardOf } from '@norv/shared/records/cards';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it, vi } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { statement } from '#db/statements.ts';
import { testTask } from '#db/store/testing.ts';
import { hardRule } from '#services/approval/ceo/index.ts';
import { updateAgent } from '../agents/agents.ts';
import { archiveAgent } from '../agents/archive-agent.ts';
import { whenIdle } from '../chats/queue.ts';
import { testEngine } from '../testing.ts';
import { dismissProposal } from './agent-proposals.ts';
import { acceptProposal, acceptTeam, fallbackProposal, onboarding, onboardingError } from './onboarding.ts';

/** Creates these departments, and helpers that post cards with proposals in the main chat. */
function proposing(...names: string[]) {
  const test = testEngine();
  for (const name of names) test.engine.departments.create({ name });
  const { store } = test.engine;
  const main = store.norvChat(null, OWNER_ID)!;
  // Reads the card from the store at each call, so a test sees the state that an acceptance or
  // dismissal has written.
  const card = (messageId: string) => store.message(messageId)?.card;
  const post = (values: Card) => store.addMessage({ chatId: main.id, author: 'system', card: values }).id;
  return {
    ...test,
    store,
    main,
    card,
    one: (values: Partial<AgentProposal> = {}) =>
      post({ type: 'agent-proposal', proposal: proposal('Mia', values), status: 'open' }),
    // The keys count from 1 in the order of the names, so `department: 'new:2'` in a proposal
    // means the second name. `existing` is left out, because only an acceptance notes it.
    team: (proposals: AgentProposal[], added: string[] = []) =>
      post({
        type: 'team-proposal',
        proposals,
        departments: added.map((name, index) => ({ key: `new:${index + 1}`, name, parentId: null })),
        status: 'open',
      }),
  };
}

/**
 * Has no `id`, as on a card that nobody has accepted yet. A dismissal skips such proposals, so
 * tests on interrupted acceptances pass an id themselves.
 */
const proposal = (name: string, values: Partial<AgentProposal> = {}): AgentProposal => ({
  name,
  role: 'Rechnet',
  description: 'Prüft Rechnungen.',
  level: 'L1',
  monthlyBudgetEur: 0,
  firstMessage: '',
  ...values,
});

describe('the first agent', () => {
  it('is created from one sentence, is announced in its chat and answers', async () => {
    const { engine, store, main } = proposing();
    const { agent, chat } = await onboarding(engine, '  Kümmere dich um Rechnungen ');
    await whenIdle(engine);
    expect(store.messages(chat.id)).toMatchObject([
      {
        author: 'system',
        text: `${agent.name} ist da. Stufe L1.`,
        card: { type: 'agent-created', agentId: agent.id },
      },
      { author: 'human', text: 'Kümmere dich um Rechnungen' },
      { author: 'agent', agentId: agent.id, status: 'done', text: expect.stringContaining('Rechnungen') },
    ]);
    // The main chat keeps the sentence too, followed by a card that is already accepted, so the
    // person has nothing left to decide there.
    expect(store.messages(main.id)).toMatchObject([
      { author: 'human', text: 'Kümmere dich um Rechnungen' },
      { card: { type: 'agent-proposal', status: 'accepted', agentId: agent.id } },
    ]);
  });

  it('reports a failure with advice on what to do', async () => {
    const { engine } = proposing();
    await expect(onboarding(engine, ' ')).rejects.toEqual(new HttpError(400, 'Leere Eingabe'));
    // Two harnesses are disabled and the third is exhausted, so none is left to write the proposal
    // and the request fails with status 502.
    engine.harnessOrder.update({ disabled: ['codex', 'grok'] });
    engine.harnessOrder.markExhausted('claude', { resetAt: null, kind: 'five_hour' });
    await expect(onboarding(engine, 'Rechnen')).rejects.toMatchObject({
      status: 502,
      message: expect.stringMatching(
        /^Norvd konnte keinen Agenten anlegen\. .*Oder Docker\S* starten .* Fehler: Gerade kann kein KI-Programm arbeiten: Claude-Limit/,
      ),
    });
  });

  it('gets a short role, and its error message is short as well', () => {
    // The spaces are trimmed first. The remaining 401 characters exceed the limit, so 399 of them
    // and the ellipsis make 400.
    expect(onboardingError(` ${'x'.repeat(401)} `, false)).toBe(
      `Norvd konnte keinen Agenten anlegen. Fehler: ${'x'.repeat(399)}…`,
    );
    expect(onboardingError(null, true, true)).toContain('Claude ist nicht angemeldet');
    // A role of 80 characters is kept whole, while one of 81 is cut to 77 and an ellipsis.
    expect(fallbackProposal('x'.repeat(80)).role).toBe('x'.repeat(80));
    expect(fallbackProposal('x'.repeat(81)).role).toBe(`${'x'.repeat(77)}…`);
  });
});

describe('a proposed agent', () => {
  it("is created once, with the person's edits", () => {
    const { engine, store, one, card } = proposing('Büro');
    // No department has the id `weg`, so the agent is created without one, and the card stores
    // `null` in its place.
    const messageId = one({ department: 'weg', voiceWish: { gender: 'male' } });
    // The name is a valid edit and wins. The level and the voice are not valid values, so those of
    // the proposal stay: L1 and male.
    const changes = { name: 'Mio', level: 'L9' as never, voiceWish: { gender: 'laut' } as never };
    const { agent } = acceptProposal(engine, messageId, changes);
    expect(agent).toMatchObject({ name: 'Mio', level: 'L1', departmentId: null, visibility: 'norv' });
    expect(engine.config.voice(agent.id)?.wish).toEqual({ gender: 'male' });
    expect(card(messageId)).toMatchObject({
      status: 'accepted',
      agentId: agent.id,
      proposal: { name: 'Mio', department: null },
    });
    const decided = new HttpError(409, 'Vorschlag wurde schon entschieden');
    expect(() => acceptProposal(engine, messageId)).toThrow(decided);
    expect(() => dismissProposal(engine, messageId)).toThrow(decided);
    expect(() => acceptProposal(engine, 'msg_none')).toThrow(new HttpError(404, 'Kein Vorschlag gefunden'));
    expect(store.agents()).toHaveLength(1);
  });

  it('stays open on its card if it cannot be created', () => {
    const { engine, store, one, card } = proposing();
    // The reception's own name is refused. The error has to leave the card open, so that the
    // person can choose another name and try again.
    const messageId = one({ name: 'Norvd' });
    expect(() => acceptProposal(engine, messageId)).toThrow('Name des Empfangs');
    expect(card(messageId)).toMatchObject({ status: 'open' });
    expect(store.agents()).toEqual([]);
  });

  it('starts with a message that does not count as the person naming its addresses', () => {
    const { engine, store, one } = proposing();
    // The address comes from the proposal's first message. Although that message starts the
    // agent's chat, the rule for mail still objects until the person has written the address in a
    // message of their own.
    const { agent, chat } = acceptProposal(engine, one({ firstMessage: 'Schreib an eva@a.example' }));
    const preview = { kind: 'mail', to: ['eva@a.example'], subject: 'Hallo', text: '' };
    const card = { effect: 'communicate', preview, input: {} } as unknown as CardOf<'approval'>;
    const mail = () => hardRule(engine, card, testTask(store, agent.id, chat.id));
    expect(mail()).toContain('eva@a.example kam in deinen Nachrichten noch nicht vor');
    engine.sendMessage(chat.id, 'Ja, an eva@a.example');
    expect(mail()).toBeNull();
  });

  it('gets the files of the request with its first message, but none of an earlier day', async () => {
    const { engine, store, main, one } = proposing();
    const send = async (name: string, text: string) => {
      const file = { name, mime: 'application/pdf', voice: false, durationMs: null };
      const pdf = await engine.attachments.upload(main.id, { ...file, data: Buffer.from('%PDF') });
      engine.attachments.bind([pdf], store.addMessage({ chatId: main.id, author: 'human', text }).id);
      return pdf;
    };
    const payroll = await send('Gehälter.pdf', 'Stimmen die Gehälter?');
    // Moves the first file to an earlier day, because `upload` gives both files the current time
    // and they would otherwise look equally recent.
    statement(store.db, "UPDATE attachments SET created = '2026-01-01T08:00:00.000Z' WHERE id = ?").run(
      payroll.id,
    );
    await send('a.pdf', 'Prüf die Rechnung');
    // Puts two messages without files after the request, so the file can't be found by looking at
    // the person's latest message alone.
    for (const text of ['Jede Woche', 'Ja']) store.addMessage({ chatId: main.id, author: 'human', text });
    const { chat } = acceptProposal(engine, one({ firstMessage: 'Prüf die Rechnung' }));
    await whenIdle(engine);
    // Index 0 is the greeting, so index 1 is the first message. The list must match in length,
    // which also proves that the older file is absent.
    expect(store.messages(chat.id)[1]).toMatchObject({ author: 'human', attachments: [{ name: 'a.pdf' }] });
  });

  it('is private to the member who accepts it, and leads no department', async () => {
    const { engine, store, one } = proposing('Büro');
    const jon = store.addUser('Jon');
    // The last argument is the person who accepts. It makes the agent private and gives its chat
    // to Jon, and the wish to lead the department is dropped, although the agent does join it.
    const { agent, chat } = acceptProposal(
      engine,
      one({ department: 'buero', leads: true, firstMessage: 'Hallo' }),
      {},
      jon,
    );
    expect(agent).toMatchObject({ visibility: 'private', ownerUserId: jon, departmentId: 'buero' });
    expect(chat.userId).toBe(jon);
    expect(engine.departments.get('buero').leadId).toBeUndefined();
    await whenIdle(engine);
    expect(store.messages(chat.id).map(({ author }) => author)).toEqual(['system', 'human', 'agent']);
  });
});

describe('a proposed team', () => {
  it('is created with its departments, each with one lead', () => {
    const { engine, team, card } = proposing('Büro');
    // `new:2` is " büro", which matches the existing "Büro" once spaces and case are ignored, and
    // `new:3` repeats the name of `new:1`. Three proposed departments therefore lead to a single
    // new one, with Mia, Jon and Zoe inside.
    const messageId = team(
      [
        proposal('Mia', { department: 'new:1', leads: true }),
        proposal('Jon', { department: 'new:1', leads: true }),
        proposal('Ben', { department: 'new:2', leads: true, visibility: 'private' }),
        proposal('Zoe', { department: 'new:3', leads: true }),
      ],
      ['Werkstatt', ' büro', 'Werkstatt'],
    );
    const made = acceptTeam(engine, messageId, {});
    const [mia, jon, ben, zoe] = made.agents;
    expect(made.agents.map(({ departmentId }) => departmentId)).toEqual([
      'werkstatt',
      'werkstatt',
      'buero',
      'werkstatt',
    ]);
    expect(made.departments.map(({ name }) => name)).toEqual(['Werkstatt']);
    // Mia, Jon and Zoe all ask to lead the same department, and the first one gets it. Ben is
    // private, and his department stays without a lead.
    expect(engine.departments.all().map(({ id, leadId }) => [id, leadId])).toEqual([
      ['buero', undefined],
      ['werkstatt', mia?.id],
    ]);
    // The card records the department each key has led to. `existing: true` keeps a later step
    // from treating a reused department as one that this card has created.
    expect(card(messageId)).toMatchObject({
      status: 'accepted',
      agentIds: [mia?.id, jon?.id, ben?.id, zoe?.id],
      departments: [
        { id: 'werkstatt' },
        { id: 'buero', existing: true },
        { id: 'werkstatt', existing: true },
      ],
    });
    expect(() => acceptTeam(engine, messageId, {})).toThrow(
      new HttpError(409, 'Vorschlag wurde schon entschieden'),
    );
  });

  // The second column replaces the list on the card, as if the person had edited it, and may be of
  // the wrong type. Names are compared without outer spaces and case, so " ADA " collides with
  // "Ada".
  it.each<[string, unknown, string]>([
    [
      'a name that exists',
      [proposal('Jon'), proposal(' ADA ')],
      'So heißt schon ein Agent — benenn „ADA“ um',
    ],
    ['a name twice', [proposal('Jon'), proposal('jon')], 'Zwei Agenten heißen „Jon“'],
    ['no role', [proposal('Jon', { role: ' ' })], 'Jeder Agent braucht Name und Rolle'],
    ['no list', 'Jon', 'proposals muss eine Liste sein'],
  ])('with %s changes nothing', (_what, proposals, message) => {
    const { engine, store, one, team, card } = proposing();
    acceptProposal(engine, one({ name: 'Ada' }));
    const messageId = team([proposal('Jon')], ['Werkstatt']);
    expect(() => acceptTeam(engine, messageId, { proposals })).toThrow(
      expect.objectContaining({ status: 400, message: expect.stringContaining(message) }),
    );
    // The whole list is checked before anything is created. Otherwise Jon or the department
    // "Werkstatt" would remain after the error, while the card is still open.
    expect(store.agents().map(({ name }) => name)).toEqual(['Ada']);
    expect(engine.departments.all()).toEqual([]);
    expect(card(messageId)).toMatchObject({ status: 'open' });
  });

  it('names the missing agents if one cannot be created', () => {
    const { engine, store, main, team, card } = proposing();
    const names = ['Mia', 'Jon', 'Ben', 'Zoe', 'Kim'];
    const create = engine.config.create.bind(engine.config);
    // Only Ben's creation fails. Zoe and Kim could be created, but the acceptance stops at the
    // first error and names them as missing along with Ben.
    engine.config.create = (values, ...rest) => {
      if (values.name === 'Ben') throw new Error('Platte voll');
      return create(values, ...rest);
    };
    const messageId = team(names.map((name) => proposal(name)));
    expect(acceptTeam(engine, messageId, {}).agents.map(({ name }) => name)).toEqual(['Mia', 'Jon']);
    // The card is accepted with the two agents that exist, so it can't be used again for the other
    // three. The message in the chat tells the person about them.
    expect(card(messageId)).toMatchObject({
      status: 'accepted',
      proposals: [{ name: 'Mia' }, { name: 'Jon' }],
    });
    expect(store.messages(main.id).at(-1)?.text).toBe(
      'Nicht alle angelegt — es fehlen: Ben, Zoe, Kim. Grund: Ben: Platte voll',
    );
  });
});

describe('after a restart during "Anlegen"', () => {
  it('one agent is created, greeted and given its first message once, with the edits of the first click', async () => {
    const { engine, store, one, card } = proposing();
    const messageId = one({ firstMessage: 'Los' });
    // The agent exists, and its greeting and the card's new state are not stored.
    vi.spyOn(engine, 'sendMessage').mockImplementationOnce(() => {
      throw new Error('killed');
    });
    expect(() => acceptProposal(engine, messageId, { name: 'Anna' })).toThrow('killed');
    // The edits of the first click are stored on the card before the agent is greeted. That is how
    // the second click finds the same agent again instead of creating another.
    expect(card(messageId)).toMatchObject({ status: 'open', proposal: { name: 'Anna' } });
    // These edits come too late: the agent exists, so the name stays "Anna" and the role
    // "Rechnet".
    const { agent, chat } = acceptProposal(engine, messageId, { name: 'Anne', role: 'Malt' });
    await whenIdle(engine);
    expect(store.agents()).toMatchObject([{ id: agent.id, name: 'Anna', role: 'Rechnet' }]);
    expect(store.messages(chat.id).map(({ author }) => author)).toEqual(['system', 'human', 'agent']);
    expect(card(messageId)).toMatchObject({
      status: 'accepted',
      agentId: agent.id,
      proposal: { name: 'Anna' },
    });
  });

  it('"Verwerfen" removes the agents and departments that nobody has used or changed since', async () => {
    const { engine, store, main, card } = proposing('Werkstatt', 'Lager');
    // `existing: false` is the mark that an interrupted acceptance leaves, and without it a
    // dismissal keeps the department. Both departments are older than the card, so their creation
    // doesn't count as a change since then.
    const departments = ['Werkstatt', 'Lager'].map((name, at) => ({
      ...{ key: `new:${at}`, name, parentId: null, existing: false },
    }));
    const dismiss = (proposals: AgentProposal[]) => {
      const team = { type: 'team-proposal', proposals, departments, status: 'open' } as const;
      const { id } = store.addMessage({ chatId: main.id, author: 'system', card: team });
      dismissProposal(engine, id);
      expect(card(id)).toMatchObject({ status: 'dismissed' });
    };
    // The ids are fixed in advance, as an acceptance would have noted them on the card. Dora is
    // never created, so the dismissal must cope with an id that has no agent.
    const proposals = ['Anna', 'Ben', 'Cleo', 'Dora'].map((name) => proposal(name, { id: `agt_${name}` }));
    const [anna, ben, cleo] = proposals as [AgentProposal, AgentProposal, AgentProposal];
    const create = (one: AgentProposal, departmentId?: string) =>
      engine.config.create({ ...one, model: 'sonnet', departmentId }, 'human', OWNER_ID);
    create(anna, 'werkstatt');
    create(ben, 'lager');
    // Swallows the first audit entry of Cleo's creation and throws at the second, so the creation
    // ends halfway.
    vi.spyOn(store, 'audit')
      .mockReturnValueOnce()
      .mockImplementationOnce(() => {
        throw new Error('killed');
      });
    expect(() => create(cleo)).toThrow('killed');

    const chat = store.chatForAgent('agt_Ben', OWNER_ID)!;
    // One message in its chat is enough to count as use, so Ben stays, and with him the department
    // "Lager".
    store.addMessage({ chatId: chat.id, author: 'human', text: 'Hallo' });
    // The change of the role leaves an audit entry that counts as use, unlike the entries of a
    // creation, so Cleo stays as well.
    updateAgent(engine, 'agt_Cleo', { role: 'Malt' });
    // An earlier dismissal was killed before it moved the folder, so the start has restored the agent.
    store.archiveAgent('agt_Anna');
    engine.config.sync({ commitAs: null });
    dismiss(proposals);
    // This can be checked without waiting, because `archiveAgent` marks the agent before its first
    // `await`. With Anna archived, nobody is left in "Werkstatt", so it can go too.
    expect(store.agents().map(({ id }) => id)).toEqual(['agt_Ben', 'agt_Cleo']);
    expect(engine.departments.all()).toMatchObject([{ id: 'lager' }]);
  });

  it('"Verwerfen" also removes the departments if no agent exists yet, but not one that a person has made since', () => {
    const { engine, team } = proposing();
    const messageId = team([proposal('Mia')], ['Werkstatt', 'Lager']);
    // Bound before the spy replaces the method, so the first call still creates a department. The
    // second throws, and later calls reach the real method again.
    const create = engine.departments.create.bind(engine.departments);
    vi.spyOn(engine.departments, 'create')
      .mockImplementationOnce(create)
      .mockImplementationOnce(() => {
        throw new Error('killed');
      });
    // The acceptance ends after "Werkstatt" and before "Lager". It has already noted on the card
    // that neither existed, which the dismissal needs to remove "Werkstatt".
    expect(() => acceptTeam(engine, messageId, {})).toThrow('killed');
    // A person now creates the department that the acceptance didn't get to. It has the same name
    // as on the card, and only the audit entry after the posting tells that it isn't the card's to
    // remove.
    engine.departments.create({ name: 'Lager' });
    expect(engine.departments.all()).toHaveLength(2);
    dismissProposal(engine, messageId);
    expect(engine.departments.all()).toMatchObject([{ name: 'Lager' }]);
  });

  it('a team is completed, whatever the person has renamed or taken out since', async () => {
    const { engine, store, main, card } = proposing('Werkstatt');
    const ids = ['Anna', 'Ben', 'Cleo', 'Dora', 'Emil'].map((name) => `agt_${name}`);
    // `slice(4)` removes the prefix, so `agt_Anna` becomes "Anna".
    const listed = ids.map((id) => proposal(id.slice(4), { id, firstMessage: 'Los', department: 'new:1' }));
    const [anna, ben, cleo, , emil] = listed;
    // Anna, Ben and Emil exist when the acceptance is repeated, while Cleo and Dora were not
    // reached.
    for (const one of [anna!, ben!, emil!]) {
      engine.config.create({ ...one, model: 'sonnet', departmentId: 'werkstatt' }, 'human', OWNER_ID);
    }
    await archiveAgent(engine, 'agt_Emil');
    const messageId = store.addMessage({
      chatId: main.id,
      author: 'system',
      card: {
        type: 'team-proposal',
        proposals: [{ ...anna!, leads: true }, ...listed.slice(1)],
        departments: [{ key: 'new:1', name: 'Werkstatt', parentId: null, existing: false }],
        status: 'open',
      },
    }).id;

    // The edited list leaves out Ben and Dora. Cleo's new name takes effect because she doesn't
    // exist yet, while Anna's comes too late.
    const made = acceptTeam(engine, messageId, {
      proposals: [{ ...cleo!, name: 'Clara' }, emil, { ...anna!, name: 'Anne' }],
      departments: [{ key: 'new:1', name: 'Werkstatt', parentId: null }],
    });
    await whenIdle(engine);
    expect(made.departments).toMatchObject([{ id: 'werkstatt' }]);
    // The edited proposal for Anna doesn't contain `leads`. She leads the department because the
    // stored card says so, and for an agent that exists the card counts.
    expect(engine.departments.get('werkstatt').leadId).toBe('agt_Anna');
    // Dora was taken out before she was created, so she never appears. Ben was taken out too late
    // and stays.
    expect(store.agents().map(({ id, name }) => [id, name])).toEqual([
      ['agt_Anna', 'Anna'],
      ['agt_Ben', 'Ben'],
      ['agt_Cleo', 'Clara'],
    ]);
    const authors = (id: string) =>
      store.messages(store.chatForAgent(id, OWNER_ID)?.id ?? '').map(({ author }) => author);
    // Anna and Cleo have each been greeted once and have received their first message once,
    // although only Anna existed before the second click.
    expect(['agt_Anna', 'agt_Cleo'].map(authors)).toEqual(Array(2).fill(['system', 'human', 'agent']));
    // Ben was taken out after he had been created, and Emil was archived.
    expect(['agt_Ben', 'agt_Emil'].map(authors)).toEqual([['system'], []]);
    // The ids follow the edited list, and Ben, who is missing from it but exists, is added at the
    // end. Emil's id stays on the card although he is archived.
    expect(card(messageId)).toMatchObject({
      status: 'accepted',
      agentIds: ['agt_Cleo', 'agt_Emil', 'agt_Anna', 'agt_Ben'],
      departments: [{ id: 'werkstatt' }],
    });
  });
});
