import type { AgentProposal, AgentVisibility, DepartmentProposal } from '@norv/shared/records/agent';

/** The visibility of a proposed agent. When the proposal leaves it open, the default depends on who accepts. */
export function proposedVisibility({ visibility }: AgentProposal, isOwner: boolean): AgentVisibility {
  return visibility ?? (isOwner ? 'norv' : 'private');
}

/** The whole proposal with the person's edits, or undefined when nothing was changed. */
export function proposalChanges(
  proposed: AgentProposal,
  now: AgentProposal,
  isOwner: boolean,
): AgentProposal | undefined {
  const before = fieldsOf(proposed, isOwner);
  const after = fieldsOf(now, isOwner);
  return after.some((value, index) => value !== before[index]) ? acceptedAs(now, isOwner) : undefined;
}

/** The proposal with explicit values for both privacy switches, including untouched ones. */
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

/** One proposed agent of a team, with the person's edits. */
export interface TeamRow {
  proposal: AgentProposal;
  selected: boolean;
}

const PLACEHOLDER = 'new:';

/** An empty department with a unique placeholder as its key. */
export function newDepartment(others: readonly DepartmentProposal[]): DepartmentProposal {
  let number = others.length + 1;
  while (others.some(({ key }) => key === PLACEHOLDER + number)) number += 1;
  return { key: PLACEHOLDER + number, name: '', parentId: null };
}

/** Clears the department of all agents that belong to a removed one. */
export function withoutDepartment(rows: readonly TeamRow[], key: string): TeamRow[] {
  return rows.map((row) =>
    row.proposal.department === key ? { ...row, proposal: { ...row.proposal, department: null } } : row,
  );
}

/**
 * The request that creates a team: the selected agents and all departments with a name. Agents of an unnamed
 * department get none.
 */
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
