/*
 * Lays out a proposal for reading and leaves out what has nothing to say. While the proposal is
 * open, the department is a select and the rights of the level are explained, and a choice travels
 * up through `onChange` and comes back as a new `proposal`. Once it is decided, the same facts
 * stand there as plain text. The created agent, if there is one, only affects the avatar.
 */
import { levelRights } from '@norv/shared/approvals/levels';
import { HARNESSES } from '@norv/shared/harness';
import type { Agent, AgentProposal } from '@norv/shared/records/agent';
import { departmentPath } from '@norv/shared/team/departments';
import type { ReactNode } from 'react';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { HarnessLogo } from '../../widgets/harness/logo.tsx';
import { MarkdownView } from '../../widgets/markdown/markdown-view.tsx';
import { ProposedVoice } from '../../widgets/voices/proposed-voice.tsx';
import { ClampedContent } from '../clamped-content.tsx';
import { ProposalDepartmentSelect } from './department-choice.tsx';
import { levelText } from './level-select.tsx';
import { ProposedAgentAvatar } from './parts.tsx';

export interface AgentProposalViewProps {
  proposal: AgentProposal;
  /** The agent that was created from the proposal. */
  agent: Agent | undefined;
  /** The proposal is open, so department and voice can be chosen here. */
  open: boolean;
  /**
   * The view reports only `department` and `voiceWish`. The other fields are changed in the form.
   */
  onChange: (change: Partial<AgentProposal>) => void;
}

/** Shows a proposed agent like a short job advertisement. */
export function AgentProposalView({ proposal, agent, open, onChange }: AgentProposalViewProps) {
  const { name, role, description, level, department, harness, firstMessage } = proposal;
  // Serves two purposes: it decides whether the department row is worth showing, and it supplies
  // the names for the path of a decided proposal.
  const departments = useDepartments();
  // Each optional part has its own condition. The department row is dropped only if no departments
  // exist and the proposal names none, so an empty list with "dep_1" still shows it. The program
  // is mentioned only if it isn't "claude", which treats a missing one like the form does. A first
  // message of nothing but spaces is left out, but any other is quoted untrimmed.
  return (
    <>
      <div className="flex items-center gap-3">
        <ProposedAgentAvatar name={name} agent={agent} size="lg" />
        <div className="min-w-0">
          <p className="text-read/5 font-semibold wrap-anywhere">{name}</p>
          <p title={role} className="truncate text-text-2">
            {role}
          </p>
        </div>
      </div>
      {description && (
        <ClampedContent maxHeight="7rem" more="Ganze Stellenbeschreibung" less="Weniger">
          <MarkdownView text={description} />
        </ClampedContent>
      )}
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] items-baseline gap-x-4 gap-y-2">
        <Fact label="Vertrauensstufe">
          <p className="font-medium">{levelText(level)}</p>
          {open && <p className="text-label text-pretty text-text-3">{levelRights(level)}</p>}
        </Fact>
        {(departments.length > 0 || department) && (
          <Fact label="Abteilung">
            {open ? (
              <ProposalDepartmentSelect
                value={department}
                onChange={(next) => onChange({ department: next })}
                className="w-auto max-w-full"
              />
            ) : (
              <p className="font-medium">{departmentPath(department, departments)}</p>
            )}
          </Fact>
        )}
      </dl>
      {harness && harness !== 'claude' && (
        <p className="flex items-center gap-2 text-text-2">
          <HarnessLogo harness={harness} size="sm" />
          <span>
            Arbeitet mit <span className="font-medium text-text">{HARNESSES[harness].name}</span> ·{' '}
            {HARNESSES[harness].provider}
          </span>
        </p>
      )}
      <ProposedVoice
        name={name}
        role={role}
        wish={proposal.voiceWish}
        open={open}
        onWish={(voiceWish) => onChange({ voiceWish })}
      />
      {firstMessage.trim() && (
        <p className="rounded-control bg-quiet px-3 py-2 text-pretty wrap-anywhere">
          <span className="text-text-3">Erste Aufgabe:</span> „{firstMessage}“
        </p>
      )}
    </>
  );
}

/**
 * One row of the `dl` above. The pair comes in a fragment because the `dl` is a grid with two
 * columns: a wrapping element would become a single cell, and label and value would no longer line
 * up.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-text-3">{label}</dt>
      <dd className="min-w-0">{children}</dd>
    </>
  );
}
