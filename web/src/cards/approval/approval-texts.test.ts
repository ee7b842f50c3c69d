import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { approvalBadge, foldedDetails } from './approval-texts.ts';

const card = (fields: Partial<CardOf<'approval'>>): CardOf<'approval'> => ({
  type: 'approval',
  approvalId: 'apr_1',
  taskId: null,
  effect: 'communicate',
  title: 'Mail senden',
  tool: 'send',
  input: {},
  preview: { kind: 'mail', to: ['a@x.de', 'b@y.de'], subject: '', text: '' },
  reason: '',
  status: 'approved',
  ...fields,
});
const ceo = { kind: 'ceo' as const, agentId: 'agt_ceo', reason: 'Adresse bekannt.' };

test.each<[string | undefined, Partial<CardOf<'approval'>>, string | undefined, string]>([
  [undefined, { status: 'open' }, undefined, ''],
  ['vom CEO freigegeben', { decidedBy: ceo, changed: true }, undefined, ' · CEO: „Adresse bekannt.“'],
  ['freigegeben von Jonas', { changed: true, scope: 'always' }, 'Jonas', ''],
  ['geändert freigegeben', { changed: true, scope: 'task' }, undefined, ''],
  ['für diesen Auftrag erlaubt', { scope: 'task' }, undefined, ''],
  [
    'stattdessen geschrieben',
    { status: 'rejected', instead: 'Warte.', rationale: 'Nein' },
    'Jonas',
    ' · stattdessen: „Warte.“',
  ],
  ['vom CEO abgelehnt', { status: 'rejected', decidedBy: ceo }, undefined, ''],
  ['abgelehnt von Jonas', { status: 'rejected', rationale: 'Nein' }, 'Jonas', ' · „Nein“'],
])('%s', (label, fields, name, said) => {
  const badge = approvalBadge(card(fields), { name, wording: (withTasks) => withTasks });
  expect(badge?.label).toBe(label);
  expect(foldedDetails(card(fields))).toBe(` · a@x.de, b@y.de${said}`);
});
