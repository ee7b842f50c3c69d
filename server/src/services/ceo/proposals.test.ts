/*
 * Checks how loosely formed answers and lists become agent proposals, departments, setting changes
 * and facts, and how these are turned into a team, a card and a summary. The functions are called
 * directly with plain values, without a store or a model. Most cases put valid and faulty entries
 * into one input, so they also show that a faulty entry is dropped without losing its neighbours.
 * The fixtures below are only read, so the tests don't depend on their order.
 */
import type { AgentProposal } from '@norv/shared/records/agent';
import type { Department } from '@norv/shared/records/project';
import { expect, test } from 'vitest';
import {
  normalizeTeam,
  parseConcierge,
  proposalCard,
  readDepartmentList,
  readProposalList,
  teamSummary,
  withExistingDepartment,
} from './proposals.ts';

/**
 * Ids and names differ on purpose in the matching tests, so a match by id can be told from one by
 * name. Messen lies below Werbung and therefore can't be the parent of a new department.
 */
const existing: Department[] = [
  { id: 'marketing', name: 'Werbung', symbol: 'folder', parentId: null },
  { id: 'events', name: 'Messen', symbol: 'folder', parentId: 'marketing' },
  { id: 'b2b', name: 'Firmen', symbol: 'folder', parentId: null },
];

/**
 * Goes through readProposalList to get the real defaults. Without an argument, the proposal has no
 * department key at all.
 */
function agent(department?: string): AgentProposal {
  const proposal = readProposalList([{ name: 'Ida', role: 'Schreibt', department }])[0];
  return proposal!;
}

test('the JSON answer is found inside other text, and a text without JSON is used as the response', () => {
  const answer = parseConcierge(
    'Gern!\n{"response": " Hallo ", "agent_proposal": {"name": "Ida", "role": "Schreibt"}}\nBis dann',
  );
  expect(answer.response).toBe('Hallo');
  expect(answer.proposals.map((proposal) => proposal.name)).toEqual(['Ida']);
  // Each text fails at a different point: the first has braces but no valid JSON, the second has
  // no braces, and in the third the last closing brace (index 0) comes before the first opening
  // one (index 11).
  for (const text of ['Nur {kaputt} ', 'ohne Klammern', '} verkehrt {']) {
    expect(parseConcierge(text)).toEqual({
      response: text.trim(),
      proposals: [],
      departments: [],
      forwardTo: null,
      settingChanges: [],
      remember: [],
    });
  }
});

test('unknown fields and values of a proposed agent are dropped', () => {
  // The emoji takes two UTF-16 units, so the trimmed name has 41 and the limit of 40 falls inside
  // it; it is dropped whole. The blank department also removes leads, and private: true wins over
  // the visibility norv. An empty role is valid, but a missing one isn't.
  const { proposals } = parseConcierge({
    agent_proposals: [
      {
        name: `  ${'x'.repeat(39)}😀`,
        role: ' Schreibt ',
        level: 'l2',
        harness: 'claude',
        voice_wish: { age: 'ancient' },
        department: ' ',
        leads: true,
        private: true,
        visibility: 'norv',
        incognito: 'yes',
        monthly_budget_eur: 50,
      },
      { name: 'Ohne Rolle' },
      null,
      {
        name: 'Tim',
        role: '',
        level: 'L3',
        harness: 'codex',
        department: 'new:1',
        leads: true,
        first_message: 'Los',
      },
    ],
  });
  expect(proposals).toEqual([
    {
      name: 'x'.repeat(39),
      role: 'Schreibt',
      description: '',
      level: 'L1',
      monthlyBudgetEur: 0,
      firstMessage: '',
      visibility: 'private',
    },
    {
      name: 'Tim',
      role: '',
      description: '',
      level: 'L3',
      monthlyBudgetEur: 0,
      firstMessage: 'Los',
      harness: 'codex',
      department: 'new:1',
      leads: true,
    },
  ]);
});

