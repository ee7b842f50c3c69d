import { describe, expect, it } from 'vitest';
import { modelFits, modelForHarness, pickHarness } from './harness.ts';
import type { Harness } from './records/agent.ts';

describe('the model of another harness', () => {
  it.each<[Harness, string | null, Harness, 'model' | 'chatModel', string]>([
    ['claude', 'opus', 'codex', 'model', 'gpt-6-astra'],
    ['claude', 'opus', 'grok', 'chatModel', 'grok-4.7'],
    ['claude', 'claude-opus-4-7', 'codex', 'model', 'gpt-6-astra'],
    ['codex', 'gpt-6-sol', 'claude', 'model', 'sonnet'],
    ['grok', 'grok-4.6', 'codex', 'chatModel', 'gpt-6-sol'],
    // These models have no tier: old generations, and free names, including one that only contains a known name.
    ['codex', 'gpt-5.5', 'grok', 'model', 'grok-4.6'],
    ['codex', 'o9-mini', 'claude', 'model', 'sonnet'],
    ['grok', 'grok-4.7-fast', 'codex', 'chatModel', 'gpt-6-luna'],
    ['claude', null, 'grok', 'chatModel', 'grok-4.6'],
    ['codex', 'o3', 'codex', 'model', 'o3'],
  ])('%s %s on %s (%s) is %s', (from, model, to, kind, expected) => {
    expect(modelForHarness(from, to, model, kind)).toBe(expected);
  });

  it('belongs to one harness only', () => {
    const fitting = (model: string) =>
      (['claude', 'codex', 'grok'] as const).filter((harness) => modelFits(harness, model));
    expect(['haiku', 'claude-x', 'gpt-5.5', 'o3', 'grok-9', 'gpt', 'opera'].map(fitting)).toEqual([
      ['claude'],
      ['claude'],
      ['codex'],
      ['codex'],
      ['grok'],
      [],
      [],
    ]);
  });
});

it('picks the preferred harness, then the order', () => {
  const order: Harness[] = ['claude', 'codex', 'grok'];
  const available = { claude: true, codex: false, grok: true };
  expect(pickHarness('grok', { order, available })).toBe('grok');
  expect(pickHarness('codex', { order, available })).toBe('claude');
  expect(pickHarness('codex', { order, available: { claude: false, codex: false, grok: false } })).toBeNull();
});
