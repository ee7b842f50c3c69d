/*
 * Pins down two decisions of the line below a promise: whether a stored hint still counts, and
 * whether the time needs a remark about the local zone. Both tests vary one input of the same card
 * and compare the whole German sentence.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, it, vi } from 'vitest';
import { formatDateTime } from '../../client/format.ts';
import { commitmentLine } from './commitment-line.ts';

const card: CardOf<'commitment'> = {
  type: 'commitment',
  commitmentId: 'cmt_1',
  agentId: 'agt_1',
  text: 'Angebot schreiben',
  trigger: 'task',
  taskId: 'tsk_1',
  due: null,
  status: 'open',
  hint: 'Claude-Limit bis 12:00',
};

// Both rows keep the same hint. Only a blocked task lets it through, while a running one makes it
// outdated.
it.each([
  ['blocked', 'Wartet: Claude-Limit bis 12:00'],
  ['running', 'Meldet sich von selbst, sobald „Zahlen“ fertig ist.'],
] as const)('a promise whose agent could not start about a task that is now %s', (status, line) => {
  expect(commitmentLine(card, { title: 'Zahlen', status }, 'der Auftrag')).toBe(line);
});

it.each([
  ['Europe/Athens', ' (deine Ortszeit)'],
  ['Europe/Vienna', ''],
])('in %s, the time of a promise is followed by „%s“', (zone, addition) => {
  // In January this is 09:00 in Vienna, the same as in Germany, but 10:00 in Athens, so only
  // Athens gets the addition.
  const due = '2031-01-17T08:00:00.000Z';
  // The time is formatted before the zone changes, because date formats keep the zone of their first use.
  const moment = formatDateTime(due);
  vi.stubEnv('TZ', zone);
  const line = commitmentLine({ ...card, trigger: 'time', due, hint: '' }, undefined, 'der Auftrag');
  expect(line).toBe(`Meldet sich von selbst, am ${moment}${addition}.`);
});
