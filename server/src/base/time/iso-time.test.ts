/*
 * Checks which UTC instants bound a Berlin calendar day, and which texts are refused.
 */
import { expect, test } from 'vitest';
import { wholeDay } from './iso-time.ts';

// Berlin is one hour ahead of UTC in winter and two in summer, so 30 March lasts 23 hours.
test.each([
  ['2031-01-31', '2031-01-30T23:00:00.000Z', '2031-01-31T22:59:59.999Z'],
  ['2031-03-30', '2031-03-29T23:00:00.000Z', '2031-03-30T21:59:59.999Z'],
  ['2031-10-26', '2031-10-25T22:00:00.000Z', '2031-10-26T22:59:59.999Z'],
])('a date without a time is the whole day in Berlin: %s', (date, first, last) => {
  expect(wholeDay(date)).toEqual({ first: new Date(first), last: new Date(last) });
});

test('only a date that exists is a whole day', () => {
  expect(['2031-02-29', '31.01.2031', '2031-01-31T08:00', ''].map(wholeDay)).toEqual([
    null,
    null,
    null,
    null,
  ]);
});
