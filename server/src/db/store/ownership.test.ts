/*
 * Checks how the store traces tasks and cards back to people: for whom a task runs, whose skills
 * it loads, which ended tasks a principal may read, and which cards still wait. Each test starts
 * with a fresh store, one agent and the owner's chat with it. The clock stands at noon until a
 * test moves it, because ended tasks are sorted and cut by time.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Store } from './index.ts';
import { putMessage, testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let ada: string;
let chatId: string;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  ada = agent.id;
  chatId = chat.id;
});

afterEach(() => vi.useRealTimers());

test('a task runs for the person who requested it, and in a round with the skills of the whole workforce', () => {
  const mia = store.addUser('Mia');
  const miasChat = store.newChat(ada, null, mia).id;
  const round = testRound(store, OWNER_ID, [mia]);
  // The expected values are those of `taskOwner` and `taskSkillUser`. In the first case Mia counts
  // although she can't see the owner's chat, because only in a round must the requester still see
  // the chat. The last id has no row and ends at the owner, like a task without a chat.
  const cases: [task: string, owner: string, skills: string][] = [
    [testTask(store, ada, chatId, { requestedBy: mia }), mia, mia],
    [testTask(store, ada, miasChat), mia, mia],
    [testTask(store, ada, round, { requestedBy: mia }), mia, round],
    [testTask(store, ada, null), OWNER_ID, OWNER_ID],
    ['tsk_none', OWNER_ID, OWNER_ID],
  ];
  for (const [task, owner, skills] of cases) {
    expect([store.taskOwner(task), store.taskSkillUser(task)]).toEqual([owner, skills]);
  }
  expect([store.taskOwner(null), store.taskChat(null)]).toEqual([OWNER_ID, null]);
});

test('a task in a round runs for its creator once the person who requested it has left', () => {
  const mia = store.addUser('Mia');
  const tom = store.addUser('Tom');
  const round = testRound(store, tom, [mia, OWNER_ID]);
  // Tom owns this round and the workspace owner is only a member, so the fallback to the round's
  // owner can't be mistaken for the last fallback, `OWNER_ID`.
  const task = testTask(store, ada, round, { requestedBy: OWNER_ID });
  const words = putMessage(store, round, { author: 'human', userId: OWNER_ID });
  expect(store.taskOwner(task)).toBe(OWNER_ID);
  for (const person of [OWNER_ID, mia]) store.setRoundPerson(round, person, false);
  // With only Tom left, the round is no longer shared, so his own apps are used and not the
  // round's.
  expect(store.appsPrincipal(round, store.taskOwner(task))).toBe(tom);
  expect(store.supplementRef(task, words)).toBe(words);
});

test('the tasks that an agent ended are listed in order, for principals who may read them', () => {
  // The tasks end at 12:00:01 to 12:00:04, and the hole in the pattern skips the running one.
  const [done, , cancelled, blocked] = ['done', 'running', 'cancelled', 'blocked'].map((status) => {
    vi.advanceTimersByTime(1000);
    return testTask(store, ada, chatId, { status });
  });
  testTask(store, testAgent(store, { name: 'Bo' }).agent.id, chatId, { status: 'done' });
  const mia = store.addUser('Mia');
  const round = testRound(store, OWNER_ID, [mia]);
  vi.advanceTimersByTime(1000);
  const shared = testTask(store, ada, round, { status: 'done' });

  const ended = (principal: string, since: string | null = null, limit = 5): string[] =>
    store.tasksEndedSince(ada, principal, since, limit).map(({ id }) => id);
  expect(ended(OWNER_ID)).toEqual([done, cancelled, blocked, shared]);
  // The bound is exclusive: the task that ended at exactly 12:00:01 is missing.
  expect(ended(OWNER_ID, '2026-03-15T12:00:01.000Z')).toEqual([cancelled, blocked, shared]);
  // The limit keeps the newest two, but they come back oldest first, since the query sorts
  // descending and its result is reversed.
  expect(ended(OWNER_ID, null, 2)).toEqual([blocked, shared]);
  expect(ended(mia)).toEqual([shared]);
  expect(ended(round)).toEqual([shared]);
});

test('the newest result of a task is found among unreadable cards', () => {
  const task = testTask(store, ada, chatId);
  const put = (title: string, created: string): string =>
    putMessage(store, chatId, { created, card: { type: 'result', taskId: task, title } });
  expect(store.resultCard(task)).toBeNull();
  // The newer card is inserted first, so that `created` has to decide and not the order of
  // insertion.
  put('Neu', '2026-03-15T12:00:02.000Z');
  put('Alt', '2026-03-15T12:00:01.000Z');
  putMessage(store, chatId, { card: { type: 'approval', taskId: task } });
  putMessage(store, chatId, { card: '{kaputt' });
  expect(store.resultCard(task)).toMatchObject({ title: 'Neu' });
});

test('only approvals, questions and takeovers keep an agent waiting', () => {
  const put = (type: string, second: number, chat = chatId, status = 'open'): string =>
    putMessage(store, chat, { created: `2026-03-15T12:00:0${second}.000Z`, card: { type, status } });
  const bo = testAgent(store, { name: 'Bo' });
  const waiting = [put('approval', 1), put('question', 2), put('takeover', 3)];
  put('setting', 1);
  put('result', 1, chatId, 'new');
  // Created exactly at the time asked for below, so it is not before it.
  put('question', 5);
  put('question', 1, bo.chat.id);
  store.archiveAgent(bo.agent.id);
  const leaving = store.addUser('Leo');
  put('approval', 1, testAgent(store, { name: 'Cleo', visibility: 'private' }, leaving).chat.id);
  store.removeUser(leaving);
  expect(store.waitingCardsBefore('2026-03-15T12:00:05.000Z').map(({ id }) => id)).toEqual(waiting.reverse());
});
