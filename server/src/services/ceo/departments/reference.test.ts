/*
 * Checks how a reference written as a path, a name or an id resolves to one department id, or to
 * null when nothing or more than one fits.
 */
import type { Department } from '@norv/shared/records/project';
import { expect, it } from 'vitest';
import { proposedDepartment } from './reference.ts';

const department = (id: string, name: string, parentId: string | null = null): Department => ({
  id,
  name,
  parentId,
  symbol: 'folder',
});

it.each([
  ['arbeit /  BÜCHER', 'books'],
  ['Arbeit>Presse', 'press'],
  ['Bücher', 'books'],
  ['Presse', null],
  // A department's name is preferred to another one's id.
  ['books', 'odd'],
  ['press', 'press'],
  ['Verein', 'club'],
  [' ', null],
  ['Mond', null],
])('finds for %j the department %j', (reference, id) => {
  // "Presse" exists under two parents, so the bare name gives null, while "Arbeit>Presse" matches
  // one path.
  const departments = [
    department('work', 'Arbeit'),
    department('books', 'Bücher', 'work'),
    department('press', 'Presse', 'work'),
    department('club', 'Verein'),
    department('club-press', 'Presse', 'club'),
    department('odd', 'Books', 'club'),
  ];
  expect(proposedDepartment(reference, departments)).toBe(id);
});
