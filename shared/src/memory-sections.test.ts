/*
 * Checks that memory text survives splitting and joining, and that facts and unheaded lines land
 * in the right section.
 */
import { expect, test } from 'vitest';
import { addToSection, joinMemory, sectionUsed, splitMemory } from './memory-sections.ts';

test('facts join the section they belong to, and old lines become the last one', () => {
  const old = '<!-- Hinweis -->\n- Mag Tee\n- Arbeitet nachts\n';
  // "Unsinn" is no known section, so its fact falls into "Sonstiges", behind the old lines.
  const grown = addToSection(addToSection(old, 'Mia: 030 123', 'Kontakte'), 'Mag Kaffee', 'Unsinn');
  expect(grown).toBe(
    '<!-- Hinweis -->\n\n## Kontakte\n- Mia: 030 123\n\n## Sonstiges\n- Mag Tee\n- Arbeitet nachts\n- Mag Kaffee\n',
  );
  expect(joinMemory(splitMemory(grown))).toBe(grown);
  expect(sectionUsed(grown, 'Kontakte')).toBe('- Mia: 030 123'.length);
  expect(sectionUsed(grown, 'Unsinn')).toBe(sectionUsed(grown, 'Sonstiges'));
});

test('headings of their own stay lines, and sections come in their fixed order', () => {
  // "Notizen" is no known section, so its heading stays a line of "Kontakte"; both empty sections
  // vanish.
  const text = '## Kontakte  \r\n- Mia\r\n## Notizen\r\n- Ben\r\n\r\n##  Vorlieben\r\n\r\n## Sonstiges\r\n';
  expect(joinMemory(splitMemory(text))).toBe('## Kontakte\n- Mia\n## Notizen\n- Ben\n');
  expect(joinMemory(splitMemory(''))).toBe('');
});
