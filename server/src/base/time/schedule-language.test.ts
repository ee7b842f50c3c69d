/*
 * Pins down the schedule language from both ends: phrases are parsed and written back in their
 * normal form, refused ones give null, and accepted ones are turned into an estimate of runs per
 * day. Most cases go through `parseSchedule` with its default lower limit of 15 minutes.
 */
import { expect, test } from 'vitest';
import {
  MIN_INTERVAL_ROUTINE,
  parseSchedule,
  runsPerDay,
  type Schedule,
  scheduleText,
} from './schedule-language.ts';

const interval = (ms: number): Schedule => ({ kind: 'interval', ms });
const off: Schedule = { kind: 'off' };

/** The normal form of each phrase. */
test.each([
  ['', 'aus'],
  [undefined, 'aus'],
  [' AUS ', 'aus'],
  ['nie', 'aus'],
  ['alle 0,25 h', 'alle 15 min'],
  ['alle 1,5 h', 'alle 90 min'],
  ['alle 1.5h', 'alle 90 min'],
  ['jede 90min', 'alle 90 min'],
  ['jede  Stunde', 'stündlich'],
  ['alle 168 h', 'alle 168 h'],
  ['Täglich um 8 Uhr', 'täglich 08:00'],
  ['jeden Tag um8', 'täglich 08:00'],
  ['täglich 14 und 8.30', 'täglich 08:30, 14:00'],
  ['jeden freitag 16 uhr', 'Fr 16:00'],
  ['mo, di, mi, do, fr 07:00', 'werktags 07:00'],
  ['mo.-fr. 7:00 uhr, 9uhr', 'werktags 07:00, 09:00'],
  ['sa-fr 07:00', 'täglich 07:00'],
  ['fr-mo 09:00', 'Mo, Fr, Sa, So 09:00'],
  ['di - do und samstags 09:00', 'Di, Mi, Do, Sa 09:00'],
])('reads "%s" as "%s"', (phrase, expected) => {
  const schedule = parseSchedule(phrase);
  expect(schedule && scheduleText(schedule)).toBe(expected);
});

// A phrase fails when its days, times or interval do not parse completely. "08:00" has no days
// before its first digit, "täglich" has no digit at all, and 13 times are one more than allowed.
test.each([
  'minütlich',
  'alle 14 min',
  'alle 169 h',
  'alle 3 tage',
  'täglich',
  '08:00',
  'um 08:00',
  'täglich 8:5',
  'täglich 24:00',
  'täglich 8:60',
  'täglich 8 uhr morgens',
  `werktags ${Array(13).fill('8').join(',')}`,
  'werktags, sa 09:00',
  'mo-mi-fr 09:00',
  'mo-xx 09:00',
  'am wochenende 10:00',
])('refuses "%s"', (phrase) => {
  expect(parseSchedule(phrase)).toBeNull();
});

test('normalises the days, so that schedules can be compared', () => {
  // A range may wrap around the end of the week: 5, 6, 0, 1 is found in this order and then
  // sorted.
  expect(parseSchedule('fr-mo 9')).toEqual({ kind: 'times', days: [0, 1, 5, 6], times: [[9, 0]] });
  expect(parseSchedule('sa-fr 9')).toMatchObject({ days: 'all' });
  expect(parseSchedule('fr, mo-do 9')).toMatchObject({ days: 'weekdays' });
  expect(parseSchedule('minütlich', { minMs: MIN_INTERVAL_ROUTINE })).toEqual(interval(60_000));
});

test.each([
  [interval(60_000), 'jede Minute'],
  [interval(450_000), 'alle 7.5 min'],
  [interval(7_200_000), 'alle 2 h'],
])('writes %o as "%s"', (schedule, expected) => {
  expect(scheduleText(schedule)).toBe(expected);
});

// With quiet hours, "alle 14h" runs at 07:00, 21:00 and 11:00 the next day. The run due at 01:00
// moves to 07:00, where the cycle closes: 3 runs in 48 hours are 1.5 a day.
test.each([
  ['alle 15 min', true, 60],
  ['alle 4h', true, 4],
  ['alle 8h', true, 2],
  ['alle 14h', true, 1.5],
  ['alle 4h', false, 6],
  ['werktags 08:00, 14:00', true, 1.4],
  ['täglich 08:00', true, 1],
  ['mo 08:00', true, 0.1],
  ['alle 24h', true, 1],
  ['alle 20h', true, 1],
  ['alle 48h', false, 0.5],
  ['alle 168h', true, 0.1],
  ['aus', true, 0],
])('estimates the runs of "%s" (quiet hours: %s) as %s a day', (phrase, quietHours, expected) => {
  expect(runsPerDay(parseSchedule(phrase) ?? off, quietHours)).toBe(expected);
});
