import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aMessage, aTask } from '../../../../test/fakes/records.ts';
import { chatAndTaskCost, currentTask } from './agent-side-panel.tsx';
import { mainMessages, threadReplies } from './threads.ts';
import { firstNew } from './use-new-marker.ts';

const note = { type: 'group-note', text: 'Emil ist dran' } as CardOf<'group-note'>;
const at = (minute: number) => `2026-03-05T09:${String(minute).padStart(2, '0')}:00.000Z`;

test('the "Neu" marker stands before the first unread message by somebody else', () => {
  const messages = [
    aMessage({ id: 'seen', created: at(1) }),
    aMessage({ id: 'mine', created: at(2), author: 'human' }),
    aMessage({ id: 'also_mine', created: at(3), author: 'human', userId: 'usr_anna' }),
    aMessage({ id: 'note', created: at(4), card: note }),
    aMessage({ id: 'ben', created: at(5), author: 'human', userId: 'usr_ben' }),
    aMessage({ id: 'later', created: at(9) }),
  ];
  const first = (seen: number, last: number) =>
    firstNew(messages, { seen: at(seen), last: at(last) }, 'usr_anna');
  expect(first(1, 6)).toBe('ben');
  expect(first(0, 6)).toBe('seen');
  expect(first(5, 6)).toBeNull();
  // Messages that arrive while the chat is open are not marked as new.
  expect(first(1, 4)).toBeNull();
});

test("the main list has no replies, and a thread has no moderator's remarks and no failed messages", () => {
  const messages = [
    aMessage({ id: 'question' }),
    aMessage({ id: 'remark', card: note }),
    aMessage({ id: 'reply', threadId: 'question' }),
    aMessage({ id: 'failed', threadId: 'question', status: 'error' }),
    aMessage({ id: 'thread_remark', threadId: 'question', card: note }),
    aMessage({ id: 'second', threadId: 'question' }),
  ];
  const ids = (list: readonly { id: string }[] | undefined) => list?.map(({ id }) => id);
  expect(ids(mainMessages(messages, false))).toEqual(['question']);
  expect(ids(mainMessages(messages, true))).toEqual(['question', 'remark']);
  expect(ids(threadReplies(messages).get('question'))).toEqual(['reply', 'second']);
});

test.each([
  [['done', 'paused', 'running', 'waiting'], 'waiting'],
  [['blocked', 'running', 'new'], 'running'],
  [['done', 'paused', 'new'], 'paused'],
  [['done', 'cancelled'], undefined],
] as const)('of tasks that are %s the current one is %s', (states, expected) => {
  expect(currentTask(states.map((status) => aTask({ status })))?.status).toBe(expected);
});

test('the cost of a task counts once, although its last message repeats it', () => {
  const tasks = [aTask({ id: 'tsk_here', costEur: 4 }), aTask({ id: 'tsk_elsewhere', costEur: 2 })];
  const messages = [
    aMessage({ taskId: null, costEur: 1 }),
    aMessage({ taskId: 'tsk_here', costEur: 4 }),
    aMessage({ taskId: 'tsk_forgotten', costEur: 8 }),
  ];
  expect(chatAndTaskCost(messages, tasks)).toBe(15);
});
