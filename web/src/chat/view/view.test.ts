/*
 * These tests check the pure helpers behind the chat view: where the "Neu" marker stands, which
 * messages belong to the main list or a thread, which thread answers are unread, which task is
 * current and what a chat costs. Nothing is rendered; records come from the fakes, and the
 * expected lists of ids are compared in order. Only the test of unread threads keeps state between
 * its steps, because `markSeen` changes what the next call of `unreadAnswers` returns.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aChat, aMessage, aRound, aTask } from '../../../../test/fakes/records.ts';
import { markSeen } from '../../client/seen.ts';
import { chatAndTaskCost, currentTask } from './agent-side-panel.tsx';
import { mainMessages, threadReplies, unreadAnswers, withoutEmptyAnswers } from './threads.ts';
import { firstNew } from './use-new-marker.ts';

const note = { type: 'group-note', text: 'Emil ist dran' } as CardOf<'group-note'>;
/**
 * The minute is padded to two digits because `firstNew` compares times as strings: "09:05" must
 * sort before "09:10".
 */
const at = (minute: number) => `2026-03-05T09:${String(minute).padStart(2, '0')}:00.000Z`;

// The window is open at its start and closed at its end: a message counts if `created > seen` and
// `created <= last`. Human messages without a `userId` count as the person's own, which is why
// "mine" is passed over just like "also_mine".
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
  // In the window after minute 1 up to minute 6, both own messages and the note are skipped, so
  // Ben's message at minute 5 is the first that counts.
  expect(first(1, 6)).toBe('ben');
  expect(first(0, 6)).toBe('seen');
  // Ben's message at minute 5 is not later than the seen time 5, and the one at minute 9 lies
  // beyond 6, so nothing is left.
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
    aMessage({ id: 'joined', card: { ...note, kind: 'people' } }),
  ];
  const ids = (list: readonly { id: string }[] | undefined) => list?.map(({ id }) => id);
  // The flag decides only about the moderator's plain remark. The note with `kind: 'people'` stays
  // in the main list either way.
  expect(ids(mainMessages(messages, false))).toEqual(['question', 'joined']);
  expect(ids(mainMessages(messages, true))).toEqual(['question', 'remark', 'joined']);
  expect(ids(threadReplies(messages).get('question'))).toEqual(['reply', 'second']);
});

// An empty answer goes only if the next message is a card of the same agent and it has finished.
// "alone" stays because words follow it, "empty" goes because "second_card" follows, and
// "answering" stays because it is still streaming.
test('an answer without words before a card of its agent is not shown, and any other is', () => {
  const answer = { agentId: 'agt_ada', text: '', costEur: null } as const;
  const messages = [
    aMessage({ ...answer, id: 'alone' }),
    aMessage({ ...answer, id: 'words', text: 'Ich schreibe Huber.' }),
    aMessage({ ...answer, id: 'card', card: note }),
    aMessage({ ...answer, id: 'empty' }),
    aMessage({ ...answer, id: 'second_card', card: note }),
    aMessage({ ...answer, id: 'answering', status: 'streaming' }),
    aMessage({ ...answer, id: 'third_card', card: note }),
  ];
  const shown = withoutEmptyAnswers(messages).map(({ id }) => id);
  expect(shown).toEqual(['alone', 'words', 'card', 'second_card', 'answering', 'third_card']);
});

test('an answer in a thread is unread until the thread is opened or the person answers there', () => {
  // The year 2999 puts the answers after any present-day time, so a marker based on the current
  // time cannot make them count as seen.
  const future = (minute: number) => at(minute).replace('2026', '2999');
  const answer = (id: string, threadId: string, minute: number, userId = 'usr_mia') =>
    aMessage({ id, threadId, author: 'human', userId, created: future(minute) });
  const chat = aChat({ id: 'cht_threads', type: 'group', group: aRound() });
  const messages = [
    answer('first', 'one', 1),
    answer('other', 'two', 2),
    answer('second', 'one', 3),
    answer('theirs', 'three', 4),
    answer('mine', 'three', 5, 'usr_tom'),
  ];
  const unread = () => unreadAnswers(chat, messages, 'usr_tom').map(({ id }) => id);
  // Each unread thread appears once, with its latest answer: "second" stands for thread "one" in
  // place of "first". Thread "three" is missing because usr_tom answered there at minute 5, after
  // "theirs" at minute 4.
  expect(unread()).toEqual(['second', 'other']);
  // The chat's marker now lies past all answers, but both threads are passed as still unread, so
  // the result doesn't change.
  markSeen(chat.id, future(9), ['one', 'two']);
  expect(unread()).toEqual(['second', 'other']);
  // A marker on the thread itself clears it, and a time equal to that of the last answer is
  // enough.
  markSeen('one', future(3));
  expect(unread()).toEqual(['other']);
});

test.each([
  [['done', 'paused', 'running', 'waiting'], 'waiting'],
  [['blocked', 'running', 'new'], 'running'],
  [['done', 'paused', 'new'], 'paused'],
  [['done', 'cancelled'], undefined],
] as const)('of tasks that are %s the current one is %s', (states, expected) => {
  // The status decides and not the position: "waiting" wins although it comes last, then
  // "running", then "paused". Finished and cancelled tasks alone give no current task.
  expect(currentTask(states.map((status) => aTask({ status })))?.status).toBe(expected);
});

test('the cost of a task counts once, although its last message repeats it', () => {
  const tasks = [aTask({ id: 'tsk_here', costEur: 4 }), aTask({ id: 'tsk_elsewhere', costEur: 2 })];
  const messages = [
    aMessage({ taskId: null, costEur: 1 }),
    aMessage({ taskId: 'tsk_here', costEur: 4 }),
    aMessage({ taskId: 'tsk_forgotten', costEur: 8 }),
  ];
  // The sum is 1 for the message without a task, 4 + 2 for the listed tasks, and 8 for the message
  // whose task is not in the list. The message of "tsk_here" adds nothing, since its task is
  // already counted.
  expect(chatAndTaskCost(messages, tasks)).toBe(15);
});
