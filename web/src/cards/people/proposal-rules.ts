import type { AgentProposal, AgentVisibility, DepartmentProposal } from '@norv/shared/records/agent';

/** Who will see a proposed agent. What the proposal leaves open depends on who accepts it. */
export function proposedVisibility({ visibility }: AgentProposal, isOwner: boolean): AgentVisibility {
  return visibility ?? (isOwner ? 'norv' : 'private');
}

/** The whole proposal as the person has it now, or nothing when they left it as it came. */
export function proposalChanges(
  proposed: AgentProposal,
  now: AgentProposal,
  isOwner: boolean,
): AgentProposal | undefined {
  const before = fieldsOf(proposed, isOwner);
  const after = fieldsOf(now, isOwner);
  return after.some((value, index) => value !== before[index]) ? acceptedAs(now, isOwner) : undefined;
}

/** With the switches as they stand, also those that nobody has touched. */
export function acceptedAs(proposal: AgentProposal, isOwner: boolean): AgentProposal {
  return {
    ...proposal,
    visibility: proposedVisibility(proposal, isOwner),
    incognito: proposal.incognito ?? false,
  };
}

function fieldsOf(proposal: AgentProposal, isOwner: boolean): unknown[] {
  return [
    proposal.name,
    proposal.role,
    proposal.description,
    proposal.department ?? null,
    proposal.level,
    proposal.harness,
    proposal.firstMessage,
    JSON.stringify(proposal.voiceWish ?? {}),
    proposedVisibility(proposal, isOwner),
    proposal.incognito ?? false,
  ];
}

/** One proposed agent of a team, as the person has it now. */
export interface TeamRow {
  proposal: AgentProposal;
  selected: boolean;
}

const PLACEHOLDER = 'new:';

/** A department to fill in, under a placeholder that no other one has. */
export function newDepartment(others: readonly DepartmentProposal[]): DepartmentProposal {
  let number = others.length + 1;
  while (others.some(({ key }) => key === PLACEHOLDER + number)) number += 1;
  return { key: PLACEHOLDER + number, name: '', parentId: null };
}

/** Takes the rows out of a department that is no longer proposed. */
export function withoutDepartment(rows: readonly TeamRow[], key: string): TeamRow[] {
  return rows.map((row) =>
    row.proposal.department === key ? { ...row, proposal: { ...row.proposal, department: null } } : row,
  );
}

/** The selected agents and the departments that have a name. No agent points to one that isn't created. */
export function teamRequest(
  rows: readonly TeamRow[],
  departments: readonly DepartmentProposal[],
): { proposals: AgentProposal[]; departments: DepartmentProposal[] } {
  const named = departments
    .map((department) => ({ ...department, name: department.name.trim() }))
    .filter(({ name }) => name !== '');
  const isMissing = (key: string | null | undefined) =>
    key?.startsWith(PLACEHOLDER) && !named.some((department) => department.key === key);
  const proposals = rows
    .filter(({ selected }) => selected)
    .map(({ proposal }) => (isMissing(proposal.department) ? { ...proposal, department: null } : proposal));
  return { proposals, departments: named };
}
