/*
 * Checks how edits of a form field live beside a saved record that can change at any time. `typed`
 * and `editing` are the starting edits, and the tests pass them through a save or a newer record.
 * The edits are never changed in place, so the tests can share them.
 */
import { expect, test } from 'vitest';
import {
  applySaved,
  changedFields,
  type Edits,
  editField,
  hasChangedElsewhere,
  settleEdits,
  withEdits,
} from './edits.ts';

interface Form {
  role: string;
  effort: string;
}

const saved: Form = { role: 'Rechnet', effort: 'low' };
const typed = editField<Form, 'role'>({}, saved, 'role', 'Rechnet Äpfel');

test('an edited field keeps its value while others follow the saved record, and only the edited one is sent', () => {
  const now = { role: 'Rechnet', effort: 'high' };
  expect(withEdits(settleEdits(typed, now), now)).toEqual({ role: 'Rechnet Äpfel', effort: 'high' });
  expect(changedFields(typed)).toEqual({ role: 'Rechnet Äpfel' });
  // Only `effort` differs here, and `role` still equals the base of its edit.
  expect(hasChangedElsewhere(typed, now)).toBe(false);
  expect(hasChangedElsewhere(typed, { ...now, role: 'Zählt' })).toBe(true);
});

test('a field follows its saved value again once both are equal', () => {
  const elsewhere = { ...saved, role: 'Rechnet Äpfel' };
  const settled = settleEdits(typed, elsewhere);
  expect(withEdits(settled, { ...saved, role: 'Zählt' }).role).toBe('Zählt');
  expect(editField(typed, saved, 'role', 'Rechnet')).toEqual({});
});

/**
 * The stored value lacks the final space, so the field has to take it over instead of the sent
 * one.
 */
const sent = { role: 'Rechnet Äpfel ' };
const stored = { role: 'Rechnet Äpfel' };
const editing: Edits<Form> = editField<Form, 'role'>({}, saved, 'role', sent.role);

// In the first case the record still has the old role, which is noted as outdated, and the closed
// edit stays to cover it. In the second the edit is dropped at once.
test.each([
  ['the answer comes first', saved],
  ['the new record comes first', { ...saved, ...stored }],
])('after a save the field has the stored value and nothing is left to save: %s', (_, now) => {
  const after = applySaved(editing, { sent, stored, before: saved, now });
  expect(withEdits(after, now).role).toBe('Rechnet Äpfel');
  expect(changedFields(after)).toEqual({});
  expect(settleEdits(after, { ...saved, ...stored })).toEqual({});
});

test('text typed during a save is kept as a change, without a warning about the change just saved', () => {
  const typedOn = editField(editing, saved, 'role', 'Rechnet Äpfel und Birnen');
  const after = applySaved(typedOn, { sent, stored, before: saved, now: saved });
  // With the old record, the outdated mark holds back the warning. With the new one, the mark
  // goes, but the base already equals the stored role.
  for (const now of [saved, { ...saved, ...stored }]) {
    const settled = settleEdits(after, now);
    expect(changedFields(settled)).toEqual({ role: 'Rechnet Äpfel und Birnen' });
    expect(hasChangedElsewhere(settled, now)).toBe(false);
  }
  // "Zählt" is neither the outdated value nor the new base, so settling removes the mark and the
  // warning appears.
  expect(
    hasChangedElsewhere(settleEdits(after, { ...saved, role: 'Zählt' }), { ...saved, role: 'Zählt' }),
  ).toBe(true);
});
