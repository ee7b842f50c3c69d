/*
 * Checks the German texts and rules for routines with fixed examples: event kinds, masked
 * addresses, costs, night rest and the time zone note. The functions are called directly, without
 * rendering a card.
 */
import type { CardOf } from '@norv/shared/records/cards';
import type { RoutineEvent } from '@norv/shared/records/routine';
import { expect, test, vi } from 'vitest';
import { eventKind, maskedUrl, restsAtNight, routineCosts, scheduleHere } from './routine-texts.ts';

test('event kinds and masked addresses are formatted for people', () => {
  const event = { headers: {}, contentType: 'text/plain; charset=utf-8', method: 'POST' } as RoutineEvent;
  // Masking replaces the last eight characters, so `secret123456` keeps `secr`. With `abc` those
  // eight would reach past the slash, and the address stays as it is.
  const cases: [string, string][] = [
    [eventKind(event), 'text/plain'],
    [eventKind({ ...event, headers: { 'x-github-event': 'issues' } }), 'issues'],
    [eventKind({ ...event, contentType: null }), 'POST'],
    [
      maskedUrl('https://norvd.example/hook/rtn_1/secret123456'),
      'https://norvd.example/hook/rtn_1/secr••••••••',
    ],
    [maskedUrl('https://norvd.example/hook/rtn_1/abc'), 'https://norvd.example/hook/rtn_1/abc'],
  ];
  for (const [text, expected] of cases) expect(text).toBe(expected);
});

test('a routine says what it costs, and warns when it runs very often', () => {
  const routine = (fields: Partial<CardOf<'routine'>>) => {
    const { text, warn } = routineCosts(
      { kind: 'agent', runsPerDay: 48, ...fields } as CardOf<'routine'>,
      'Paula',
    );
    // Keeps the part before the first full stop or middle dot. A space before the dot remains,
    // hence the trailing spaces in some expected texts.
    return [text.split(/[.·] /)[0], warn];
  };
  // 48 runs are the limit and do not warn yet. Half a run per day is 3.5 per week, shown as 4, and
  // 0.05 still gives 1.
  expect([
    routine({}),
    routine({ runsPerDay: 96 }),
    routine({ runsPerDay: 96, kind: 'message' }),
    routine({ runsPerDay: 1000, trigger: 'webhook' }),
    routine({ runsPerDay: 0.5 }),
    routine({ runsPerDay: 0.05 }),
  ]).toEqual([
    ['48× am Tag', false],
    ['96× am Tag', true],
    ['96× am Tag ', false],
    ['Höchstens 1.000 Aufrufe am Tag ', false],
    ['4× pro Woche', false],
    ['1× pro Woche', false],
  ]);
});

test.each([
  ['alle 5 min', {}, true],
  ['alle 5 min', { alsoAtNight: true }, false],
  ['täglich 23:00', {}, false],
])('whether a routine that runs %s rests at night (%o)', (scheduleText, fields, rests) => {
  const routine = { trigger: 'time', alsoAtNight: false, runsPerDay: 1, scheduleText, ...fields } as const;
  expect(restsAtNight(routine)).toBe(rests);
});

test.each([
  ['America/Toronto', 'täglich 20:00', 'täglich 20:00 (deutsche Zeit)'],
  ['America/Toronto', 'alle 2 Stunden', 'alle 2 Stunden'],
  ['Europe/Vienna', 'täglich 20:00', 'täglich 20:00'],
])('in %s, the schedule „%s“ reads „%s“', (zone, schedule, expected) => {
  // Sets the zone that `scheduleHere` compares with the German clock.
  vi.stubEnv('TZ', zone);
  expect(scheduleHere(schedule)).toBe(expected);
});
