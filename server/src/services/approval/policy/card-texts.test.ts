import { expect, test } from 'vitest';
import { classify } from './classify.ts';
import { grantFor } from './grants.ts';
import type { Classification, ClassificationContext } from './record.ts';
import { RISK_LEAK, RISK_OUTSIDE, RISK_UNCERTAIN, recomputeRisk, riskLine } from './risk-line.ts';
import { actionKey } from './text.ts';

const ctx: ClassificationContext = { workDir: '/work', connectorPrefixes: ['mcp__Mail__'] };
const k = (more: Partial<Classification>): Classification => ({
  effect: 'internal',
  title: 'Titel',
  preview: { kind: 'text', text: '' },
  ...more,
});

test("the risk line names a mail's recipients, also after a person has edited them", () => {
  const send = (names: string) =>
    classify('mcp__Mail__send', { to: [...names].map((name) => `${name}@example.com`), subject: '' }, ctx);
  const risk = riskLine('mcp__Mail__send', send('abcde'));
  expect(risk).toBe(
    'Geht an a@example.com, b@example.com, c@example.com und 2 weitere und lässt sich nicht zurückholen.',
  );
  expect(recomputeRisk(risk, 'mcp__Mail__send', send('z'))).toBe(
    'Geht an z@example.com und lässt sich nicht zurückholen.',
  );
  const access = 'Gibt Ada Zugriff auf die App „Notizen“.';
  expect(recomputeRisk(access, 'mcp__Mail__send', send('z'))).toBe(access);
  expect(recomputeRisk(RISK_LEAK, 'WebFetch', k({ effect: 'read' }))).toBe(RISK_LEAK);
});

test('the risk lines of other calls', () => {
  const cases: [string, Partial<Classification>, string][] = [
    ['mcp__chat__send', { effect: 'communicate' }, RISK_OUTSIDE],
    ['mcp__computer_use__click', { effect: 'money', uncertain: true }, RISK_UNCERTAIN],
    ['mcp__computer_use__click', {}, 'Handelt auf deinem Rechner.'],
    ['mcp__computer_use__click', { effect: 'money' }, 'Handelt auf deinem Rechner. Kostet Geld.'],
    [
      'mcp__claude_ai_Google_Drive__move',
      { effect: 'modify-external' },
      'Ändert etwas in Google Drive; nicht jede App kann das rückgängig machen.',
    ],
    [
      'mcp__apps__notes__update',
      { effect: 'modify-external', app: { name: 'Notizen', logo: null } },
      'Ändert etwas in Notizen; nicht jede App kann das rückgängig machen.',
    ],
    [
      'mcp__apps__notes__update',
      { effect: 'modify-external' },
      'Ändert etwas in einer App; nicht jede App kann das rückgängig machen.',
    ],
  ];
  for (const [tool, more, line] of cases) expect(riskLine(tool, k(more))).toBe(line);
});

test('the permissions that a card offers to remember', () => {
  const all = ['once', 'task', 'always'];
  const cases: [string, object, Partial<Classification>, string, string, string[]][] = [
    ['mcp__apps__a__x', {}, { effect: 'delete' }, 'mcp__apps__a__x|once', 'Titel', ['once']],
    ['mcp__norv__announce', {}, { effect: 'publish' }, 'mcp__norv__announce|once', 'Titel', ['once']],
    [
      'mcp__claude_ai_Mail__send',
      {},
      { effect: 'communicate' },
      'mcp__claude_ai_Mail__send',
      'Mail · send — jeder Empfänger, jeder Inhalt',
      all,
    ],
    [
      'mcp__computer_use__type',
      { app: 'Mail' },
      {},
      'mcp__computer_use__type|app:mail',
      'Tippen in Mail auf deinem Rechner',
      all,
    ],
    ['mcp__computer_use__type', {}, {}, 'mcp__computer_use__type', 'Tippen auf deinem Rechner', all],
    [
      'mcp__computer_use__click',
      { app: 'Mail' },
      { effect: 'communicate', targetDetected: true },
      'mcp__computer_use__click|target:Titel',
      'Titel — jeder Inhalt, jeder Empfänger',
      all,
    ],
    [
      'mcp__computer_use__clipboard',
      { action: 'write' },
      {},
      'mcp__computer_use__clipboard|write',
      'In die Zwischenablage schreiben',
      all,
    ],
    ['mcp__computer_use__automation', {}, {}, 'mcp__computer_use__automation|once', 'Titel', ['once']],
  ];
  for (const [tool, input, more, key, label, scopes] of cases) {
    expect(grantFor(tool, input, k(more))).toEqual({ key, label, scopes });
  }
  const shell = grantFor('mcp__computer_use__shell', { cwd: '/Users/ada/Projekt/' }, k({}));
  expect(shell.key).toBe('mcp__computer_use__shell|cwd:/Users/ada/Projekt');
});

test('the same call has the same key in any order of its arguments', () => {
  expect(actionKey('T', { b: [1, { d: null, c: 'x' }], a: true })).toBe(
    'T:{"a":true,"b":[1,{"c":"x","d":null}]}',
  );
  expect(actionKey('T', { a: 1, b: undefined })).toBe(actionKey('T', { a: 1 }));
});
