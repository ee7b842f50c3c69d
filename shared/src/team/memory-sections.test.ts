/*
 * Pins how a memory text is split into sections, extended by a fact, written back and merged after
 * edits on two sides. The tests compare whole texts, so changed blank lines or a changed section
 * order fail here too. Merging is checked first on plain texts, then across sections.
 */
import { expect, test } from 'vitest';
import {
  addToSection,
  joinMemory,
  mergeMemory,
  mergeMemoryText,
  sectionUsed,
  splitMemory,
} from './memory-sections.ts';

test('facts are added to their section, and lines without one move to the last section', () => {
  const old = '<!-- Hinweis -->\n- Mag Tee\n- Arbeitet nachts\n';
  // The second call reads what the first wrote. The old lines already stand under the last
  // section, and the unknown section name sends the new fact there too.
  const grown = addToSection(addToSection(old, 'Mia: 030 123', 'Kontakte'), 'Mag Kaffee', 'Unsinn');
  expect(grown).toBe(
    '<!-- Hinweis -->\n\n## Kontakte\n- Mia: 030 123\n\n## Sonstiges\n- Mag Tee\n- Arbeitet nachts\n- Mag Kaffee\n',
  );
  expect(joinMemory(splitMemory(grown))).toBe(grown);
  expect(sectionUsed(grown, 'Kontakte')).toBe('- Mia: 030 123'.length);
  expect(sectionUsed(grown, 'Unsinn')).toBe(sectionUsed(grown, 'Sonstiges'));
});

test('unknown headings stay as lines, and sections have a fixed order', () => {
  // Trailing spaces, CRLF and a doubled space don't hide a known heading. "Notizen" is unknown, so
  // it and "- Ben" stay in Kontakte.
  const text = '## Kontakte  \r\n- Mia\r\n## Notizen\r\n- Ben\r\n\r\n##  Vorlieben\r\n\r\n## Sonstiges\r\n';
  expect(joinMemory(splitMemory(text))).toBe('## Kontakte\n- Mia\n## Notizen\n- Ben\n');
  expect(joinMemory(splitMemory(''))).toBe('');
});

// The columns after the title are read, typed, now and the merged result. In the fifth row "- a"
// is gone from the typed text, so "- 1" goes to the end, and "- 2" follows it.
test.each([
  ['lines added in the meantime are kept', '- a', '- a\n- typed', '- a\n- new', '- a\n- new\n- typed'],
  ['an unchanged text is replaced by the new file', '- a\n- b', '- a\n- b', '- b\n- new', '- b\n- new'],
  ['a line removed from the file stays removed', '- a\n- b', '- a\n- b\n- typed', '- b', '- b\n- typed'],
  ['a line removed by the person stays removed', '- a\n- b', '- b', '- a\n- b\n- new', '- b\n- new'],
  ['new lines keep their order', '- a', '- A!', '- a\n- 1\n- 2', '- A!\n- 1\n- 2'],
  ['a line added by both sides appears once', '', '- same', '- same', '- same'],
])('%s', (_, read, typed, now, merged) => {
  expect(mergeMemoryText({ read, typed, now })).toBe(merged);
});

test('facts imported into one section survive an edit of another', () => {
  const read = splitMemory('## Kontakte\n- Ada');
  const typed = { ...read, sections: { ...read.sections, Kontakte: '- Ada\n- Bo' } };
  // Kontakte is unchanged here since reading, so the typed text wins. Sonstiges was not edited, so
  // the imported line wins. The head is taken from this version.
  const now = splitMemory('<!-- head -->\n## Kontakte\n- Ada\n\n## Sonstiges\n- imported');
  expect(joinMemory(mergeMemory({ read, typed, now }))).toBe(
    '<!-- head -->\n\n## Kontakte\n- Ada\n- Bo\n\n## Sonstiges\n- imported\n',
  );
});
