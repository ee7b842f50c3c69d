/*
 * Builds small sets of turns and checks which others `findEarlier` makes each one wait for. The
 * table covers the order between kinds, and the last test covers queued messages, which hold back
 * nothing but approvals.
 */
import { expect, test } from 'vitest';
import { findEarlier, type Turn } from './order.ts';

const turn = (kind: Turn['kind'], wanted: number, state: Partial<Turn> = {}): Turn => ({
  kind,
  wanted,
  isSent: false,
  isLate: false,
  ...state,
});
const sent = { isSent: true };

test.each<{ first: Turn[]; later: Turn[]; why: string }>([
  { why: 'as wanted', first: [turn('other', 1)], later: [turn('approval', 2), turn('other', 3)] },
  {
    why: 'a stop goes first',
    first: [turn('stop', 9)],
    later: [turn('message', 1), turn('approval', 2, sent)],
  },
  { why: 'words go before a waiting approval', first: [turn('message', 9)], later: [turn('approval', 1)] },
  {
    why: 'a correction follows the words before it',
    first: [turn('message', 8)],
    later: [turn('message', 9), turn('approval', 1)],
  },
  { why: 'words follow a sent approval', first: [turn('approval', 1, sent)], later: [turn('message', 9)] },
  {
    why: 'nobody waits in a circle',
    first: [turn('message', 9)],
    later: [turn('approval', 1), turn('other', 5)],
  },
])('$why', ({ first, later }) => {
  // The expected order is reversed here, so a right result can't come from the position in the
  // list.
  const all = [...later, ...first];
  for (const one of first) expect(findEarlier(one, all)).toEqual([]);
  // Turns in `later` may also wait for each other, as `other` at 3 does for the approval at 2, so
  // only the presence of `first` is checked.
  for (const one of later) expect(findEarlier(one, all)).toEqual(expect.arrayContaining(first));
});

test('only the approvals in its chat that were wanted before it wait for a queued message', () => {
  const queued = turn('queued', 5, { chatId: 'a' });
  const waits = (one: Turn) => findEarlier(one, [queued, one]).length > 0;
  // The approval without a chat waits too, since an undefined `chatId` matches any chat.
  const earlier = ['a', 'b', undefined].map((chatId) => turn('approval', 4, { chatId }));
  expect(earlier.map(waits)).toEqual([true, false, true]);
  const others = [turn('approval', 6), turn('message', 6), turn('other', 6)];
  expect(others.map(waits)).toEqual([false, false, false]);
});
