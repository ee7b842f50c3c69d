/*
 * Checks which projects `parentCandidates` offers as a parent, with and without an excluded
 * project.
 */
import { expect, test } from 'vitest';
import { aProject } from '../../../../test/fakes/records.ts';
import { parentCandidates } from './project-picker.tsx';

test('a project can only be moved to places where it may be a sub-project', () => {
  const tree = [
    aProject({ id: 'a', path: 'a', depth: 0 }),
    aProject({ id: 'a1', path: 'a/1', depth: 1 }),
    aProject({ id: 'a2', path: 'a/1/2', depth: 2 }),
    aProject({ id: 'a3', path: 'a/1/2/3', depth: 3 }),
    aProject({ id: 'ab', path: 'ab', depth: 0 }),
    aProject({ id: 'own', path: '/Users/anna/code', depth: 0, location: 'external' }),
  ];
  const ids = (exclude?: string) => parentCandidates(tree, exclude).map(({ id }) => id);
  // "a3" at depth 3 and the external "own" can't take sub-projects.
  expect(ids()).toEqual(['a', 'a1', 'a2', 'ab']);
  // "ab" stays, because paths are compared with "a/", not "a".
  expect(ids('a')).toEqual(['ab']);
  expect(ids('a1')).toEqual(['a', 'ab']);
});
