/*
 * Checks the conversions between instants and Berlin wall-clock time, mostly at the edges:
 * midnight, the two time changes and the switch to a new day. Inputs are UTC instants or wall
 * times, and results are compared as ISO text, calendar days or finished German text.
 */
import { expect, test, vi } from 'vitest';
import {
  berlin,
  berlinDay,
  berlinDays,
  berlinMidnight,
  berlinTimestamp,
  messageTimeText,
  nowText,
  shortTimeText,
  untilText,
} from './berlin-time.ts';

// The daemon's zone must not matter. The zone has to be set before the first format is created.
vi.hoisted(() => {
  // New York is hours behind Berlin, so a format that fell back to the process zone would give a
  // different result.
  process.env.TZ = 'America/New_York';
});

test.each([
  ['2026-01-04T23:00:00Z', { date: '2026-01-05', hour: 0, minute: 0, weekday: 1 }],
  ['2026-07-05T21:59:00Z', { date: '2026-07-05', hour: 23, minute: 59, weekday: 0 }],
])('returns the wall-clock time in Berlin for %s', (instant, expected) => {
  expect(berlin(new Date(instant))).toMatchObject(expected);
});

// The offset is read at the wall time taken as UTC. For 01:30 on 29 March, 01:30Z is already
// summer time, so two hours are subtracted and the result is 00:30 in Berlin.
test.each([
  ['winter', [2026, 1, 5, 8, 0], '2026-01-05T07:00:00.000Z'],
  ['summer', [2026, 7, 5, 8, 0], '2026-07-05T06:00:00.000Z'],
  ['spring change, after', [2026, 3, 29, 3, 30], '2026-03-29T01:30:00.000Z'],
  ['spring change, an hour off', [2026, 3, 29, 1, 30], '2026-03-28T23:30:00.000Z'],
  ['autumn change, second pass', [2026, 10, 25, 2, 30], '2026-10-25T01:30:00.000Z'],
  ['autumn change, an hour off', [2026, 10, 25, 1, 30], '2026-10-25T00:30:00.000Z'],
] as const)('finds the instant of a wall time: %s', (_, [year, month, day, hour, minute], expected) => {
  expect(berlinTimestamp(year, month, day, hour, minute).toISOString()).toBe(expected);
});

test('lists each of the latest days once, even across a time change', () => {
  // 22:30Z on 31 March is already 00:30 on 1 April in Berlin, so eight days reach back to 25
  // March.
  const days = berlinDays(new Date('2026-03-12T12:00:00Z'), new Date('2026-03-31T22:30:00Z'), 8);
  expect(days.map((day) => day.date)).toEqual(
    ['25', '26', '27', '28', '29', '30', '31'].map((day) => `2026-03-${day}`).concat('2026-04-01'),
  );
  const noon = new Date('2026-03-12T12:00:00Z');
  expect(berlinDays(noon, new Date(noon.getTime() + 1000), 8).map((day) => day.date)).toEqual([
    berlinDay(noon),
  ]);
});

test('formats the time for prompts and cards', () => {
  const instant = new Date('2026-01-05T13:07:00Z');
  expect(nowText(instant)).toBe('Montag, 05.01.2026, 14:07 (Europe/Berlin)');
  expect(nowText(new Date('2026-01-04T23:00:00Z'))).toBe('Montag, 05.01.2026, 00:00 (Europe/Berlin)');
  expect(shortTimeText(instant)).toBe('05.01.26, 14:07');
  expect(messageTimeText(instant)).toBe('Mo., 05.01.26, 14:07');
});

test.each([
  ['2025-11-11T22:59:00Z', '23:59'],
  ['2025-11-11T23:00:00Z', 'Mi., 12.11., 00:00'],
])('the end of a limit at %s contains the day only if it is not today', (instant, text) => {
  // Now is 00:30 on 11 November in Berlin, although the UTC date is still the 10th.
  expect(untilText(new Date(instant), new Date('2025-11-10T23:30:00Z'))).toBe(text);
});

test.each([
  ['2026-03-29T12:00:00Z', '2026-03-28T23:00:00.000Z'],
  ['2026-10-25T22:59:00Z', '2026-10-24T22:00:00.000Z'],
])('finds the midnight before %s on a day with a time change', (instant, midnight) => {
  // Midnight has the offset from before the change: +1 in March, +2 in October.
  expect(berlinMidnight(new Date(instant)).toISOString()).toBe(midnight);
});
