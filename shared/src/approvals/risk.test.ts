/*
 * Covers the texts and decisions behind approval cards: the prompt line about levels, which cards
 * must be decided in the app, when details start open, and how stored values become labels. The
 * cases pass small literal objects to pure functions and share no state, so their order doesn't
 * matter.
 */
import { expect, test } from 'vitest';
import type { GrantScope } from '../records/approval.ts';
import { isAppOnlyApproval } from './app-only.ts';
import { approvalResultLabel, effectLabel } from './effects.ts';
import { levelsForPrompt } from './levels.ts';
import { detailsOpenByDefault, RISK_LEAK } from './risk.ts';

const grant = (key: string) => ({ key, label: '', scopes: ['once'] as GrantScope[] });

test('the levels fit into one line of a prompt', () => {
  const line = levelsForPrompt();
  // The separator also must not occur inside a level's own text, or the split would give more than
  // four parts.
  expect(line.split(' · ')).toHaveLength(4);
  expect(line).not.toContain('\n');
  expect(line).toContain(
    'Vertrauensstufen: L0 Beobachter (Liest nur. Jede Wirkung braucht deine Freigabe. Vergibt keine Aufträge und startet keine Runden.) · L1 Assistent (Arbeitet in Norvd frei. Alles nach außen fragt dich.) · ',
  );
});

test('only cards for operating an app visibly or restarting it have to be decided in the app', () => {
  const cases: [string, string | null, boolean][] = [
    ['approval', 'mcp__computer_use__open_app|visible:session:com.example.mail', true],
    ['approval', 'mcp__computer_use__open_app|relaunch:com.example.mail', true],
    ['approval', 'mcp__computer_use__open_app|app:mail', false],
    ['approval', null, false],
    ['question', 'mcp__computer_use__open_app|visible:com.example.mail', false],
  ];
  for (const [type, key, expected] of cases) {
    // A null key leaves the grant out altogether, which covers cards without one.
    expect(isAppOnlyApproval(key === null ? { type } : { type, grant: grant(key) }), `${type} ${key}`).toBe(
      expected,
    );
  }
});

test('details are open by default if the exact wording matters', () => {
  // This card meets none of the conditions, so each override below shows that its one change is
  // enough to open the details.
  const card = {
    effect: 'communicate' as const,
    risk: 'Geht an a@example.com.',
    grant: grant('mcp__mail__send'),
  };
  expect(detailsOpenByDefault(card)).toBe(false);
  expect(detailsOpenByDefault({ ...card, effect: 'money' })).toBe(true);
  expect(detailsOpenByDefault({ ...card, confirmLabel: 'Neu starten' })).toBe(true);
  expect(detailsOpenByDefault({ ...card, grant: grant('access|app:Mail') })).toBe(true);
  expect(detailsOpenByDefault({ ...card, risk: RISK_LEAK })).toBe(true);
  expect(detailsOpenByDefault({ ...card, app: { name: 'Linear', logo: null } })).toBe(true);
});

test('a stored value without a label is shown as it is', () => {
  // Every object inherits "toString", so a lookup without the check for own keys would return a
  // function instead of the stored text.
  expect([effectLabel('delete'), effectLabel('toString'), approvalResultLabel('approved')]).toEqual([
    'Löschen',
    'toString',
    'freigegeben',
  ]);
  expect(approvalResultLabel('withdrawn')).toBe('withdrawn');
});
