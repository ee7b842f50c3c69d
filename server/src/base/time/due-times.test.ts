/*
 * Checks which occurrence of a schedule is due, missed or next, with phrases parsed by the real
 * schedule parser. The tables give Berlin wall times in January 2026, which `at` turns into
 * instants, and the previous occurrence is passed in by hand because the functions keep no state.
 * Cases sit on both sides of each limit: early tolerance, backfill, quiet hours and the eight-day
 * window. Nights with a time change use full ISO text instead.
 */
import { describe, expect, test } from 'vitest';
import { dueRun, dueSlot, missedIntervals, nextHeartbeat, plannedBetween } from './due-times.ts';
import { MIN_INTERVAL_ROUTINE, parseSchedule, type Schedule } from './schedule-language.ts';

/** Parses a wall-clock time in Berlin in January 2026: "05 10:14:55" is Monday, the 5th. */
function at(wallTime: string): Date {
  const [day, time] = wallTime.split(' ');
  // The offset is fixed at +01:00, so this holds for winter dates only.
  return new Date(`2026-01-${day}T${time}+01:00`);
}

function schedule(phrase: string): Schedule {
  const parsed = parseSchedule(phrase, { minMs: MIN_INTERVAL_ROUTINE });
  // Fails loudly on a mistyped phrase, which would otherwise reach the tested function as null.
  if (!parsed) throw new Error(`Not a schedule: ${phrase}`);
  return parsed;
}

const last = (wallTime: string, slot: string | null = null) => ({ time: at(wallTime).toISOString(), slot });

describe('dueSlot', () => {
  // For 15 minutes the tolerance is 5 s, so 10:14:55 is due and a millisecond earlier is not. A
  // fixed time still counts exactly 120 minutes late, at 10:00:00. At 00:10 the 23:30 of the day
  // before is lost, because `dueSlot` looks only at today's times.
  test.each([
    ['alle 15min', '05 10:14:55', last('05 10:00:00'), 'iv:2026-01-05T09:14:55.000Z'],
    ['alle 15min', '05 10:14:54.999', last('05 10:00:00'), null],
    ['alle 15min', '05 22:05', last('05 10:00:00'), null],
    ['alle 15min', '06 07:00', last('05 21:55:00'), 'iv:2026-01-06T06:00:00.000Z'],
    ['täglich 08:00', '05 07:59:59', null, null],
    ['täglich 08:00', '05 09:59', null, '2026-01-05 08:00'],
    ['täglich 08:00', '05 10:00:00', null, '2026-01-05 08:00'],
    ['täglich 08:00', '05 10:01', null, null],
    ['täglich 08:00', '05 08:01', last('05 08:00:00', '2026-01-05 08:00'), null],
    ['täglich 08:00, 08:30', '05 08:40', last('05 07:00:00'), '2026-01-05 08:30'],
    ['täglich 23:30', '06 00:10', null, null],
    ['sa, so 08:00', '05 08:00', null, null],
    ['aus', '05 08:00', null, null],
  ])('%s at %s', (phrase, now, previous, expected) => {
    expect(dueSlot(schedule(phrase), at(now), previous)).toBe(expected);
  });
});

describe('dueRun', () => {
  // A run 30 s late keeps its planned 12:00:00, while one 3 minutes late is planned from now. For
  // a one-minute interval that limit shrinks to the interval itself: 10:02:05 is 65 s after
  // 10:01:00 and so counts from now.
  test.each([
    ['stündlich', '05 12:00:30', '05 11:00:00', '05 12:00:00'],
    ['stündlich', '05 12:03:00', '05 11:00:00', '05 12:03:00'],
    ['stündlich', '05 11:59:56', '05 11:00:00', '05 12:00:00'],
    ['stündlich', '05 11:59:54', '05 11:00:00', null],
    ['minütlich', '05 10:01:01', '05 10:00:00', '05 10:01:00'],
    ['minütlich', '05 10:02:05', '05 10:00:00', '05 10:02:05'],
    ['minütlich', '05 22:00:00', '05 21:59:00', null],
  ])('%s at %s after %s', (phrase, now, previous, planned) => {
    expect(dueRun(schedule(phrase), at(now), last(previous))).toEqual(
      planned && { slot: `iv:${at(planned).toISOString()}`, planned: at(planned) },
    );
  });

  test('runs a missed fixed time once within two hours, even across midnight', () => {
    const monday = schedule('mo 23:30');
    const run = { slot: '2026-01-05 23:30', planned: at('05 23:30:00') };
    expect(dueRun(monday, at('06 00:10:00'), null)).toEqual(run);
    expect(dueRun(monday, at('06 00:10:00'), last('05 23:30:00', run.slot))).toBeNull();
    // Exactly two hours late is too late here, because the start of the window is excluded.
    // `dueSlot` still accepts that moment.
    expect(dueRun(monday, at('06 01:30:00'), null)).toBeNull();
    expect(dueRun(schedule('di 23:30'), at('06 00:10:00'), null)).toBeNull();
  });

  test('runs at night if quiet hours are off', () => {
    const now = at('05 23:00:00');
    expect(dueRun(schedule('stündlich'), now, null, { quietHours: false })?.planned).toEqual(now);
  });
});

