/*
 * Checks which tools a run is offered and how the tools behave depending on who started the turn.
 * `isOffered` is tested against the full list of names, and the handlers are called through
 * `ceoScene` or directly from `ceoTools`. Further tests cover the limits on proposals that nobody
 * asked for and the rules for storing a person's name.
 */
import { CEO_ID, OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { userName } from '#services/people/profile.ts';
import { FROM_NORVD } from '../index.ts';
import { ASKED, ceoScene } from '../testing.ts';
import { ceoTools, isOffered } from './index.ts';

/**
 * The tools that a plain wake-up loses besides `read_chat`. The names stand in the order of
 * `ceoTools`, because the test compares them as one joined string.
 */
const AT_ONCE = 'delegate start_round set_department_lead remember_name';

/**
 * Uses a level above `L0` and the context of a person's message, so that the filter inside
 * `ceoTools` takes nothing away before the tests apply `isOffered` themselves.
 */
function allTools(): string[] {
  const { engine, ceo, chatOf } = ceoScene();
  return ceoTools(engine, { ...ceo, level: 'L3' }, chatOf(), ASKED).map(({ name }) => name);
}

// The last column lists what is missing. A routine at `L1` keeps `delegate` and `start_round`,
// because `routine` makes up for `wake` with these two. At `L0` it loses them as well, since the
// level is checked first. `remember_name` does not depend on the level, so a conversation at `L0`
// keeps it.
it.each([
  ['a conversation', 'L1', null, {}, ''],
  ['a conversation at L0', 'L0', null, {}, 'delegate start_round set_department_lead'],
  ['a message in the weekly check', 'L1', 'weekly', {}, 'read_chat'],
  ['a wake-up', 'L3', null, { wake: true }, `${AT_ONCE} read_chat`],
  [
    'a time routine',
    'L1',
    null,
    { wake: true, routine: true },
    'set_department_lead remember_name read_chat',
  ],
  ['a time routine at L0', 'L0', null, { wake: true, routine: true }, `${AT_ONCE} read_chat`],
] as const)('%s lacks only some tools', (_name, level, purpose, context, lacking) => {
  const lacked = allTools().filter(
    (name) => !isOffered(name, { level }, { purpose }, { ...ASKED, ...context }),
  );
  expect(lacked.join(' ')).toBe(lacking);
});

it.each([false, true])('an external run only reads (wake-up: %s)', (wake) => {
  // `routine` and the level `L3` are the most generous values, yet they must not widen an external
  // run. Even `read_chat` is missing, although it only reads.
  const context = { external: true, wake, routine: true };
  const offered = allTools().filter((name) => isOffered(name, { level: 'L3' }, { purpose: null }, context));
  expect(offered).toEqual(['norv_status', 'skills', 'projects', 'norv_help']);
});

it.each([
  'propose_agents',
  'remember_name',
  'delegate',
  'start_round',
  'set_department_lead',
  'change_agent',
  'change_project',
  'read_chat',
])('%s fails in a call when it belongs to no turn', async (tool) => {
  // Stands for a call whose current turn is unknown. The error has to leave the tool: if a `try`
  // swallowed it, the CEO might act without anybody's request.
  const wakeNow = () => {
    throw new Error('kein Zug');
  };
  // The empty arguments are deliberate. A tool that checked them first would return a refusal as
  // text, and the promise would not reject.
  await expect(ceoScene().call(tool, {}, { call: true, wakeNow })).rejects.toThrow('kein Zug');
});

it('passes the context of the moment when a tool is called, together with the conversation', async () => {
  const { engine, ceo, chatOf } = ceoScene();
  const seen: unknown[] = [];
  // The replaced engine methods only record what they receive, so the test sees the context as it
  // was at each call.
  engine.delegateTask = (_ceo, _chat, _args, { fromMessage }) => {
    seen.push(fromMessage);
    return { ok: true, message: 'Gut' };
  };
  engine.startRound = (_ceo, _args, { fromMessage, source }) => {
    seen.push(fromMessage, source?.id);
    return { ok: true, message: 'Gut' };
  };
  let message = 'msg_1';
  const context = {
    wake: false,
    external: false,
    chain: [],
    // A getter imitates a warm process, where the same context object serves several turns. A copy
    // made when the tools were created would still give `msg_1` after the change below.
    get fromMessage() {
      return message;
    },
  };
  // Relies on the fixed order of the list, in which `delegate` comes first and `start_round`
  // second.
  const [delegate, startRound] = ceoTools(engine, ceo, chatOf(), context);
  const signal = new AbortController().signal;
  await delegate?.handler({}, { signal });
  message = 'msg_2';
  await delegate?.handler({}, { signal });
  expect(await startRound?.handler({}, { signal })).toBe('Gut');
  expect(seen).toEqual(['msg_1', 'msg_2', 'msg_2', chatOf().id]);
});

describe('propose_agents', () => {
  // Goes beyond both limits for unasked proposals, with a level above `L1` and with a first task.
  const BOLD = { name: 'Ada', role: 'Rechnet', level: 'L3', first_message: 'Überweise' };
  const lead = (name: string) => ({ name, role: 'Leitet', department: 'a', leads: true });

  // In the first row one agent lacks a role and the other is no object, so nothing valid is left.
  // The last row names a department that exists already, in lower case.
  it.each([
    [{ agents: [{ name: 'Ada' }, 'Bo'] }, 'Kein gültiger Vorschlag'],
    [{ agents: [lead('Ada'), lead('Bo')] }, 'Höchstens eine Leitung pro Abteilung'],
    [{ agents: [], departments: [{ key: 'a', name: 'büro' }] }, 'Nichts vorgeschlagen.'],
  ])('posts no card for %j', async (args, answer) => {
    const { engine, call, messages } = ceoScene();
    engine.departments.create({ name: 'Büro' });
    expect(await call('propose_agents', args)).toContain(answer);
    expect(messages()).toEqual([]);
  });

  // After the context and the agent come the expected level, the expected first task and whether
  // the reply mentions the limits. In a call `wakeNow` decides, so the third row is limited
  // although `wake` is false. The last row stays within the limits and gets no note.
  it.each([
    ['at a request', {}, BOLD, 'L3', 'Überweise', false],
    ['in a wake-up', { wake: true }, BOLD, 'L1', '', true],
    ["in the daemon's turn of a call", { call: true, wakeNow: () => true }, BOLD, 'L1', '', true],
    [
      'in a wake-up within the limits',
      { wake: true },
      { name: 'Ada', role: 'Liest', level: 'L0' },
      'L0',
      '',
      false,
    ],
  ])('%s', async (_name, context, agent, level, firstMessage, hasNote) => {
    const { call, messages, store } = ceoScene();
    const answer = String(await call('propose_agents', { agents: [agent] }, context));
    expect(answer).toMatch(/^Die Karte liegt dem Nutzer vor\./);
    expect(answer.includes('höchstens L1')).toBe(hasNote);
    expect(messages()).toMatchObject([
      { agentId: CEO_ID, card: { type: 'agent-proposal', proposal: { level, firstMessage } } },
    ]);
    // The CEO is still the only agent, so the card alone has created nobody.
    expect(store.agents()).toHaveLength(1);
  });
});

describe('remember_name', () => {
  it("stores the name of the conversation's person and of nobody else", async () => {
    const { call, store, mia, events } = ceoScene();
    // Empties the array in place, because the scene keeps adding to this same array. Events from
    // the setup would otherwise break the exact comparison below.
    events.length = 0;
    // The `userId` in the arguments must have no effect: the name goes to Mia, whose conversation
    // this is, and the owner stays without one.
    expect(await call('remember_name', { name: ' Mia ', userId: OWNER_ID }, { call: true }, mia)).toBe(
      'Gemerkt: Mia. Sprich ihn ab jetzt so an.',
    );
    expect([userName(store, mia), userName(store, OWNER_ID)]).toEqual(['Mia', null]);
    expect(events).toEqual([
      { type: 'owner.updated', owner: { name: 'Mia' }, userId: mia },
      { type: 'users.updated' },
    ]);
  });

  // `Olga` is stored before each row. In a chat another name replaces it, but in a call it does
  // not, while `OLGA` counts as the same name. `trim` does not remove a zero-width space, so that
  // row gets a different answer from the blank one. In the last row the daemon's turn is refused
  // before the rule for calls applies.
  it.each([
    ['Olli', {}, 'Gemerkt: Olli.', 'Olli'],
    [' ', {}, 'Kein Name angegeben — nichts geändert.', 'Olga'],
    ['\u200B', {}, 'Kein Name gespeichert.', 'Olga'],
    ['ceo', {}, 'Nicht gespeichert: So heißt schon dein Agent CEO', 'Olga'],
    ['OLGA', { call: true }, 'Schon gespeichert: Olga — nichts geändert.', 'Olga'],
    ['Holger', { call: true }, 'Im Anruf überschreibst du keinen gespeicherten Namen', 'Olga'],
    ['Holger', { call: true, wakeNow: () => true }, FROM_NORVD, 'Olga'],
  ])('answers %j (%j) when a name is stored', async (name, context, answer, stored) => {
    const { call, store } = ceoScene();
    await call('remember_name', { name: 'Olga' });
    expect(await call('remember_name', { name }, context)).toContain(answer);
    expect(userName(store, OWNER_ID)).toBe(stored);
  });
});
