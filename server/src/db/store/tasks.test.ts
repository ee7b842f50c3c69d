/*
 * Tests the life of tasks in the store: creating and patching them, who requested them, which
 * lists they appear in, and their review for lessons. A fake clock moves only when a test calls
 * `later`, directly or through `create`, so the tests decide which changes share a time. Where
 * times are equal, the order of insertion decides. Some states are written with plain SQL, past
 * the store's methods.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';
import type { NewTask } from './tasks.ts';
import { putMessage, testAgent, testRound, testStore } from './testing.ts';

let store: Store;
let agentId: string;
let chatId: string;
let mia: string;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  mia = store.addUser('Mia');
  const { agent, chat } = testAgent(store);
  agentId = agent.id;
  chatId = chat.id;
});

afterEach(() => vi.useRealTimers());

const later = () => vi.advanceTimersByTime(1000);

/**
 * Moves the clock before creating, so tasks created one after another differ by a second and the
 * first one of a test dates from 12:00:01.
 */
function create(values: Partial<NewTask> = {}) {
  later();
  const workspaceId = store.bootstrap().workspace.id;
  return store.createTask({ workspaceId, title: 'Bericht', description: '', agentId, chatId, ...values });
}

const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id);

test('updating a task changes only the given fields', () => {
  const task = create({ delegatedBy: 'agt_ceo' });
  expect(task).toEqual({
    id: task.id,
    workspaceId: store.bootstrap().workspace.id,
    title: 'Bericht',
    description: '',
    status: 'new',
    agentId,
    chatId,
    projectId: null,
    plan: [],
    step: null,
    hint: null,
    waitsFor: null,
    obstacle: null,
    budgetEur: null,
    delegatedBy: 'agt_ceo',
    requestedBy: OWNER_ID,
    costEur: 0,
    tokens: 0,
    createdFromMessage: null,
    created: '2026-03-15T12:00:01.000Z',
    updated: '2026-03-15T12:00:01.000Z',
    finished: null,
    resultTitle: null,
    check: null,
  });

  const plan = [{ text: 'Lesen', done: true }];
  store.updateTask(task.id, { plan, step: 'Liest', hint: 'Wartet', sessionRef: 's' });
  later();
  // The step and the session are missing from the patch and stay, while the null clears the hint.
  // The new status also sets `finished`.
  const done = store.updateTask(task.id, { status: 'done', hint: null });
  const time = '2026-03-15T12:00:02.000Z';
  expect(done).toEqual({ ...task, plan, step: 'Liest', status: 'done', updated: time, finished: time });
  expect(store.taskSessionRef(task.id)).toBe('s');

  later();
  // An empty patch still moves `updated`, but not `finished`, which depends on a status being
  // given.
  expect(store.updateTask(task.id, {})).toEqual({ ...done, updated: '2026-03-15T12:00:03.000Z' });
  expect(store.updateTask(task.id, { status: 'running' })?.finished).toBeNull();
  expect(store.updateTask('tsk_x', { status: 'done' })).toBeNull();
});

test('a task has the costs of all its runs, and only a finished one its newest result', () => {
  const task = create();
  // Two runs give 1 + 2 = 3 euros and 2 × (10 + 5) = 30 tokens.
  for (const eur of [1, 2]) {
    const runId = store.startRun({ agentId, chatId, taskId: task.id, kind: 'work', runtime: 'mock' });
    store.bookCosts({ runId, agentId, model: null, tokensIn: 10, tokensOut: 5, usd: eur, eur });
  }
  const say = (card: object | string) => {
    const message = putMessage(store, chatId, { card });
    statement(store.db, 'UPDATE messages SET task_id = ? WHERE id = ?').run(task.id, message);
  };
  say({ type: 'result', title: 'Entwurf' });
  say({ type: 'result', title: 'ü'.repeat(200) });
  say({ type: 'question', title: 'Frage' });
  // All four messages have the same time, so the last inserted result counts, the one with 200
  // letters. The question after it is passed over, and a card that isn't JSON must not make the
  // query fail.
  say('kein JSON');

  expect(store.task(task.id)).toMatchObject({ costEur: 3, tokens: 30, resultTitle: null });
  expect(store.updateTask(task.id, { status: 'done' })?.resultTitle).toBe('ü'.repeat(160));
});