test('plannedBetween lists the times after the start and up to the end, oldest first', () => {
  // Cuts "2026-01-" off the key, which leaves "02 12:00".
  const slots = (from: string, to: string) =>
    plannedBetween(schedule('werktags 08:00, 12:00'), at(from), at(to)).map(({ slot }) => slot.slice(8));
  expect(slots('02 08:00:00', '05 12:00:00')).toEqual(['02 12:00', '05 08:00', '05 12:00']);
  expect(slots('05 12:00:00', '05 08:00:00')).toEqual([]);
  // Only the eight days from the 23rd to the 30th are searched, although the range starts on the
  // 1st.
  expect(slots('01 00:00:00', '30 23:00:00')[0]).toBe('23 08:00');

  // In the night when summer time begins, 01:30 is calculated as 00:30.
  const springNight = [new Date('2026-03-29T00:00:00+01:00'), new Date('2026-03-29T01:00:00+01:00')] as const;
  // The order follows the calculated instants and not the keys, so 01:30 comes before 00:45.
  expect(plannedBetween(schedule('täglich 00:45, 01:30'), ...springNight).map(({ slot }) => slot)).toEqual([
    '2026-03-29 01:30',
    '2026-03-29 00:45',
  ]);
});

describe('missedIntervals', () => {
  // From 08:00 to 12:30 the hourly runs at 09:00, 10:00 and 11:00 are missed; 12:00 is left out
  // because it runs now. A gap of 10:02:30 after 10:00:00 passes as mere drift of the ticks.
  // Twenty days of minutes stop at the default maximum of 1000.
  test.each([
    ['stündlich', '05 08:00:00', '05 12:30:00', true, 3, '05 09:00:00'],
    ['minütlich', '05 10:00:00', '05 10:02:30', true, 0, null],
    ['minütlich', '05 10:00:00', '05 10:03:30', true, 2, '05 10:01:00'],
    ['alle 30min', '05 21:00:00', '06 07:40:00', true, 2, '05 21:30:00'],
    ['alle 30min', '05 21:00:00', '06 07:40:00', false, 20, '05 21:30:00'],
    ['minütlich', '05 08:00:00', '25 08:00:00', false, 1000, '05 08:01:00'],
    ['täglich 08:00', '05 08:00:00', '25 08:00:00', true, 0, null],
  ])('%s from %s to %s (quiet hours: %s)', (phrase, previous, now, quietHours, count, first) => {
    const missed = missedIntervals(schedule(phrase), at(previous).toISOString(), at(now), { quietHours });
    expect(missed).toEqual({ count, first: first && at(first) });
  });
});

describe('nextHeartbeat', () => {
  // An overdue interval counts from now, and a time in the quiet hours moves to 07:00 with its
  // seconds kept: 23:40:12.345 becomes 07:00:12.345. A fixed time must lie after now, so Monday
  // 08:00 asked at that very moment gives the next Monday, seven days on.
  test.each([
    ['stündlich', '05 21:40:00', '05 21:30:00', '06 07:00:00'],
    ['stündlich', '05 23:40:12.345', '05 12:00:00', '06 07:00:12.345'],
    ['stündlich', '06 03:00:07', '05 12:00:00', '06 07:00:07'],
    ['stündlich', '05 12:10:00', null, '05 13:10:00'],
    ['werktags 08:00', '09 09:00:00', null, '12 08:00:00'],
    ['mo 08:00', '05 08:00:00', null, '12 08:00:00'],
    ['täglich 08:00, 14:00', '05 09:00:00', null, '05 14:00:00'],
  ])('%s at %s after %s', (phrase, now, previous, expected) => {
    const next = nextHeartbeat(schedule(phrase), at(now), previous && at(previous).toISOString());
    expect(next).toBe(at(expected).toISOString());
  });

  // Days are stepped by calendar and not by 24 hours. On 29 March, 08:00 is already summer time
  // and therefore 06:00Z.
  test.each([
    ['a day of 23 hours', 'täglich 08:00', '2026-03-28T23:30:00+01:00', '2026-03-29T06:00:00.000Z'],
    ['a day of 25 hours', 'so 00:10', '2026-10-25T00:30:00+02:00', '2026-10-31T23:10:00.000Z'],
    ['a night of 8 hours', 'stündlich', '2026-03-28T22:30:00+01:00', '2026-03-29T05:00:00.000Z'],
  ])('finds the next day across %s', (_, phrase, now, expected) => {
    expect(nextHeartbeat(schedule(phrase), new Date(now), null)).toBe(expected);
  });

  test('is null for a schedule that is off', () => {
    expect(nextHeartbeat({ kind: 'off' }, at('05 08:00:00'), null)).toBeNull();
  });
});
