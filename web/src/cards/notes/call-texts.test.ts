/*
 * Tests the state that a call's list shows for an approval: it depends on the status and, once
 * approved, also on the outcome.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aMessage } from '../../../../test/fakes/records.ts';
import { callEntry } from './call-texts.ts';

test.each<[Partial<CardOf<'approval'>>, string]>([
  [{ status: 'open' }, 'wartet auf dich'],
  [{ status: 'approved' }, 'freigegeben'],
  [{ status: 'approved', outcome: 'skipped' }, 'nicht ausgeführt'],
])('the list of a call says what became of an approval: %j', (fields, state) => {
  // `fields` comes last, so each case overrides the open status of this otherwise complete card.
  const card: CardOf<'approval'> = {
    type: 'approval',
    approvalId: 'apr_1',
    taskId: null,
    effect: 'money',
    title: 'Miete überweisen',
    tool: 'pay',
    input: {},
    preview: { kind: 'text', text: '' },
    reason: '',
    status: 'open',
    ...fields,
  };
  expect(callEntry(aMessage({ card }), [], (tasks) => tasks)?.state).toBe(state);
});
