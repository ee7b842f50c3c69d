/*
 * Checks who receives an event and in what form, against a fresh store with the owner and two
 * members. Many tests build a minimal event, pass it through `visibleTo` for all three people and
 * compare the names; others call `eventFor` to inspect the version made for one person. Access is
 * decided from the store at the moment of the call, so a test that changes rights or deletes a
 * chat does so before it asks again.
 */
import type { ServerEvent, ServerEventOf } from '@norv/shared/events';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import { beforeEach, describe, expect, test } from 'vitest';
import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { testAgent, testRound, testStore, testTask } from '#db/store/testing.ts';
import { EventBuffer } from './buffer.ts';
import { eventFor, visibleTo } from './filter.ts';

let store: Store;
let mia: string;
let ben: string;
beforeEach(() => {
  store = testStore();
  mia = store.addUser('Mia');
  ben = store.addUser('Ben');
});

/** The names of the people who receive the event. */
function receivers(event: ServerEvent): string {
  // The order of these keys is the order of the names in the result, so expectations must list the
  // owner first, then Mia, then Ben.
  const people = { owner: OWNER_ID, mia, ben };
  return Object.entries(people)
    .filter(([, person]) => visibleTo(store, event, person))
    .map(([name]) => name)
    .join(' ');
}

/** An event with just the fields that decide who receives it. */
function event(type: ServerEvent['type'], fields: object): ServerEvent {
  // The cast switches off type checking for the fields, so a misspelt one shows up only as a wrong
  // receiver or an error in the rule.
  return { type, ...fields } as ServerEvent;
}

test('events from a person’s chat with a private agent reach only that person', () => {
  const { agent, chat } = testAgent(store, { visibility: 'private' }, mia);
  const chatId = chat.id;
  const taskId = testTask(store, agent.id, chatId);
  const runId = store.startRun({ agentId: agent.id, chatId, kind: 'short', runtime: 'mock' });
  // Several artifact events carry just the artifact's id, so `seesArtifact` needs a row that ties
  // this id to Mia's chat.
  statement(
    store.db,
    `INSERT INTO artifacts (id, agent_id, chat_id, title, kind, version, created, updated)
     VALUES ('art_1', ?, ?, '', 'html', 1, '1', '1')`,
  ).run(agent.id, chatId);
  const artifactId = 'art_1';
  const message = store.addMessage({ chatId, author: 'agent', text: 'Hallo' });

  // Ben is the one typing because the typer is left out: with Mia there, nobody would receive the
  // event. `step.new` appears twice because its chat is found through the task if there is one,
  // otherwise through the run.
  const events = [
    event('message.new', { message }),
    event('message.updated', { message }),
    event('message.delta', { chatId, messageId: message.id, delta: 'H' }),
    event('message.activity', { chatId }),
    event('chat.typing', { chatId, userId: ben }),
    event('chat.updated', { chat }),
    event('chat.removed', { chatId }),
    event('group.state', { chatId }),
    event('agent.updated', { agent }),
    event('agent.removed', { agentId: agent.id }),
    event('task.updated', { task: { id: taskId, chatId } }),
    event('step.new', { step: { taskId, runId } }),
    event('step.new', { step: { taskId: null, runId } }),
    event('screen.new', { screen: { taskId } }),
    event('computer.updated', { computer: { agentId: agent.id, userId: mia } }),
    event('artifact.updated', { artifact: { id: artifactId, chatId } }),
    event('artifact.removed', { artifactId }),
    event('artifact.data', { artifactId }),
    event('artifact.trigger', { artifactId }),
    event('artifact.activity', { activity: { artifactId } }),
    event('artifact.summary', { summary: { artifactId } }),
    event('artifact.push', { artifactId, userId: mia }),
    event('routine.updated', { routine: { chatId } }),
    event('mission.updated', { mission: { chatId } }),
  ];
  // The type is part of both sides so that a failure shows which event went wrong.
  for (const one of events) expect([one.type, receivers(one)]).toEqual([one.type, 'mia']);

  // A person who can no longer see the artifact gets no notification from it.
  expect(receivers(event('artifact.push', { artifactId, userId: ben }))).toBe('');
  // The agent became private, so it is removed for everybody except its person.
  expect(receivers(event('agent.removed', { agentId: agent.id, hidden: true }))).toBe('owner ben');
  // The event that announces the deletion still arrives.
  store.deleteChat(chatId);
  // Without a `userId` the rule asks `canSee`, so this holds only while the store still grants Mia
  // access to the deleted chat.
  expect(receivers(event('chat.removed', { chatId }))).toBe('mia');
});

