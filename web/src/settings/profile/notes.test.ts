/*
 * Checks how edits are merged into a changed file, and which notes may be saved.
 */
import { splitMemory } from '@norv/shared/team/memory-sections';
import { expect, test } from 'vitest';
import { mergeEdits, notesProblem, withEdits } from './notes.ts';

test('saving keeps facts that were added to the file while the person was typing', () => {
  // The person started from "- Ada" and added Bo, while the file itself gained Cem. The editor
  // shows just the typed text; the merge keeps all three.
  const edits = { Kontakte: { read: '- Ada', typed: '- Ada\n- Bo' } };
  const file = splitMemory('## Kontakte\n- Ada\n- Cem\n\n## Sonstiges\n- neu');
  expect(withEdits(file, edits).sections.Kontakte).toBe('- Ada\n- Bo');
  expect(mergeEdits(file, edits).sections).toMatchObject({
    Kontakte: '- Ada\n- Cem\n- Bo',
    Sonstiges: '- neu',
  });
});

test('a section that is already too long blocks only its own changes', () => {
  const stored = splitMemory(`## Sonstiges\n${'x'.repeat(5000)}`);
  // Gives the problem that editing this one section would cause.
  const edit = (name: 'Kontakte' | 'Sonstiges', typed: string) =>
    notesProblem(withEdits(stored, { [name]: { read: '', typed } }), stored);
  expect(edit('Kontakte', '- Ada')).toBeNull();
  expect(edit('Sonstiges', 'y'.repeat(4500))).toContain('„Sonstiges“: Zu voll');
  // Shrinking the section from 5000 to 4000 characters is accepted.
  expect(edit('Sonstiges', 'y'.repeat(4000))).toBeNull();
  // 3900 characters fit into a section, but not together with the 5000 already stored.
  expect(edit('Kontakte', 'x'.repeat(3900))).toContain('insgesamt zu lang');
});
