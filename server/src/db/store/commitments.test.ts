/*
 * Checks how promises are stored, changed and selected. Before each test, the hook stops the
 * clock, replaces the store and builds one shared set of field values for an agent and its chat.
 * The tests spread those values, add what they vary and read the rows back through the store's
 * queries.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NewCommitment } from './commitments.ts';
import type { Store } from './index.ts';
import { testAgent, testStore, testTask } from './testing.ts';

let store: Store;
let values: NewCommitment;

beforeEach(() => {
  // `created` and `completed` both come from `now()`, so a stopped clock makes them exact. Only
  // `Date` is faked; timers keep running normally.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
  const { agent, chat } = testAgent(store);
  values = {
    workspaceId: agent.workspaceId,
    agentId: agent.id,
    chatId: chat.id,
    text: 'Bericht',
    trigger: 'time',
  };
});

afterEach(() => vi.useRealTimers());

test('a closed commitment can be opened again', () => {
  const promise = store.createCommitment({ ...values, due: '2026-03-16T08:00:00.000Z' });
  expect(store.commitment(promise.id)).toEqual(promise);

  store.updateCommitment(promise.id, { messageId: 'msg_1', hint: 'Fast' });
  const over = store.updateCommitment(promise.id, { status: 'fulfilled' });
  expect(over).toEqual({
    ...promise,
    messageId: 'msg_1',
    hint: 'Fast',
    status: 'fulfilled',
    completed: '2026-03-15T12:00:00.000Z',
  });
  // Opening sets `completed` back to null and the null hint clears the field. `messageId` is
  // missing from the patch, so it is the only difference left from the new promise.
  const open = store.updateCommitment(promise.id, { status: 'open', hint: null });
  expect(open).toEqual({ ...promise, messageId: 'msg_1' });
  expect(store.updateCommitment('cmt_x', { status: 'open' })).toBeNull();
});

test('open commitments are due once their time has come', () => {
  const promise = (due: string | null, more: Partial<NewCommitment> = {}) =>
    store.createCommitment({ ...values, due, ...more }).id;
  const second = promise('2026-03-15T12:00:00.000Z');
  const first = promise('2026-03-15T11:00:00.000Z');
  const cancelled = promise('2026-03-15T11:00:00.000Z');
  store.updateCommitment(cancelled, { status: 'cancelled' });
  // One millisecond after the time queried below. The condition is `due <= ?`, so `second`, due
  // exactly then, is included and this one is not.
  const future = promise('2026-03-15T12:00:00.001Z');
  const never = promise(null);
  const taskId = testTask(store, values.agentId, values.chatId);
  // Overdue as well, but `dueCommitments` takes only the trigger 'time'.
  const task = promise('2026-03-15T11:00:00.000Z', { trigger: 'task', taskId, source: 'auto' });

  expect(store.dueCommitments('2026-03-15T12:00:00.000Z').map(({ id }) => id)).toEqual([first, second]);
  const ids = (filter: Parameters<Store['commitments']>[0]) => store.commitments(filter).map(({ id }) => id);
  // With the clock stopped, all rows share one `created`, so `rowid` decides and the order is that
  // of insertion.
  expect(ids({ status: 'open' })).toEqual([second, first, future, never, task]);
  expect(ids({ taskId, agentId: values.agentId })).toEqual([task]);
  expect(ids({ agentId: 'agt_x' })).toEqual([]);
});