// Each row gives a case, an event type, its fields and the expected names. The fields are
// functions because the table is built before `beforeEach` assigns `mia`. A missing `userId`
// counts as the owner, and work without a chat goes to the owner too, whereas an unknown chat id
// reaches nobody.
test.each<[string, ServerEvent['type'], () => object, string]>([
  ['a run without a chat', 'step.new', () => ({ step: { taskId: null, runId: 'run_none' } }), 'owner'],
  ['a task without a chat', 'task.updated', () => ({ task: { chatId: null } }), 'owner'],
  ['a computer of nobody else', 'computer.updated', () => ({ computer: { agentId: 'agt_1' } }), 'owner'],
  ['a chat that does not exist', 'message.delta', () => ({ chatId: 'chat_none' }), ''],
  ['a setting of the owner', 'view.updated', () => ({ view: {} }), 'owner'],
  ['a setting of a member', 'ceoApprovals.updated', () => ({ userId: mia }), 'mia'],
  ['a device of a member', 'devices.request', () => ({ request: { userId: mia } }), 'owner mia'],
  ['a device of the owner', 'devices.request', () => ({ request: {} }), 'owner'],
  ['the list of people', 'users.updated', () => ({}), 'owner mia ben'],
  ['folders of the owner’s Mac', 'macFolders.updated', () => ({ macFolders: [] }), 'owner'],
  ['shared knowledge', 'departments.updated', () => ({ departments: [] }), 'owner mia ben'],
])('%s', (_case, type, fields, names) => {
  expect(receivers(event(type, fields()))).toBe(names);
});

describe('in a round', () => {
  let round: string;
  // Runs after the outer `beforeEach`, so `mia` and `ben` already exist in the new store.
  beforeEach(() => {
    round = testRound(store, OWNER_ID, [mia, ben]);
  });

  test('nobody receives their own typing, on any device', () => {
    expect(receivers(event('chat.typing', { chatId: round, userId: mia, on: true }))).toBe('owner ben');
  });

  test('a card names its addressees; every other event is passed on as the same object', () => {
    // Mia requested the task, which makes her the addressee of its card.
    const taskId = testTask(store, null, round, { requestedBy: mia });
    const card = { type: 'task', taskId } as const;
    const inRound: Message = store.addMessage({ chatId: round, author: 'agent', card });
    const asked = event('message.new', { message: inRound });
    // The addressees depend on the card and not on the viewer: the owner's version names Mia as
    // well.
    for (const person of [OWNER_ID, mia]) {
      expect(eventFor(store, asked, person)).toEqual({ ...asked, message: { ...inRound, to: [mia] } });
    }
    // The event's message object is shared by all receivers, so `to` may appear only on a copy.
    expect(inRound).not.toHaveProperty('to');

    const plain = event('message.new', { message: store.addMessage({ chatId: round, author: 'agent' }) });
    expect(eventFor(store, plain, mia)).toBe(plain);
    // The same card outside a round gets no addressees, so the event passes through as it is.
    const own = testAgent(store).chat.id;
    const alone = event('message.new', { message: store.addMessage({ chatId: own, author: 'agent', card }) });
    expect(eventFor(store, alone, OWNER_ID)).toBe(alone);
  });

  test('a person who left gets the event about it, and no earlier events on a replay', () => {
    const buffer = new EventBuffer();
    // Filters anew on each call, because access may have changed since an event was recorded. The
    // buffer holds two events at most here, so `since(0)` has lost nothing.
    const replay = (person: string): string[] =>
      (buffer.since(0) ?? [])
        .filter((one) => visibleTo(store, one.event, person))
        .map((one) => one.event.type);
    buffer.record(event('message.new', { message: store.addMessage({ chatId: round, author: 'agent' }) }));
    expect(replay(mia)).toEqual(['message.new']);
    store.setRoundPerson(round, mia, false);
    // The `userId` sends this event to Mia alone, although she can no longer see the round. Ben is
    // still a member and does not get it.
    buffer.record(event('chat.removed', { chatId: round, replacement: null, userId: mia }));
    expect(replay(mia)).toEqual(['chat.removed']);
    expect(replay(ben)).toEqual(['message.new']);
  });
});

