/*
 * Checks how states and figures of projects roll up from sub-projects. The fake records form small
 * trees: subtrees and sums follow `path`, while states find their tasks and chats through
 * `parentId`, so a nested fake needs both to agree.
 */
import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { aChat, aProject, aTask } from '../../../../test/fakes/records.ts';
import {
  type ProjectActivity,
  projectAncestors,
  projectSubtree,
  projectSubtreeState,
  projectSums,
  sortProjects,
} from './project-tree.ts';

test('circular projects cause no endless loop', () => {
  const projects = [aProject({ id: 'p', parentId: 'q' }), aProject({ id: 'q', parentId: 'p' })];
  // The walk goes from p to q and stops when it meets p again. Ancestors are put in front, so q
  // comes first.
  expect(projectAncestors(projects, 'p').map(({ id }) => id)).toEqual(['q', 'p']);
});

test('the state and sums of a project include its sub-projects', () => {
  const house = aProject({ path: 'haus', lastUsed: '2026-01-01' });
  const garden = aProject({ path: 'haus/garten', parentId: house.id, waiting: 1, lastUsed: '2026-02-01' });
  // `hausbau` begins with `haus` but not with `haus/`, so it must stay outside the subtree and
  // sums of the house.
  const housing = aProject({ path: 'hausbau', running: 1, pinned: true, lastUsed: null });
  const all = [house, garden, housing];
  expect(projectSubtree(all, house.id)).toEqual([house, garden]);
  const activity = {
    projects: all,
    chats: [],
    // Undefined means that a waiting task waits for this person, not for somebody else.
    otherDecider: () => undefined,
    waitsIn: () => false,
    isUnread: () => false,
  };
  const states = (...tasks: Task[]) =>
    all.map((project) => projectSubtreeState({ ...activity, tasks }, project)?.kind);
  const blocked = aTask({ projectId: garden.id, status: 'blocked' });
  expect(states(blocked)).toEqual(['blocked', 'blocked', 'working']);
  // A waiting task outranks the blocked one at the house. The garden lies below that task's
  // project, so it stays blocked.
  expect(states(blocked, aTask({ projectId: house.id, status: 'waiting' }))).toEqual([
    ...['waiting', 'blocked', 'working'],
  ]);
  // Nothing waits for a person who has no tasks.
  expect(states()).toEqual([undefined, undefined, 'working']);
  expect(sortProjects(all)).toEqual([housing, garden, house]);
  expect(projectSums(all, house.id)).toEqual({ below: 1, running: 0, waiting: 1, monthlyCostEur: 0 });
});

test('a round that waits for the person in a sub-project shows at all projects above it', () => {
  const house = aProject({ path: 'haus' });
  const garden = aProject({ path: 'haus/garten', parentId: house.id });
  const projects = [house, garden];
  const chats = [aChat({ projectId: garden.id })];
  const state = (more: Partial<ProjectActivity>) => {
    const none = { projects, chats, tasks: [], otherDecider: () => undefined };
    const activity = { ...none, waitsIn: () => false, isUnread: () => true, ...more };
    return projects.map((project) => projectSubtreeState(activity, project));
  };
  // Every chat is unread here too, so this also shows that waiting outranks news.
  expect(state({ waitsIn: () => true })).toEqual([{ kind: 'waiting' }, { kind: 'waiting' }]);
  expect(state({})).toEqual([{ kind: 'news' }, { kind: 'news' }]);
  const tasks = [aTask({ projectId: house.id, status: 'waiting' })];
  // Waiting for Olga outranks news at the house, but her task doesn't reach down to the garden.
  expect(state({ tasks, otherDecider: () => 'Olga' })).toEqual([
    { kind: 'others', name: 'Olga' },
    { kind: 'news' },
  ]);
});

test('nested folders of one person are no sub-projects', () => {
  const outer = aProject({ path: '/home/ada/code', location: 'external' });
  const inner = aProject({ path: '/home/ada/code/app', location: 'external', running: 1 });
  // The running task of the inner folder must not count for the outer one, although their paths
  // are nested.
  expect(projectSums([outer, inner], outer.id)).toMatchObject({ below: 0, running: 0 });
  expect(projectSubtree([outer, inner], outer.id)).toEqual([outer]);
});
