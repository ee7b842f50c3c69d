/*
 * Checks the organisation chart, the network graph and the search for the top-level department
 * against one small team. The agents and departments below are shared by the tests, so changing
 * one of them shifts several expectations.
 */
import { expect, test } from 'vitest';
import { aChat, aDepartment, anAgent, aProject, aRound, aTask } from '../../../../test/fakes/records.ts';
import { rootDepartmentOf, teamNetwork, teamTree } from './team.ts';

const ceo = anAgent({ id: 'agt_ceo' });
const top = anAgent({ id: 'agt_top', departmentId: 'arbeit' });
const sub = anAgent({ id: 'agt_sub', departmentId: 'buecher' });
const helper = anAgent({ id: 'agt_helper', departmentId: 'buecher' });
/**
 * No department has this id, so the agent ends up in `loose` and reports directly to the CEO.
 */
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
  // The round and the project both pair `sub` with `helper`. The unknown member is dropped, and
  // the task links nobody because both of its ends are the same agent.
  const { nodes, links } = teamNetwork({
    agents,
    departments: [work, books],
    chats: [aChat({ type: 'group', group: aRound({ members }) })],
    projects: [aProject({ lead: sub.id, members: [helper.id, 'agt_gone'] })],
    tasks: [aTask({ delegatedBy: top.id, agentId: top.id })],
  });
  // The third column is the top-level department, so `buecher` shows up as `arbeit`. The helper
  // has depth 3: `sub`, `top` and the CEO are above it.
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
  // One shared round plus one shared project make the weight 2.
  expect(links.at(-1)).toMatchObject({ weight: 2, rounds: 1, projects: 1, tasks: 0 });
});

test('circular departments cause no endless loop', () => {
  // From `a` the walk reaches `b`, finds `a` already visited and stops, so `b` is the result.
  const circle = [aDepartment({ id: 'a', parentId: 'b' }), aDepartment({ id: 'b', parentId: 'a' })];
  expect(rootDepartmentOf('a', circle)).toBe('b');
});
