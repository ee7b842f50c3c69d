/*
 * Checks the German texts of a decided approval: its badge, the details behind a folded title, and
 * the advice for an unknown outcome. Each case overrides a few fields of one approved mail card,
 * so a row shows just what its text depends on.
 */
import type { CardOf } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { approvalBadge, foldedDetails, outcomeText } from './approval-texts.ts';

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

// The columns are the badge's label, the changed fields, the decider's name and the text after the
// target. Several rows set competing fields to pin down the precedence: Jonas wins over both
// "changed" and "always".
test.each<[string | undefined, Partial<CardOf<'approval'>>, string | undefined, string]>([
  [undefined, { status: 'open' }, undefined, ''],
  ['vom CEO freigegeben', { decidedBy: ceo, changed: true }, undefined, ' · CEO: „Adresse bekannt.“'],
  ['freigegeben von Jonas', { changed: true, scope: 'always' }, 'Jonas', ''],
  ['geändert freigegeben', { changed: true, scope: 'task' }, undefined, ''],
  ['für diesen Auftrag erlaubt', { scope: 'task' }, undefined, ''],
  ['ausgeführt', { outcome: 'done', changed: true }, 'Jonas', ''],
  [
    'stattdessen geschrieben',
    { status: 'rejected', instead: 'Warte.', rationale: 'Nein' },
    'Jonas',
    ' · stattdessen: „Warte.“',
  ],
  ['vom CEO abgelehnt', { status: 'rejected', decidedBy: ceo }, undefined, ''],
  ['abgelehnt von Jonas', { status: 'rejected', rationale: 'Nein' }, 'Jonas', ' · „Nein“'],
])('%s', (label, fields, name, said) => {
  // This wording returns its first text, so the rows expect "Auftrag".
  const badge = approvalBadge(card(fields), { name, wording: (withTasks) => withTasks });
  expect(badge?.label).toBe(label);
  expect(foldedDetails(card(fields))).toBe(` · a@x.de, b@y.de${said}`);
});

// Covers the four combinations of a known or missing app with a mail or another preview; "selbst"
// is left when neither gives a place.
test.each<[Partial<CardOf<'approval'>>, string]>([
  [{}, 'Sieh bei den gesendeten Mails nach'],
  [{ app: { name: 'Gmail', logo: null } }, 'Sieh in Gmail bei den gesendeten Mails nach'],
  [{ app: { name: 'Bank', logo: null }, preview: { kind: 'text', text: '' } }, 'Sieh in Bank nach'],
  [{ preview: { kind: 'text', text: '' } }, 'Sieh selbst nach'],
])('an unknown outcome says where to look (%#)', (fields, advice) => {
  expect(outcomeText(card({ outcome: 'unknown', ...fields }))).toContain(advice);
});
