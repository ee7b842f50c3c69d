/*
 * Checks which voices `assignVoice` picks and in what order. A table runs wishes against one small
 * pool, covering the filters and the points. A second test gives voices equal points, so that only
 * the hash of agent and voice can order them.
 */
import type { VoiceCandidate } from '@norv/shared/team/voice';
import { expect, it, test } from 'vitest';
import { assignVoice } from './assign.ts';

const voice = (id: string, values: Partial<VoiceCandidate> = {}): VoiceCandidate => ({
  ...{ id, name: id, provider: 'eins' },
  ...values,
});
const POOL = [
  voice('german', { languages: ['de'], gender: 'male' }),
  voice('any', { languages: ['multilingual'], gender: 'female', age: 'young', traits: ['warm', 'calm'] }),
  voice('silent'),
  voice('english', { languages: ['en'], gender: 'neutral' }),
  voice('other', { languages: ['multilingual'], provider: 'zwei' }),
];
const ids = (voices: VoiceCandidate[]) => voices.map(({ id }) => id);

// In the first row `german` gets 6 points for its language, `other` 4 for its provider, `any` 0
// and `silent` -2, so `silent` falls out of the top three. In the last row `german` drops to -94
// because it is taken.
test.each([
  // A voice with the right language counts more than the preferred provider.
  [{}, { preferred: 'zwei' }, ['german', 'other', 'any']],
  [{ character: ['calm', 'warm'], age: 'young' }, {}, ['any', 'german', 'other']],
  [{ gender: 'female' }, {}, ['any']],
  [{ language: 'en-GB', gender: 'neutral' }, {}, ['english', 'any', 'other']],
  // If no voice fits the wish, all voices are candidates.
  [{ gender: 'female', language: 'en' }, { taken: new Set(['eins/any']) }, ['any']],
  [{}, { taken: new Set(['eins/german']), language: 'de', preferred: 'zwei' }, ['other', 'any', 'silent']],
] as const)('the wish %j with %j gets %j', (wish, options, expected) => {
  const character = 'character' in wish ? [...wish.character] : undefined;
  // A row's options come last, so its `taken` replaces the empty set.
  const chosen = assignVoice({ ...wish, character }, POOL, {
    agentId: 'agt_a',
    taken: new Set(),
    ...options,
  });
  expect(ids(chosen)).toEqual(expected);
});

it('breaks ties by the agent, always in the same way', () => {
  const equal = Array.from({ length: 50 }, (_, i) => voice(`v${i}`));
  const chosen = (agentId: string, pool: VoiceCandidate[]) =>
    ids(assignVoice({}, pool, { agentId, taken: new Set() }));
  // The reversed pool shows that the order of the candidates does not matter.
  expect(chosen('agt_a', equal)).toEqual(chosen('agt_a', equal.toReversed()));
  expect(chosen('agt_a', equal)).not.toEqual(chosen('agt_b', equal));
  expect(chosen('agt_a', [])).toEqual([]);
});
