/*
 * Checks how a pass of a round is changed, and which runs and speakers count for it. Each test
 * begins with a new store that holds one agent and one round, on a clock that stands still. Rows
 * therefore share their creation time unless a test moves the clock, and row ids decide their
 * order.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { statement } from '../statements.ts';
import type { Store } from './index.ts';
import { testAgent, testRound, testStore, testTask } from './testing.ts';

let store: Store;
let ada: string;
let round: string;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  ada = testAgent(store).agent.id;
  round = testRound(store, OWNER_ID, [], [ada]);
});

afterEach(() => vi.useRealTimers());

/**
 * In a round's chat, a run that is started without an agent counts as the moderator's.
 */
function run(values: { agentId?: string; chatId?: string; taskId?: string } = {}): string {
  return store.startRun({ agentId: null, chatId: null, kind: 'short', runtime: 'mock', ...values });
}

test('updating a pass changes only the given fields', () => {
  const first = store.createCycle(round, null);
  // Of two passes that were created in the same millisecond, the later row is the last one.
  const cycle = store.createCycle(round, 'msg_1');
  store.updateCycle(cycle, { posts: 2, costEur: 0.5, status: 'paused', endReason: 'gestoppt' });
  store.updateCycle(cycle, { postBase: 2, costBase: 0.5 });
  store.updateCycle(cycle, { endReason: null });
  // An unknown id changes nothing and doesn't throw.
  store.updateCycle('cyc_none', { posts: 1 });
  expect(store.lastCycle(round)).toEqual({
    id: cycle,
    chatId: round,
    posts: 2,
    costEur: 0.5,
    postBase: 2,
    costBase: 0.5,
    status: 'paused',
    endReason: null,
    waitsForTasks: false,
    created: expect.any(String),
  });

  // Only `first` is still running, since the later pass was paused above.
  expect(store.resetRunningCycles()).toEqual([{ id: first, chatId: round, startMessage: null }]);
  expect(store.cycle(first)).toMatchObject({ status: 'idle', endReason: 'Neustart' });
  expect(store.resetRunningCycles()).toEqual([]);
});

test('the costs of a pass are those of its posts, tasks and moderator, each run counted once', () => {
  const cycle = store.createCycle(round, null);
  const task = testTask(store, ada, round);
  const post = run({ agentId: ada, chatId: round });
  const { id } = store.addMessage({ chatId: round, author: 'agent', agentId: ada, runId: post });
  store.setMessageGroup(id, { cycleId: cycle });
  const moderator = run({ chatId: round });
  const work = run({ agentId: ada, taskId: task });
  // These two runs belong to no pass: the moderator of another round, and an agent's run without a post.
  run({ chatId: testRound(store, OWNER_ID) });
  run({ agentId: ada, chatId: round });

  // Unreadable JSON counts as an empty list of tasks. Adding no tasks returns before anything is
  // written, so the broken text stays until `task` is added.
  statement(store.db, "UPDATE group_cycles SET task_ids = '[kaputt' WHERE id = ?").run(cycle);
  store.addCycleTasks(cycle, []);
  expect(store.cycleRunIds(cycle)).toEqual([post, moderator]);
  store.addCycleTasks(cycle, [task]);
  store.addCycleTasks(cycle, ['tsk_2', task]);
  // Posts come before tasks and tasks before the moderator, so `work` precedes `moderator`
  // although it was started later.
  expect(store.cycleRunIds(cycle)).toEqual([post, work, moderator]);

  // A moderator's run that begins in the same millisecond as the next pass belongs to that pass.
  // Without this step `moderator` would move from `cycle` to `next`.
  vi.advanceTimersByTime(1000);
  const next = store.createCycle(round, null);
  const atItsStart = run({ chatId: round });
  expect(store.cycleRunIds(cycle)).toEqual([post, work, moderator]);
  expect(store.cycleRunIds(next)).toEqual([atItsStart]);
});

test('only agents that posted a text count as speakers', () => {
  const cycle = store.createCycle(round, null);
  const bo = testAgent(store, { name: 'Bo' }).agent.id;
  const say = (agentId: string, text: string, values: object = {}): void => {
    const { id } = store.addMessage({
      chatId: round,
      author: 'agent',
      agentId,
      text,
      runId: run({ agentId }),
      ...values,
    });
    store.setMessageGroup(id, { cycleId: cycle });
  };
  say(ada, 'Ja');
  // Of the five posts by `bo` only the plan counts: the others lack a text, a finished status or a
  // run, or carry a `group-note` card. Speakers are listed once per post, so `ada` appears twice.
  say(bo, '');
  say(bo, 'Abbruch', { status: 'error' });
  say(bo, 'Passt', { card: { type: 'group-note', text: 'Bo passt' } });
  say(bo, 'Ohne Lauf', { runId: null });
  say(bo, 'Ein Plan', { card: { type: 'artifact', artifactId: 'art_1' } });
  say(ada, 'Gut');
  expect(store.cycleSpeakers(cycle)).toEqual([ada, bo, ada]);
});
