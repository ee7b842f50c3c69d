/*
 * Checks the two pure helpers behind the department settings: the new order of ids after a move,
 * and the German question shown before a deletion. The text cases cover singular and plural, a
 * missing parent and child departments.
 */
import { expect, test } from 'vitest';
import { deleteImpactText, movedIds } from './tree.ts';

/**
 * The order matters: siblings are deliberately not adjacent. "books" and "films" share the parent
 * "work" but have "home" between them, so swapping them must leave "home" at index 2.
 */
const departments = [
  { id: 'work', name: 'Arbeit', parentId: null },
  { id: 'books', name: 'Bücher', parentId: 'work' },
  { id: 'home', name: 'Privat', parentId: null },
  { id: 'films', name: 'Filme', parentId: 'work' },
];
const find = (wanted: string) => departments.find(({ id }) => id === wanted) ?? departments[0]!;

test('moving a department swaps it with its neighbour on the same level and changes no other position', () => {
  expect(movedIds(find('films'), -1, departments)).toEqual(['work', 'films', 'home', 'books']);
  expect(movedIds(find('work'), 1, departments)).toEqual(['home', 'books', 'work', 'films']);
  // "books" is first and "home" last among their siblings, so there is nothing to swap with.
  expect(movedIds(find('books'), -1, departments)).toBeNull();
  expect(movedIds(find('home'), 1, departments)).toBeNull();
});

test.each([
  [
    { agents: 1, projects: 0, parentName: null, hasChildren: false },
    '1 Agent rückt nach „Ohne Abteilung“. Chats, Aufträge und Kosten bleiben unberührt.',
  ],
  [
    { agents: 1, projects: 2, parentName: 'Arbeit', hasChildren: false },
    '1 Agent und 2 Projekte rücken nach „Arbeit“. Chats, Aufträge und Kosten bleiben unberührt.',
  ],
  [
    { agents: 0, projects: 0, parentName: null, hasChildren: true },
    'Keine Agenten oder Projekte betroffen. Die Unterabteilungen rücken auf die oberste Ebene. Chats, Aufträge und Kosten bleiben unberührt.',
  ],
])('the question before deleting says what moves: %o', (impact, text) => {
  expect(deleteImpactText(impact)).toBe(text);
});
