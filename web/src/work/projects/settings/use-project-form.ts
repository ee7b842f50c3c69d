import type { ProjectChanges } from '@norv/shared/api/projects';
import type { Project, ProjectStatus } from '@norv/shared/records/project';
import { api } from '../../../client/api/index.ts';
import { toast } from '../../../ui/layers/toast.tsx';
import { useEdits } from '../../../widgets/forms/use-edits.ts';

/** The fields of the project form. Lists of ids are joined with spaces, so that they can be compared as strings. */
interface ProjectFields {
  name: string;
  goal: string;
  status: ProjectStatus;
  lead: string;
  members: string;
}

export interface ProjectForm extends Omit<ProjectFields, 'members'> {
  members: readonly string[];
  canSave: boolean;
  isSaving: boolean;
  /** Somebody else has changed a field that the person is editing. */
  isChangedElsewhere: boolean;
  set(change: Partial<Omit<ProjectForm, 'members'>> & { members?: readonly string[] }): void;
  chooseLead(lead: string): void;
  save(): void;
}

function fieldsOf({ name, goal, status, lead, members }: Project): ProjectFields {
  return { name, goal, status, lead: lead ?? '', members: members.join(' ') };
}

function idsOf(members: string): string[] {
  return members.split(' ').filter(Boolean);
}

/**
 * The settings of a project with the person's edits. Call this above the panel that shows them, so that the edits are
 * kept when the panel closes.
 */
export function useProjectForm(project: Project): ProjectForm {
  const saved = fieldsOf(project);
  const { values, set, save, isChangedElsewhere, isSaving } = useEdits(saved);
  const members = idsOf(values.members);
  const name = values.name.trim();
  const isChanged =
    name !== saved.name ||
    values.goal.trim() !== saved.goal ||
    (['status', 'lead', 'members'] as const).some((key) => values[key] !== saved[key]);

  return {
    ...values,
    members,
    canSave: isChanged && name !== '',
    isSaving,
    isChangedElsewhere,
    set(change) {
      const { members: ids, ...fields } = change;
      for (const key of ['name', 'goal', 'status', 'lead'] as const) {
        if (fields[key] !== undefined) set(key, fields[key]);
      }
      if (ids) set('members', ids.join(' '));
    },
    chooseLead(lead) {
      set('lead', lead);
      if (members.includes(lead)) set('members', members.filter((id) => id !== lead).join(' '));
    },
    save() {
      void save(async (changed) => {
        const stored = fieldsOf(await api.updateProject(project.id, changesOf(changed)));
        toast.success('Gespeichert — steht jetzt in PROJECT.md');
        return stored;
      });
    },
  };
}

/** Returns only the changed fields, so that saving doesn't revert other fields that were changed meanwhile. */
function changesOf({ name, goal, status, lead, members }: Partial<ProjectFields>): ProjectChanges {
  return {
    ...(name !== undefined && { name: name.trim() }),
    ...(goal !== undefined && { goal: goal.trim() }),
    ...(status !== undefined && { status }),
    ...(lead !== undefined && { lead: lead || null }),
    ...(members !== undefined && { members: idsOf(members) }),
  };
}
