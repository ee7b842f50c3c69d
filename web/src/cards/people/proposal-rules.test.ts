/*
 * Checks the rules for what is sent when proposals are accepted, for a single agent and for a
 * team.
 */
import type { AgentProposal, DepartmentProposal } from '@norv/shared/records/agent';
import { expect, test } from 'vitest';
import { newDepartment, proposalChanges, teamRequest, withoutDepartment } from './proposal-rules.ts';

/**
 * Leaves out department, program, voice, visibility and incognito, so the tests can tell a missing
 * value from a chosen one.
 */
const LENA: AgentProposal = {
  name: 'Lena',
  role: 'Beantwortet Anfragen',
  description: '',
  level: 'L1',
  monthlyBudgetEur: 0,
  firstMessage: '',
};
const department = (key: string, name: string): DepartmentProposal => ({ key, name, parentId: null });

test('an unchanged proposal sends no changes, and an edited one all fields including both switches', () => {
  expect(proposalChanges(LENA, { ...LENA, department: null, incognito: false }, true)).toBeUndefined();
  // The proposal leaves the visibility open, and "private" is a member's default, so choosing it changes nothing.
  expect(proposalChanges(LENA, { ...LENA, visibility: 'private' }, false)).toBeUndefined();

  // Each entry is applied alone. "claude" and "private" look like defaults but count as changes
  // here, the latter because the third argument is true, unlike in the case above.
  const changes: Partial<AgentProposal>[] = [
    { name: 'Lea' },
    { department: 'dep_1' },
    { harness: 'claude' },
    { voiceWish: { gender: 'female' } },
    { visibility: 'private' },
    { incognito: true },
  ];
  for (const change of changes) {
    // `change` is spread last so that it overrides the two filled-in switches.
    expect(proposalChanges(LENA, { ...LENA, ...change }, true)).toEqual({
      ...LENA,
      visibility: 'norv',
      incognito: false,
      ...change,
    });
  }
});

test('no agent of a team refers to a department that is not created', () => {
  // "new:2" has a blank name and "new:3" isn't in the list, so both become null, while the
  // existing "dep_1" stays.
  const rows = ['new:1', 'new:2', 'new:3', 'dep_1', null].map((key) => ({
    proposal: { ...LENA, department: key },
    selected: true,
  }));
  const departments = [department('new:1', ' Marketing '), department('new:2', '  ')];
  const { proposals, departments: sent } = teamRequest(rows, departments);
  expect(proposals.map((proposal) => proposal.department)).toEqual(['new:1', null, null, 'dep_1', null]);
  expect(sent).toEqual([department('new:1', 'Marketing')]);
  expect(
    teamRequest(
      rows.map((row) => ({ ...row, selected: false })),
      departments,
    ).proposals,
  ).toEqual([]);

  // Only the row with the removed key loses its department.
  expect(withoutDepartment(rows, 'new:1').map(({ proposal }) => proposal.department)).toEqual([
    null,
    'new:2',
    'new:3',
    'dep_1',
    null,
  ]);
  // The number follows the highest one, 3 + 1 = 4. Counting the two entries would give "new:3"
  // again.
  expect(newDepartment([department('new:1', ''), department('new:3', '')]).key).toBe('new:4');
});
