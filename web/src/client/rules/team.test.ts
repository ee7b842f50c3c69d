import type { Task } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { aChat, aDepartment, anAgent, aProject, aRound, aTask } from '../../../../test/fakes/records.ts';
import {
  projectAncestors,
  projectSubtree,
  projectSubtreeState,
  projectSums,
  sortProjects,
} from './project-tree.ts';
import { suggestionChips } from './suggestions.ts';
import { rootDepartmentOf, teamNetwork, teamTree } from './team.ts';

const ceo = anAgent({ id: 'agt_ceo' });
const top = anAgent({ id: 'agt_top', departmentId: 'arbeit' });
const sub = anAgent({ id: 'agt_sub', departmentId: 'buecher' });
const helper = anAgent({ id: 'agt_helper', departmentId: 'buecher' });
const loose = anAgent({ id: 'agt_loose', departmentId: 'gone' });
const agents = [ceo, top, sub, helper, loose];
const work = aDepartment({ id: 'arbeit', leadId: 'agt_top' });
const books = aDepartment({ id: 'buecher', parentId: 'arbeit', leadId: 'agt_sub' });
// The lead belongs to another department, so this one is empty.
const empty = aDepartment({ id: 'leer', leadId: 'agt_top' });

test('the organisation chart leaves out empty departments', () => {
  expect(teamTree(agents, [empty, work, books])).toEqual({
    ceo,
    teams: [{ dept: work, lead: top, agents: [], subs: [{ dept: books, lead: sub, agents: [helper] }] }],
    loose: [loose],
  });
});

test('the team network links agents to their superiors and to the agents they work with', () => {
  const members = [sub, helper].map(({ id }) => ({ agentId: id, role: 'member' as const, muted: false }));
  const { nodes, links } = teamNetwork({
    agents,
    departments: [work, books],
    chats: [aChat({ type: 'group', group: aRound({ members }) })],
    projects: [aProject({ lead: sub.id, members: [helper.id, 'agt_gone'] })],
    tasks: [aTask({ delegatedBy: top.id, agentId: top.id })],
  });
  expect(nodes.map(({ id, dept, lead, depth }) => [id, dept, lead, depth])).toEqual([
    ['agt_ceo', undefined, false, 0],
    ['agt_top', 'arbeit', true, 1],
    ['agt_sub', 'arbeit', true, 2],
    ['agt_helper', 'arbeit', false, 3],
    ['agt_loose', undefined, false, 1],
  ]);
  expect(links.map(({ source, target, kind }) => `${source} ${kind} ${target}`)).toEqual([
    'agt_ceo reports agt_top',
    'agt_top reports agt_sub',
    'agt_sub reports agt_helper',
    'agt_ceo reports agt_loose',
    'agt_helper work agt_sub',
  ]);
  expect(links.at(-1)).toMatchObject({ weight: 2, rounds: 1, projects: 1, tasks: 0 });
});

test('circular departments and projects cause no endless loops', () => {
  const circle = [aDepartment({ id: 'a', parentId: 'b' }), aDepartment({ id: 'b', parentId: 'a' })];
  expect(rootDepartmentOf('a', circle)).toBe('b');
  const projects = [aProject({ id: 'p', parentId: 'q' }), aProject({ id: 'q', parentId: 'p' })];
  expect(projectAncestors(projects, 'p').map(({ id }) => id)).toEqual(['q', 'p']);
});

test('the state and sums of a project include its sub-projects', () => {
  const house = aProject({ path: 'haus', lastUsed: '2026-01-01' });
  const garden = aProject({ path: 'haus/garten', parentId: house.id, waiting: 1, lastUsed: '2026-02-01' });
  const housing = aProject({ path: 'hausbau', running: 1, pinned: true, lastUsed: null });
  const all = [house, garden, housing];
  expect(projectSubtree(all, house.id)).toEqual([house, garden]);
  const states = (...tasks: Task[]) => all.map((project) => projectSubtreeState(all, tasks, project));
  const blocked = aTask({ projectId: garden.id, status: 'blocked' });
  expect(states(blocked)).toEqual(['blocked', 'blocked', 'working']);
  expect(states(blocked, aTask({ projectId: house.id, status: 'waiting' }))).toEqual([
    ...['waiting', 'blocked', 'working'],
  ]);
  // Nothing waits for a person who has no tasks.
  expect(states()).toEqual([undefined, undefined, 'working']);
  expect(sortProjects(all)).toEqual([housing, garden, house]);
  expect(projectSums(all, house.id)).toEqual({ below: 1, running: 0, waiting: 1, monthlyCostEur: 0 });
});

test('nested folders of one person are no sub-projects', () => {
  const outer = aProject({ path: '/home/ada/code', location: 'external' });
  const inner = aProject({ path: '/home/ada/code/app', location: 'external', running: 1 });
  expect(projectSums([outer, inner], outer.id)).toMatchObject({ below: 0, running: 0 });
  expect(projectSubtree([outer, inner], outer.id)).toEqual([outer]);
});

test('the most urgent suggestions come first', () => {
  const input = { agents: [ceo], decisions: 3, tasks: [], projects: [], chats: [], monthEur: 0 };
  const labels = (fields: object, max?: number) =>
    suggestionChips({ ...input, ...fields }, max).map(({ label }) => label);
  const blocked = aTask({ status: 'blocked', title: 'Angebote für die Küche vergleichen' });
  expect(labels({ tasks: [blocked] })).toEqual([
    'Team aufstellen',
    '3 Entscheidungen klären',
    'Warum hängt „Angebote für die Küch…“?',
  ]);
  const now = Date.parse('2026-03-30T10:00:00.000Z');
  const recent = aTask({ updated: '2026-03-30T09:00:00.000Z' });
  expect(labels({ agents: [top], decisions: 1, tasks: [recent], monthEur: 5, now }, 9)).toEqual([
    'Was wartet auf mich?',
    'Aufgabe für Marta',
    'Welche Rolle fehlt noch?',
    'Kosten prüfen',
    'Was kann ich automatisieren?',
    'Team-Stand',
  ]);
});
