/*
 * Checks the path of imported facts from proposal to request, and the German summary of the
 * result.
 */
import { expect, test } from 'vitest';
import { importResultText, proposalsOf, takeAll, takenFacts } from './facts.ts';

/**
 * The spaces around the first text and the missing `always` in the second are deliberate: sending
 * trims the text, and a missing mark counts as false.
 */
const facts = [
  { text: ' Mag Tee ', scope: 'norv', always: true },
  { text: 'Wohnt in Kiel', scope: 'norv' },
] as const;

test('only ticked facts are sent, and ticking all keeps each "Immer"', () => {
  const [tea, kiel] = proposalsOf(facts, true);
  if (!tea || !kiel) throw new Error('Two facts were given');
  expect(takenFacts([tea, { ...kiel, isTaken: false }])).toEqual([
    { text: 'Mag Tee', scope: 'norv', always: true },
  ]);
  // The first fact goes in unticked but still marked, so ticking all must bring back exactly the
  // original proposals.
  expect(takeAll([{ ...tea, isTaken: false }, kiel], true)).toEqual([tea, kiel]);
  expect(takeAll([tea, kiel], false).some(({ isAlways }) => isAlways)).toBe(false);
});

test('lines that no model has judged are not selected initially', () => {
  expect(takenFacts(proposalsOf(facts, false))).toEqual([]);
});

// Covers singular and plural, and that parts with a count of 0 are left out.
test.each([
  [{ added: 1, skipped: 0, always: 0, alwaysTooLong: 0 }, '1 Fakt übernommen'],
  [{ added: 0, skipped: 3, always: 0, alwaysTooLong: 0 }, '0 Fakten übernommen · 3 waren schon bekannt'],
  [
    { added: 5, skipped: 1, always: 2, alwaysTooLong: 0 },
    '5 Fakten übernommen · 2 davon wissen alle Agenten immer · 1 war schon bekannt',
  ],
])('the import result %o is summarised in one line', (result, text) => {
  expect(importResultText(result)).toBe(text);
});
