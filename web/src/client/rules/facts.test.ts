/*
 * Checks how facts are read from, added to and removed from a memory text, and how typed input is
 * cleaned.
 */
import { expect, test } from 'vitest';
import { addFact, cleanFact, factsOf, removeLine } from './facts.ts';

/**
 * `-kein Fakt` has no space after its marker, so it isn't a fact.
 */
const memory = '# Gedächtnis\n<!-- Hinweis -->\n- Mag Tee\n * Mag Ruhe\n- Mag Tee\n-kein Fakt\nProsa\n';

test('facts are edited without touching other lines', () => {
  expect(factsOf(memory).map(({ text }) => text)).toEqual(['Mag Tee', 'Mag Ruhe', 'Mag Tee']);
  // `replace` with a string also removes only the first match.
  expect(removeLine(memory, '- Mag Tee')).toBe(memory.replace('- Mag Tee\n', ''));
  expect(removeLine(memory, '- Schon weg')).toBe(memory);
  expect(addFact(memory, 'Neu')).toBe(`${memory}- Neu\n`);
});

test.each([
  ['  - Rechnungen   an\tErnst ', 'Rechnungen an Ernst'],
  ['-40 Grad', '-40 Grad'],
  [' - ', ''],
])('a typed fact %j is written as %j', (typed, fact) => expect(cleanFact(typed)).toBe(fact));
