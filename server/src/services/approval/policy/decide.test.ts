/*
 * Pins the approval decision as a table of effects against levels, then checks the special cases
 * that come before the level. The helper `call` builds a harmless classification, and each test
 * overrides just the fields it is about. The last test chains `levelForTask` into `decide`, as the
 * level and the `capped` flag have to come from the same origin.
 */
import { EFFECTS, type Effect } from '@norv/shared/records/approval';
import { expect, test } from 'vitest';
import { decide, levelForTask } from './decide.ts';
import type { Classification } from './record.ts';

const call = (effect: Effect, more: Partial<Classification> = {}): Classification => ({
  effect,
  title: 'Etwas',
  preview: { kind: 'text', text: '' },
  ...more,
});

// The fourth column differs from the third in one row: a certain `modify-external` runs at L2, but
// asks once the task is capped. The row with `true` shows that an uncertain change loses that
// freedom even without a cap.
test('the decision for each effect at each level', () => {
  const ask = 'ask';
  const run = 'allow';
  //                                     L0   L1   L2   L2 capped  L3
  const table: [Effect, boolean, string[]][] = [
    ['read', false, [run, run, run, run, run]],
    ['internal', false, [ask, run, run, run, run]],
    ['communicate', false, [ask, ask, ask, ask, run]],
    ['publish', false, [ask, ask, ask, ask, run]],
    ['modify-external', false, [ask, ask, run, ask, run]],
    ['modify-external', true, [ask, ask, ask, ask, run]],
    ['delete', false, [ask, ask, ask, ask, ask]],
    ['money', false, [ask, ask, ask, ask, ask]],
    ['permissions', false, [ask, ask, ask, ask, ask]],
    ['production', false, [ask, ask, ask, ask, ask]],
    ['legal', false, [ask, ask, ask, ask, ask]],
  ];
  // Fails when an effect is added to `EFFECTS` without a row here, so a new effect can't go
  // undecided.
  expect(new Set(table.map(([effect]) => effect))).toEqual(new Set(EFFECTS));
  for (const [effect, uncertain, expected] of table) {
    const k = call(effect, { uncertain });
    const verdicts = [
      decide('L0', k),
      decide('L1', k),
      decide('L2', k),
      decide('L2', k, { capped: true }),
      decide('L3', k),
    ];
    // The label names the row, because the loop would otherwise not show which effect failed.
    expect(
      verdicts.map(({ kind }) => kind),
      `${effect} ${uncertain}`,
    ).toEqual(expected);
  }
});

test('a tool that no rule knows asks at every level', () => {
  // At L3 an uncertain change alone would be allowed, so the `ask` here comes from `unknownTool`.
  expect(decide('L3', call('modify-external', { uncertain: true, unknownTool: true })).kind).toBe('ask');
});

test('blocked calls are refused first, and then the calls that always ask', () => {
  // `read` at L3 would normally run. With both fields set, `blocked` has to win, or a person could
  // approve a refused call.
  expect(decide('L3', call('read', { blocked: 'Nein.', alwaysAsk: true }))).toEqual({
    kind: 'block',
    reason: 'Nein.',
  });
  expect(decide('L3', call('read', { alwaysAsk: true }))).toEqual({
    kind: 'ask',
    reason: 'Das fragt Norvd auf deinem Rechner immer nach.',
  });
  expect(decide('L3', call('read', { alwaysAsk: 'Weil.' }))).toEqual({ kind: 'ask', reason: 'Weil.' });
});

test("a task's origin can lower the level, and the reason names the level that applies", () => {
  const reason = (own: 'L2' | 'L3', occasion: Parameters<typeof levelForTask>[1], effect: Effect) => {
    const { level, capped } = levelForTask(own, occasion);
    const verdict = decide(level, call(effect), { capped });
    return verdict.kind === 'ask' ? verdict.reason : verdict.kind;
  };
  // L3 is lowered to L2 by the voice call, and the reason must name L2, not the agent's own L3.
  expect(reason('L3', { call: true }, 'communicate')).toContain('Stufe L2:');
  // Plain L2 would allow this change. It asks because `capped` is passed on along with the lowered
  // level.
  expect(reason('L3', { call: true }, 'modify-external')).toContain('Stufe L2:');
  expect(reason('L2', { delegators: ['L3', 'L1'] }, 'modify-external')).toContain('Stufe L1:');
  // A delegator that no longer exists counts as L0, where even internal effects ask.
  expect(reason('L2', { delegators: [null] }, 'internal')).toContain('Stufe L0 (Beobachter)');
  // A delegator with a higher level never raises the agent's own: L2 with L3 stays L2, uncapped,
  // so the change runs.
  expect(reason('L2', { delegators: ['L3'] }, 'modify-external')).toBe('allow');
});