describe('the requester of a task', () => {
  test('is the person of the chat, unless another one is given', () => {
    const miasChat = store.chatForAgent(agentId, mia)?.id ?? '';
    const message = putMessage(store, miasChat, { userId: mia });
    expect(create({ chatId: miasChat }).requestedBy).toBe(mia);
    expect(create({ chatId: miasChat, createdFromMessage: message }).requestedBy).toBe(mia);
    expect(create({ chatId: miasChat, requestedBy: OWNER_ID }).requestedBy).toBe(OWNER_ID);
    // Without a chat there is no person to derive, and the task falls to the owner.
    expect(create({ chatId: null }).requestedBy).toBe(OWNER_ID);
  });

  test('is unknown in a round of several people, unless one is given', () => {
    const [alone, shared] = [testRound(store, mia), testRound(store, OWNER_ID, [mia])];
    expect(create({ chatId: alone }).requestedBy).toBe(mia);
    expect(create({ chatId: shared }).requestedBy).toBeNull();
    expect(create({ chatId: shared, requestedBy: mia }).requestedBy).toBe(mia);
  });
});

test('a task that waits stays in the lists, however many have changed since', () => {
  const waiting = create();
  const older = create();
  later();
  const latest = [create(), create()];
  // All three updates happen at the same time, so the later inserted tasks come first and `older`
  // falls outside the limit of 2. Being done, it isn't brought back by the query for unfinished
  // tasks, as `waiting` is.
  for (const { id } of [older, ...latest]) store.updateTask(id, { status: 'done' });
  for (const person of [null, OWNER_ID]) {
    expect(ids(store.tasks(person, 2))).toEqual([...latest.toReversed(), waiting].map(({ id }) => id));
  }
  for (let i = 0; i < 50; i++) store.updateTask(create().id, { status: 'done' });
  // The 50 finished tasks fill the first query. From index 49 on, there remain the last of them
  // and the waiting task, which the second query adds.
  expect(ids(store.tasksForAgent(agentId)).slice(49)).toEqual([expect.any(String), waiting.id]);
});

test('lists hold the tasks that a person may see, without those of archived agents', () => {
  const round = testRound(store, mia, [OWNER_ID]);
  const inChat = create();
  const inMias = create({ chatId: store.chatForAgent(agentId, mia)?.id ?? '' });
  const inRound = create({ chatId: round });
  const nowhere = create({ chatId: null });
  const noAgent = create();
  // `NewTask` requires an agent, so the column is emptied directly. Such a task must stay listed,
  // unlike one whose agent is archived.
  statement(store.db, 'UPDATE tasks SET agent_id = NULL WHERE id = ?').run(noAgent.id);
  const gone = testAgent(store, { name: 'Weg' });
  const archived = create({ agentId: gone.agent.id });
  store.archiveAgent(gone.agent.id);
  later();
  // The empty patch makes the oldest task the most recently changed one, which shows that lists go
  // by change and not by creation.
  store.updateTask(inChat.id, {});

  expect(ids(store.tasks(OWNER_ID))).toEqual([inChat, noAgent, nowhere, inRound].map(({ id }) => id));
  expect(ids(store.tasks(mia))).toEqual([inRound.id, inMias.id]);
  // The limit applies to the latest and to the unfinished tasks separately. Both queries find the
  // same two here, and duplicates are merged, so the other open tasks don't appear.
  expect(ids(store.tasks(null, 2))).toEqual([inChat.id, noAgent.id]);
  // The list of a chat keeps the tasks of archived agents.
  expect(ids(store.tasksForChat(chatId))).toEqual([inChat.id, archived.id, noAgent.id]);
  expect(ids(store.tasksForAgent(agentId))).toEqual([inChat.id, nowhere.id, inRound.id, inMias.id]);
  const all = [inChat, inMias, inRound, nowhere, noAgent, archived].map(({ id }) => id);
  // One task was requested by Mia; the other has no known requester but belongs to a round. The
  // result follows the order of insertion, not that of the given ids.
  expect(store.tasksBeyondOwner(all)).toEqual([
    { id: inMias.id, agentId, chatId: inMias.chatId, projectId: null },
    { id: inRound.id, agentId, chatId: round, projectId: null },
  ]);

  for (const { id } of [archived, noAgent, inChat]) {
    later();
    store.updateTask(id, { status: 'waiting', waitsFor: 'mac' });
  }
  store.updateTask(nowhere.id, { status: 'waiting', waitsFor: 'folder' });
  // Oldest change first: `noAgent` began to wait a second before `inChat`, though it was created
  // later.
  expect(ids(store.waitingTasks('mac'))).toEqual([noAgent.id, inChat.id]);

  for (const { id } of [archived, inMias]) store.updateTask(id, { status: 'running' });
  // Interrupted tasks include those of archived agents. Both changed at the same time, so the
  // earlier inserted one leads.
  expect(ids(store.interruptedTasks())).toEqual([inMias.id, archived.id]);
});

