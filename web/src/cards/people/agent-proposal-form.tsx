/*
 * Edits a proposed agent without holding any state of its own. Each field shows the value from
 * `proposal` and reports just its own key through `onChange`, so the caller has to merge that
 * change and pass the result back in. Values go out as typed, without trimming or checks.
 */
import { HARNESS_LIST } from '@norv/shared/harness';
import type { AgentProposal } from '@norv/shared/records/agent';
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { Select } from '../../ui/controls/select.tsx';
import { ProposalDepartmentSelect } from './department-choice.tsx';
import { LevelSelect } from './level-select.tsx';

/**
 * Built once when the module loads, as the list of programs doesn't depend on the proposal.
 */
const HARNESS_OPTIONS = HARNESS_LIST.map(({ id, name, provider }) => ({
  value: id,
  label: (
    <>
      {name} <span className="text-text-3">· {provider}</span>
    </>
  ),
}));

export interface AgentProposalFormProps {
  proposal: AgentProposal;
  /**
   * Receives one field at a time, such as `{ role: 'Texterin' }`. A caller that replaced the
   * proposal with it, rather than merging, would lose the other fields.
   */
  onChange: (change: Partial<AgentProposal>) => void;
}

/** The form with all editable fields of a proposed agent. */
export function AgentProposalForm({ proposal, onChange }: AgentProposalFormProps) {
  // A proposal without a program shows "claude" in the select, but the proposal itself stays unset
  // until the person picks something. That matters on accepting, because an explicit "claude"
  // counts as a change while a missing value doesn't.
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      <Field label="Name">
        <Input autoFocus value={proposal.name} onChange={(event) => onChange({ name: event.target.value })} />
      </Field>
      <Field label="Rolle">
        <Input value={proposal.role} onChange={(event) => onChange({ role: event.target.value })} />
      </Field>
      <Field label="Stellenbeschreibung">
        <Textarea
          code
          rows={6}
          maxRows={18}
          value={proposal.description}
          onChange={(event) => onChange({ description: event.target.value })}
        />
      </Field>
      <Field label="Abteilung">
        <ProposalDepartmentSelect
          size="md"
          value={proposal.department}
          onChange={(department) => onChange({ department })}
        />
      </Field>
      <div className="grid gap-3 sm:grid-cols-2">
        <Field label="Stufe">
          <LevelSelect value={proposal.level} onChange={(level) => onChange({ level })} />
        </Field>
        <Field label="KI-Programm">
          <Select
            value={proposal.harness ?? 'claude'}
            onChange={(harness) => onChange({ harness })}
            options={HARNESS_OPTIONS}
          />
        </Field>
      </div>
      <Field label="Erster Auftrag (optional)">
        <Input
          value={proposal.firstMessage}
          onChange={(event) => onChange({ firstMessage: event.target.value })}
        />
      </Field>
    </div>
  );
}