test('the reception can change only the allowed fields', () => {
  // A blank agent drops its entire entry, and a null field counts as not given. Of the facts, the
  // blank one, null and the numbers are dropped; six remain, and the limit keeps five.
  const { settingChanges, remember, forwardTo } = parseConcierge({
    setting_changes: [
      { agent: ' ', name: 'Niemand' },
      { agent: ' Ida ', level: null, memory: 'x', computer_use: 'full', monthly_budget_eur: 1, role: 'Neu' },
    ],
    remember: [
      'Mag Tee',
      { fact: ' ' },
      { fact: 'Hat Hund', rationale: 'gesagt' },
      null,
      1,
      2,
      3,
      'a',
      'b',
      'c',
      'd',
    ],
    forward_to: ` ${'y'.repeat(50)}`,
  });
  expect(settingChanges).toEqual([{ agent: 'Ida', fields: { role: 'Neu' } }]);
  expect(remember).toHaveLength(5);
  expect(remember[1]).toEqual({ fact: 'Hat Hund', rationale: 'gesagt' });
  expect(forwardTo).toHaveLength(40);
});

test('lists are limited to the size of a card', () => {
  // The two entries without a role are removed before the limit applies. Of the 13 valid ones, A2
  // to A13 are kept and A14 is cut.
  const items = Array.from({ length: 15 }, (_, n) => (n < 2 ? { name: 'x' } : { name: `A${n}`, role: 'r' }));
  expect(parseConcierge({ agent_proposals: items }).proposals.map((one) => one.name)).toEqual(
    Array.from({ length: 12 }, (_, n) => `A${n + 2}`),
  );
  expect(readDepartmentList(Array.from({ length: 10 }, (_, n) => ({ name: `D${n}` })))).toHaveLength(8);
  expect(readDepartmentList('nichts')).toEqual([]);
  expect(() => readProposalList({})).toThrow('proposals muss eine Liste sein');
});

test('each proposed department has a key of its own', () => {
  // The number in a key starts at the count of accepted departments plus one, so the blank entry
  // doesn't count. For C it starts at 3, but m:3 is taken by A, which leads to m:4. E starts at 5.
  const keys = readDepartmentList([
    { name: 'A', key: 'm:3' },
    { name: ' ' },
    { name: 'B', key: 'm' },
    { name: 'C', key: 'm' },
    { name: 'D' },
    { name: 'E', key: 'm' },
  ]).map((department) => department.key);
  expect(keys).toEqual(['m:3', 'm', 'm:4', 'new:4', 'm:5']);
});

test('the departments of a proposed team are matched with existing ones', () => {
  // The second department uses the existing id marketing as its own key. The proposal's key wins,
  // so the agent with marketing goes to new:1, not to Werbung. Reisen loses its parent, because
  // events isn't at the top level.
  const team = normalizeTeam(
    [agent('x'), agent('FIRMEN'), agent('marketing'), agent('nirgends'), agent('kurse')],
    [
      { key: 'x', name: ' werbung', parentId: null },
      { key: 'marketing', name: 'Kurse', parentId: 'WERBUNG' },
      { key: 'y', name: 'Reisen', parentId: 'events' },
    ],
    existing,
  );
  expect(team.proposals.map((proposal) => proposal.department)).toEqual([
    'marketing',
    'b2b',
    'new:1',
    undefined,
    'new:1',
  ]);
  expect(team.departments).toEqual([
    { key: 'new:1', name: 'Kurse', parentId: 'marketing' },
    { key: 'new:2', name: 'Reisen', parentId: null },
  ]);
  // For a single agent only the id counts: the name Werbung is removed although that department
  // exists.
  expect(withExistingDepartment(agent('Werbung'), existing)).not.toHaveProperty('department');
  expect(withExistingDepartment(agent('b2b'), existing).department).toBe('b2b');
});

test('the card fits the number of agents and new departments', () => {
  const department = { key: 'new:1', name: 'Kurse', parentId: null };
  // The optional chaining turns the null for an empty team into undefined. Only one agent without
  // new departments gets the simple card.
  const type = (agents: number, departments: number) =>
    proposalCard({ proposals: Array(agents).fill(agent()), departments: Array(departments).fill(department) })
      ?.type;
  expect([type(0, 0), type(1, 0), type(1, 1), type(0, 1), type(2, 0)]).toEqual([
    undefined,
    'agent-proposal',
    'team-proposal',
    'team-proposal',
    'team-proposal',
  ]);
});

// The ending changes with the position: "neuen" after "in", "neue" when the departments stand
// alone. Without agents, zero departments are still spelled out.
test.each([
  [3, 2, '3 Agenten in 2 neuen Abteilungen'],
  [1, 1, '1 Agent in 1 neuen Abteilung'],
  [1, 0, '1 Agent'],
  [0, 1, '1 neue Abteilung'],
  [0, 0, '0 neue Abteilungen'],
])('%i and %i read "%s"', (agents, departments, text) => {
  expect(teamSummary(agents, departments)).toBe(text);
});
