/*
 * Renders the fields for editing a proposed project. It keeps no state: values come from edits,
 * and changes go back as partial objects for the card to merge. The department has its own props
 * because it can also be chosen while the form is closed. Lead and members depend on each other,
 * and the form keeps the lead out of the member list.
 */
import { Field, Input, Textarea } from '../../ui/controls/field.tsx';
import { useDepartments } from '../../widgets/departments/departments.tsx';
import { AgentMultiPicker } from '../../widgets/pickers/agent-multi-picker.tsx';
import { AgentPicker } from '../../widgets/pickers/agent-picker.tsx';
import { useProjectAgentIds } from '../../widgets/pickers/project-agents.ts';
import { ProjectPicker } from '../../widgets/pickers/project-picker.tsx';
import { ProjectDepartmentSelect } from './project-department-select.tsx';

/** The edited fields. An empty id means none. */
interface ProjectEdits {
  name: string;
  goal: string;
  parentId: string;
  lead: string;
  /**
   * Doesn't include the lead: choosing a lead removes that agent here, and the picker excludes it.
   * With members a and b, choosing b as lead leaves a. Switching the lead to c afterwards doesn't
   * bring b back.
   */
  members: string[];
  briefing: string;
  kickoff: string;
}

export interface ProjectProposalFormProps {
  edits: ProjectEdits;
  /**
   * A change of lead sends lead and members in one call, so the two never disagree in between.
   */
  onChange: (part: Partial<ProjectEdits>) => void;
  /**
   * Null means that the project inherits its department.
   */
  departmentId: string | null;
  onDepartment: (departmentId: string | null) => void;
  /**
   * Worked out by the card from the edited parent and lead, so it changes along with those two
   * fields.
   */
  inherited: string | null;
}

export function ProjectProposalForm(props: ProjectProposalFormProps) {
  const { edits, onChange, departmentId, onDepartment, inherited } = props;
  const { members } = edits;
  // Used only to hide the department field when there is nothing to choose from.
  const departments = useDepartments();
  // Limits the pickers for the lead and the members to the same agents.
  const agentIds = useProjectAgentIds();
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-3">
      <Field label="Name">
        <Input
          maxLength={60}
          value={edits.name}
          onChange={(event) => onChange({ name: event.target.value })}
        />
      </Field>
      <Field label="Ziel">
        <Textarea
          rows={2}
          maxLength={300}
          value={edits.goal}
          onChange={(event) => onChange({ goal: event.target.value })}
        />
      </Field>
      <Field label="Liegt in">
        <ProjectPicker value={edits.parentId} onChange={(parentId) => onChange({ parentId })} />
      </Field>
      <Field label="Leitung">
        <AgentPicker
          only={agentIds}
          value={edits.lead}
          onChange={(lead) => onChange({ lead, members: members.filter((id) => id !== lead) })}
        />
      </Field>
      {departments.length > 0 && (
        <Field label="Abteilung">
          <ProjectDepartmentSelect
            size="md"
            value={departmentId}
            onChange={onDepartment}
            inherited={inherited}
          />
        </Field>
      )}
      <div className="ui-field">
        <span className="ui-field-label">Mitglieder</span>
        <AgentMultiPicker
          only={agentIds}
          selection={members}
          onChange={(next) => onChange({ members: next })}
          exclude={edits.lead}
        />
      </div>
      <Field label="Briefing (Markdown, leer = Vorlage)">
        <Textarea
          code
          rows={5}
          value={edits.briefing}
          onChange={(event) => onChange({ briefing: event.target.value })}
        />
      </Field>
      <Field label="Erste Nachricht im Projekt-Chat (leer = leerer Chat)">
        <Textarea value={edits.kickoff} onChange={(event) => onChange({ kickoff: event.target.value })} />
      </Field>
    </div>
  );
}
