/*
 * Checks the department rules against one small set of departments, agents and projects, which the
 * tests only read. The expected ids follow from chains: a project leads to its parent or lead, the
 * lead to a department, and a sub-department to its root. Gaps in these chains, such as a missing
 * parent, a cycle or a deleted department, are part of the data, so changing one entry can shift
 * the expectations of several tests.
 */
import { expect, test } from 'vitest';
import {
  activeFilter,
  chatDepartmentId,
  departmentLead,
  departmentLeadCandidates,
  departmentMatches,
  departmentOptions,
  departmentPath,
  departmentScope,
  departmentTree,
  inheritedDepartmentId,
  needsYouDepartmentId,
  projectDepartmentId,
  validDepartmentFilter,
  validParentId,
} from './departments.ts';

/**
 * `work` names a lead who belongs to `home`, and the parent of `lost` doesn't exist. `books`
 * stands before its root, so the order that `departmentOptions` returns differs from the input.
 */
const departments = [
  { id: 'books', name: 'Bücher', parentId: 'work', leadId: 'ida' },
  { id: 'work', name: 'Arbeit', parentId: null, leadId: 'moved' },
  { id: 'home', name: 'Privat', parentId: null },
  { id: 'lost', name: 'Verwaist', parentId: 'gone' },
];
const agents = [
  { id: 'ida', departmentId: 'books' },
  { id: 'moved', departmentId: 'home' },
  { id: 'agt_ceo', departmentId: 'home' },
  { id: 'quiet', departmentId: 'home', visibility: 'private' },
  { id: 'free', departmentId: null },
  { id: 'stale', departmentId: 'deleted' },
];
const project = (
  id: string,
  parentId: string | null,
  lead: string | null,
  departmentId: string | null = null,
) => ({ id, parentId, lead, departmentId });
/**
 * `ring-a` and `ring-b` are each other's parent. The walk stops at the first id it has already
 * visited and returns null, although `ida` leads both.
 */
const projects = [
  project('own', null, 'ida', 'home'),
  project('led', null, 'ida'),
  project('under-led', 'led', 'moved'),
  project('orphan', 'nowhere', 'ida'),
  project('ring-a', 'ring-b', 'ida'),
  project('ring-b', 'ring-a', 'ida'),
  project('nobody', null, null),
];

// `under-led` has no department of its own, so the walk goes on to `led`, whose lead `ida` is in
// `books`. Its own lead `moved` would give `home`.
test.each([
  ['own', 'home'],
  ['led', 'books'],
  ['under-led', 'books'],
  ['orphan', null],
  ['ring-a', null],
  ['nobody', null],
  ['unknown', null],
])('project %s belongs to %s', (id, expected) => {
  expect(projectDepartmentId(id, projects, agents)).toBe(expected);
});

// The type `norv` is checked before the project, so `own` doesn't count there.
test.each([
  [{ type: 'norv', agentId: 'agt_ceo', projectId: 'own' }, null],
  [{ type: 'direct', agentId: 'ida', projectId: 'own' }, 'home'],
  [{ type: 'direct', agentId: 'ida', projectId: null }, 'books'],
  [{ type: 'group', agentId: null, projectId: null, group: { leadId: 'moved' } }, 'home'],
  [{ type: 'group', agentId: null, projectId: null, group: { leadId: null } }, null],
])('chat %j belongs to %s', (chat, expected) => {
  expect(chatDepartmentId(chat, agents, projects)).toBe(expected);
});

test('an open decision has the department of its task or, without one, of its chat', () => {
  const context = {
    chats: [{ id: 'c', type: 'direct', agentId: 'ida', projectId: null }],
    tasks: [{ id: 't', agentId: 'moved', projectId: null }],
    agents,
    projects,
  };
  expect(needsYouDepartmentId({ chatId: 'c', taskId: 't' }, context)).toBe('home');
  // Task `gone` isn't in the list, so the chat decides: its agent `ida` is in `books`.
  expect(needsYouDepartmentId({ chatId: 'c', taskId: 'gone' }, context)).toBe('books');
  expect(needsYouDepartmentId({ chatId: 'gone', taskId: null }, context)).toBeNull();
});

test('a proposed project with a parent inherits from it and not from its lead', () => {
  expect(inheritedDepartmentId({ parentId: 'own', lead: 'ida' }, projects, agents)).toBe('home');
  expect(inheritedDepartmentId({ parentId: null, lead: 'ida' }, projects, agents)).toBe('books');
});

test('a lead counts only in its department, and the CEO and private agents are no candidates', () => {
  expect(departmentLead(departments[0], agents)?.id).toBe('ida');
  expect(departmentLead(departments[1], agents)).toBeNull();
  expect(departmentLeadCandidates('home', agents).map((agent) => agent.id)).toEqual(['moved']);
});

test('sub-departments follow their root, and those without an existing parent come last', () => {
  // `lost` is neither a root nor a child of one, so the tree omits it and the options append it.
  expect(departmentOptions(departments).map((one) => one.id)).toEqual(['work', 'books', 'home', 'lost']);
  expect(departmentTree(departments).map((one) => [one.root.id, one.children.length])).toEqual([
    ['work', 1],
    ['home', 0],
  ]);
  expect(['books', 'lost', 'unknown', null].map((id) => departmentPath(id, departments))).toEqual([
    'Arbeit › Bücher',
    'Verwaist',
    'Ohne Abteilung',
    'Ohne Abteilung',
  ]);
  expect(['work', 'books', 'unknown'].map((id) => validParentId(id, departments))).toEqual([
    'work',
    null,
    null,
  ]);
});

test.each([
  ['all', [true, true, true, true]],
  ['none', [false, false, true, true]],
  ['work', [true, true, false, false]],
  ['books', [false, true, false, false]],
])('the filter %s', (filter, expected) => {
  const ids = ['work', 'books', 'deleted', null];
  expect(ids.map((id) => departmentMatches(id, filter, departments))).toEqual(expected);
});

test('a stored filter applies as long as its department exists', () => {
  // `books` exists but is no root, so this filter falls back to `all`, while
  // `validDepartmentFilter` keeps it.
  expect(['books', 'work', 'none', 'deleted'].map((one) => activeFilter(one, departments))).toEqual([
    'all',
    'work',
    'none',
    'all',
  ]);
  expect(['books', 'none', 'deleted', 7, null].map((one) => validDepartmentFilter(one, departments))).toEqual(
    ['books', 'none', 'all', 'all', 'all'],
  );
  expect(validDepartmentFilter('none', [])).toBe('all');
});

test('a filter is converted into the ids for a query', () => {
  expect(departmentScope('all', departments, agents, projects)).toBeNull();
  expect(departmentScope('work', departments, agents, projects)).toEqual({
    projectIds: ['led', 'under-led'],
    agentIds: ['ida'],
    negate: false,
  });
  // With `negate`, the lists hold what has an existing department, and the query takes the rest.
  // `free` and `stale` are absent from them and therefore match `none`.
  expect(departmentScope('none', departments, agents, projects)).toEqual({
    projectIds: ['own', 'led', 'under-led'],
    agentIds: ['ida', 'moved', 'agt_ceo', 'quiet'],
    negate: true,
  });
});
