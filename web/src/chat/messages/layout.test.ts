/*
 * Checks how a sorted list of messages turns into rows: which ones join a block, where headings
 * and markers go, and when a row is a line or a bubble. Each test builds messages at local times
 * from a fixed day on, lays them out for a direct chat or a round, and compares the result by row.
 */
import { expect, test } from 'vitest';
import type { Message } from '../../../../shared/src/records/message.ts';
import { aMessage } from '../../../../test/fakes/records.ts';
import { type ListKind, layoutMessages } from './layout.ts';

/**
 * In a direct chat only `author` is compared and no time limit applies; a round also compares ids
 * and the time between two messages.
 */
const DIRECT: ListKind = { multiPerson: false, members: false };
const ROUND: ListKind = { multiPerson: true, members: true };

/** Creates a message at a local time. "24:10" is ten past midnight on the next day. */
function at(time: string, fields: Partial<Message> = {}): Message {
  const [hour = 0, minute = 0, second = 0] = time.split(':').map(Number);
  // Months count from 0, so 2 is March. The constructor carries surplus hours over: "24:10" on the
  // 5th becomes 00:10 on the 6th.
  const created = new Date(2026, 2, 5, hour, minute, second).toISOString();
  // `created` comes last, so `fields` can replace the agent but not the time.
  return aMessage({ agentId: 'agt_1', ...fields, created });
}

const note = { type: 'group-note', kind: 'pass', text: '' } as const;

test('which messages continue the block before them', () => {
  // The pair 09:04 and 09:04:01 pins the limit in rounds to four minutes, inclusive.
  const cases: [string, ListKind, Message, Message, boolean][] = [
    ['hours later in a direct chat', DIRECT, at('09:00'), at('17:00'), true],
    ['four minutes later in a round', ROUND, at('09:00'), at('09:04'), true],
    ['later than that', ROUND, at('09:00'), at('09:04:01'), false],
    ['on the next day', DIRECT, at('23:59:30'), at('24:00:30'), false],
    ['after a card', DIRECT, at('09:00', { card: note }), at('09:01'), false],
    ['with a card', DIRECT, at('09:00'), at('09:01', { card: note }), false],
    ['another agent', ROUND, at('09:00'), at('09:01', { agentId: 'agt_2' }), false],
    ['another author', DIRECT, at('09:00'), at('09:01', { author: 'human' }), false],
    [
      'another person',
      ROUND,
      at('09:00', { author: 'human' }),
      at('09:01', { author: 'human', userId: 'usr_2' }),
      false,
    ],
  ];
  for (const [name, kind, first, second, expected] of cases) {
    expect(layoutMessages([first, second], kind)[1]?.continues, name).toBe(expected);
  }
});

test('day headings, the "Neu" marker and the live figure each get the right row', () => {
  const messages = [
    at('09:00'),
    at('09:01', { author: 'human' }),
    at('09:02', { id: 'new' }),
    at('09:03'),
    at('24:10', { author: 'human' }),
  ];
  const rows = layoutMessages(messages, { ...DIRECT, newFrom: 'new' });
  const places = (flag: 'newDay' | 'firstNew' | 'live') =>
    rows.flatMap((row, index) => (row[flag] ? [index] : []));
  expect(places('newDay')).toEqual([0, 4]);
  expect(places('firstNew')).toEqual([2]);
  // Row 3 continues the block that row 2 starts, and row 4 is by a person, so the figure stays at
  // row 2.
  expect(places('live')).toEqual([2]);
});

test('in rounds, messages of people and agents are lines, and cards of the round itself are not', () => {
  const messages = [at('09:00', { author: 'human' }), at('09:01'), at('09:02', { card: note })];
  const layouts = (kind: ListKind) => layoutMessages(messages, kind).map(({ layout }) => layout);
  expect(layouts(ROUND)).toEqual(['line', 'line', 'bubble']);
  expect(layouts(DIRECT)).toEqual(['bubble', 'bubble', 'bubble']);
});