describe('each person gets their own version', () => {
  test('of costs: only the owner sees the total', () => {
    const { agent, chat } = testAgent(store, { visibility: 'private' }, mia);
    const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
    // The cost is dated now so that it counts towards the current month.
    statement(
      store.db,
      "INSERT INTO costs (id, run_id, agent_id, eur, created) VALUES ('cst_1', ?, ?, 2, ?)",
    ).run(runId, agent.id, new Date().toISOString());
    // The rule replaces the costs in the event with those of the person, so the same event gives
    // three results. The 2 euros come from a run in Mia's chat: she sees them as her own, while
    // the owner sees them only in `norvMonthEur`.
    const costs = (person: string): unknown => {
      const all: ServerEventOf<'costs.updated'> = { type: 'costs.updated', costs: store.costs(null) };
      return (eventFor(store, all, person) as typeof all).costs;
    };
    expect(costs(OWNER_ID)).toEqual({ monthEur: 0, perAgent: {}, norvMonthEur: 2 });
    expect(costs(mia)).toEqual({ monthEur: 2, perAgent: { [agent.id]: 2 } });
    expect(costs(ben)).toEqual({ monthEur: 0, perAgent: {} });
  });

  test('of an agent: it is shown as waiting only to people who see the waiting chat', () => {
    const { agent } = testAgent(store);
    store.setAgentStatus(agent.id, 'waiting');
    // The waiting task sits in Mia's chat with the agent, so the other two see `sleeping` although
    // the stored status is `waiting`.
    const waiting = { id: 'tsk_1', chatId: store.chatForAgent(agent.id, mia)!.id };
    store.setAgentActivity(agent.id, [waiting], false);
    const updated = event('agent.updated', { agent: store.agent(agent.id) });
    // The cast hides a possible null. Reading `agent` from null would throw, so the test also
    // shows that all three receive the event.
    const status = (person: string): string =>
      (eventFor(store, updated, person) as ServerEventOf<'agent.updated'>).agent.status;
    expect([OWNER_ID, mia, ben].map(status)).toEqual(['sleeping', 'waiting', 'sleeping']);
  });

  test('of connected devices: only the person’s own', () => {
    statement(
      store.db,
      `INSERT INTO devices (id, workspace_id, name, platform, token_hash, created, user_id)
       VALUES ('dev_1', 'ws_1', '', 'macos', 'x', '1', ?)`,
    ).run(mia);
    // Ben owns neither device but still gets the event, with an empty list. `local` counts as the
    // owner's, although this test inserts a row only for `dev_1`.
    const nodes = event('nodes.updated', { nodes: [{ deviceId: 'local' }, { deviceId: 'dev_1' }] });
    const seen = (person: string): string[] =>
      (eventFor(store, nodes, person) as ServerEventOf<'nodes.updated'>).nodes.map((node) => node.deviceId);
    expect([OWNER_ID, mia, ben].map(seen)).toEqual([['local'], ['dev_1'], []]);
  });
});

test('a streamed word needs no database query', () => {
  const round = testRound(store, OWNER_ID, [mia]);
  const word = event('message.delta', { chatId: round, messageId: 'msg_1', delta: 'Hallo' });
  expect(receivers(word)).toBe('owner mia');
  // With the database closed a query would fail, so the second check passes only if the store
  // answers from memory. The first check runs while a query is still possible.
  store.db.close();
  expect(receivers(word)).toBe('owner mia');
});
