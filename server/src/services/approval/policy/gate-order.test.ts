/*
 * Checks the order in which a person's rule, the tool's setting and the agent's level decide about
 * a call, and which input runs after an approval. The table works at L3, where the base call
 * `change` would run by itself, so each `ask` or refusal in it comes from the rule or field that
 * the row sets.
 */
import { expect, test } from 'vitest';
import { firstDecision, type Rules, versionToRun } from './gate-order.ts';
import type { Classification } from './record.ts';

const change: Classification = {
  effect: 'modify-external',
  title: 'Seite anlegen',
  preview: { kind: 'text', text: '' },
};
const askRule = { sentence: 'Notion fragt dich immer.' };

// In the row with both reasons, `alwaysAsk` has no final period and gets one; an existing one
// would be replaced, not doubled. The last row sets every rule at once to show that none of them
// softens a refusal.
test.each<[string, Partial<Classification>, Rules, string]>([
  ['the level decides', {}, { askRule: null }, 'allow'],
  [
    'a tool that always asks',
    {},
    { askRule: null, toolRule: 'ask' },
    'Für dieses Werkzeug hast du „immer fragen“ eingestellt.',
  ],
  ["the person's sentence wins", {}, { askRule, toolRule: 'allow' }, 'Deine Regel: Notion fragt dich immer.'],
  [
    'both reasons are told',
    { alwaysAsk: 'Notion: lokale Datei geht an den Dienst' },
    { askRule },
    'Deine Regel: Notion fragt dich immer. Außerdem: Notion: lokale Datei geht an den Dienst.',
  ],
  ['a tool that may always run', { uncertain: true }, { askRule: null, toolRule: 'allow' }, 'allow'],
  [
    'but not to delete',
    { effect: 'delete' },
    { askRule: null, toolRule: 'allow' },
    'Löschen braucht immer deine Freigabe.',
  ],
  ['nor what always asks', { alwaysAsk: 'Immer' }, { askRule: null, toolRule: 'allow' }, 'Immer'],
  [
    'what is refused stays refused',
    { blocked: 'Nein' },
    { askRule, toolRule: 'allow', mayLeakMacFiles: true },
    'Nein',
  ],
])('%s', (_what, k, rules, expected) => {
  const decision = firstDecision({ ...change, ...k }, rules, { level: 'L3' });
  expect(decision.kind === 'allow' ? 'allow' : decision.reason).toBe(expected);
  // An `ask` and a `block` both carry a reason, so comparing the text alone wouldn't tell them
  // apart.
  expect(decision.kind === 'block').toBe(k.blocked !== undefined);
});

test('a tool that may always run still asks at L0, except to read', () => {
  const decide = (effect: Classification['effect']) =>
    firstDecision({ ...change, effect }, { askRule: null, toolRule: 'allow' }, { level: 'L0' }).kind;
  // At L0 the setting `allow` is passed over and `decide` takes its place, which lets only `read`
  // through.
  expect([decide('modify-external'), decide('internal'), decide('read')]).toEqual(['ask', 'ask', 'allow']);
});

test('the approved version runs, with an absolute file name', () => {
  const call = { tool: 'mcp__browser__browser_take_screenshot', input: { own: 1 }, runDir: '/run' };
  const approved = { input: { filename: 'a.png' }, changed: false };
  // `toBe` demands the very same object: the stored input, here with a `filename`, is ignored if
  // nothing was edited.
  expect(versionToRun(call, approved)).toBe(call.input);
  expect(versionToRun(call, { ...approved, changed: true })).toEqual({ filename: '/run/a.png' });
  // Unedited, but no longer the same call, so the approved input runs and `a.png` is placed in
  // `/run`.
  expect(versionToRun(call, approved, false)).toEqual({ filename: '/run/a.png' });
});
