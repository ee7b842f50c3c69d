import type { CardOf } from '@norv/shared/records/cards';
import { expect, it } from 'vitest';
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

it.each([
  ['blocked', 'Wartet: Claude-Limit bis 12:00'],
  ['running', 'Meldet sich von selbst, sobald „Zahlen“ fertig ist.'],
] as const)('a promise whose agent could not start about a task that is now %s', (status, line) => {
  expect(commitmentLine(card, { title: 'Zahlen', status }, 'der Auftrag')).toBe(line);
});