test('a finished task is reviewed for lessons only once', () => {
  const [early, first, second, open] = [create(), create(), create(), create()];
  for (const { id } of [early, first, second]) {
    later();
    store.updateTask(id, { status: 'done' });
  }
  // The bound is inclusive: `first` finished exactly then and is found, while `early` finished a
  // second before and is not.
  const since = store.task(first.id)?.finished ?? '';
  store.setTaskCheck(first.id, 'returned', 'Zahl fehlt');
  // A second check replaces the first entirely, so its null also removes the note.
  store.setTaskCheck(first.id, 'revised', null);

  expect(ids(store.tasksAwaitingRetro(since))).toEqual([first.id, second.id]);
  // The second call finds `learned` already set and changes no row, so `corrected` stays true.
  expect([true, false].map((corrected) => store.markTaskLearned(first.id, corrected))).toEqual([true, false]);
  expect(store.taskLearned(first.id)).toEqual({ learned: new Date().toISOString(), corrected: true });
  expect(store.taskLearned('tsk_x')).toEqual({ learned: null, corrected: null });
  expect(ids(store.tasksAwaitingRetro(since))).toEqual([second.id]);
  expect(store.doneTasksOf(agentId, since)).toEqual([
    { ...store.task(second.id), corrected: null },
    { ...store.task(first.id), corrected: true, check: { result: 'revised', note: null } },
  ]);
  expect(store.markTaskLearned(open.id, null)).toBe(true);
});

test('a correction is the next message that a person writes in the chat itself', () => {
  const after = new Date().toISOString();
  // This message has exactly the time `after`, and only later ones count.
  putMessage(store, chatId);
  later();
  putMessage(store, chatId, { author: 'agent' });
  const forTask = putMessage(store, chatId);
  statement(store.db, "UPDATE messages SET task_id = 'tsk_1' WHERE id = ?").run(forTask);
  expect(store.firstHumanMessageAfter(chatId, after)).toBeNull();
  const correction = putMessage(store, chatId, { text: 'Falsch' });
  // Has the same time as the correction, so only the order of insertion keeps the correction
  // first.
  putMessage(store, chatId);
  expect(store.firstHumanMessageAfter(chatId, after)?.id).toBe(correction);
});

test('costs are summed only for the listed tasks', () => {
  const prepare = vi.spyOn(store.db, 'prepare');
  store.tasks(null);
  store.tasks(OWNER_ID);
  store.tasksForAgent(agentId);
  const queries = prepare.mock.calls.map(([sql]) => sql);
  expect(queries.length).toBeGreaterThanOrEqual(3);
  for (const sql of queries) {
    // Splitting at the question marks yields one part more than there are parameters. The values
    // don't matter, because the query is only planned, not run.
    const parameters = sql
      .split('?')
      .slice(1)
      .map(() => '1');
    const plan = statement<{ detail: string; parent: number }>(store.db, `EXPLAIN QUERY PLAN ${sql}`)
      .all(...parameters)
      .filter(({ parent }) => parent === 0)
      .map(({ detail }) => detail);
    // SQLite reports this when it has to sort rows itself instead of reading them in the order of
    // an index. It would then have to go through all matching tasks before the limit could apply.
    expect(plan.join()).not.toContain('TEMP B-TREE');
  }
});
