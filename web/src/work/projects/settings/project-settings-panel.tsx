/*
 * Shows a project's settings as a column of cards. The fields in the first card collect edits in
 * `form` until the person saves, while the switch for inheriting writes to the server at once. The
 * folder card depends on the loaded details: until they arrive it shows a path made from the
 * project's record and offers neither copying nor editing. Which cards appear, and what the folder
 * card says, follows from the project's parent, location and device.
 */
import type { Project } from '@norv/shared/records/project';
import { useState } from 'react';
import { api } from '../../../client/api/index.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { Field, FieldGroup, Input } from '../../../ui/controls/field.tsx';
import { Select } from '../../../ui/controls/select.tsx';
import { Switch } from '../../../ui/controls/switch.tsx';
import { toast } from '../../../ui/layers/toast.tsx';
import { copyText } from '../../../widgets/copy.ts';
import { DepartmentPicker } from '../../../widgets/departments/department-picker.tsx';
import { CHANGED_ELSEWHERE } from '../../../widgets/forms/changed-elsewhere.ts';
import { useActions } from '../../../widgets/forms/use-actions.ts';
import { SectionCard } from '../../../widgets/page.tsx';
import { AgentMultiPicker } from '../../../widgets/pickers/agent-multi-picker.tsx';
import { AgentPicker } from '../../../widgets/pickers/agent-picker.tsx';
import { useProjectAgentIds } from '../../../widgets/pickers/project-agents.ts';
import { currentMachineName } from '../../../widgets/records/machine-name.ts';
import { ProjectGitSettings } from '../git/project-git-settings.tsx';
import type { LoadedDetails } from '../page/use-project-details.ts';
import { ProjectIcon } from '../project-icon.tsx';
import { GOAL_MAX, NAME_MAX, PROJECT_STATUS_LABELS } from '../records.ts';
import { ProjectFileEditor } from './project-file-editor.tsx';
import type { ProjectForm } from './use-project-form.ts';

/**
 * The order here is the order in the select. `as const` keeps the values as literal types, so that
 * they index the labels and a chosen one fits the form's status.
 */
const STATUSES = (['active', 'paused', 'done'] as const).map((value) => ({
  value,
  label: PROJECT_STATUS_LABELS[value],
}));

export interface ProjectSettingsPanelProps {
  project: Project;
  /**
   * Created by the caller and not in here, so that unsaved edits outlive the panel.
   */
  form: ProjectForm;
  details: LoadedDetails;
}

/**
 * A project without a parent has no briefing to inherit, so the switch is left out. The git
 * settings are shown only for a project with a `deviceId`.
 */
export function ProjectSettingsPanel({ project, form, details }: ProjectSettingsPanelProps) {
  return (
    <div className="grid grid-cols-[minmax(0,1fr)] gap-4">
      <HeaderFields project={project} form={form} />
      {project.parentId && <InheritCard project={project} />}
      <FolderCard project={project} details={details} />
      {project.deviceId && <ProjectGitSettings project={project} />}
    </div>
  );
}

function HeaderFields({ project, form }: Omit<ProjectSettingsPanelProps, 'details'>) {
  // Limits both pickers to the same agents. The picker of members also leaves out the lead, and
  // `chooseLead` takes a new lead off the members: with lead `a` and members `b c`, choosing `b`
  // leaves only `c` as a member, and `a` isn't added to them.
  const agentIds = useProjectAgentIds();
  // The save button covers the fields that go through `form`. The department isn't one of them:
  // its picker gets the project's id and the stored value, so choosing one doesn't enable the
  // button.
  return (
    <SectionCard
      title="Projekt"
      description="Alles hier steht im Kopf von PROJECT.md."
      footer={
        <>
          <Button variant="primary" disabled={!form.canSave} busy={form.isSaving} onClick={form.save}>
            Speichern
          </Button>
          {form.isChangedElsewhere && (
            <p role="status" className="self-center text-label text-waiting">
              {CHANGED_ELSEWHERE}
            </p>
          )}
        </>
      }
      bodyClassName="grid grid-cols-[minmax(0,1fr)] gap-4"
    >
      <Field label="Name">
        <Input
          maxLength={NAME_MAX}
          value={form.name}
          onChange={(event) => form.set({ name: event.target.value })}
        />
      </Field>
      <Field
        label="Status"
        hint="Hält nichts an: Aufträge und Routinen laufen auch in einem pausierten oder fertigen Projekt weiter."
      >
        <Select value={form.status} options={STATUSES} onChange={(status) => form.set({ status })} />
      </Field>
      <Field label="Ziel">
        <Input
          maxLength={GOAL_MAX}
          value={form.goal}
          onChange={(event) => form.set({ goal: event.target.value })}
        />
      </Field>
      <Field label="Leitung">
        <AgentPicker only={agentIds} value={form.lead} onChange={form.chooseLead} />
      </Field>
      <FieldGroup
        label="Mitglieder"
        hint="Jeder Agent darf im Projekt arbeiten. Die Leitung antwortet, wenn du im Überblick schreibst; Mitglieder stehen in der Auswahl oben."
      >
        <AgentMultiPicker
          only={agentIds}
          exclude={form.lead}
          selection={form.members}
          onChange={(members) => form.set({ members })}
        />
      </FieldGroup>
      <Field
        label="Abteilung"
        hint={`Gilt sofort. Ohne eigene erbt das Projekt die Abteilung ${project.parentId ? 'des Eltern-Projekts' : 'der Leitung'}.`}
      >
        <DepartmentPicker target={{ projectId: project.id }} value={project.departmentId} />
      </Field>
    </SectionCard>
  );
}

function InheritCard({ project }: { project: Project }) {
  const { isBusy, run } = useActions();
  /** The chosen value, shown until the project's record has it. */
  const [chosen, setChosen] = useState<boolean | null>(null);
  // The chosen value counts only while the request runs; afterwards the switch follows the record.
  // If `inherits` is true and the person turns it off, the switch shows false while busy, and true
  // again if the request fails. `chosen` therefore needs no reset.
  return (
    <SectionCard
      title="Briefing erben"
      description="Liest das Briefing der Eltern-Projekte mit (innen gewinnt)."
      action={
        <Switch
          label="Briefing erben"
          checked={isBusy && chosen !== null ? chosen : project.inherits}
          busy={isBusy}
          onChange={(inherits) => {
            // Set before `run`, because a value left from an earlier click would otherwise show as
            // soon as the card is busy.
            setChosen(inherits);
            void run('inherits', () => api.updateProject(project.id, { inherits }));
          }}
        />
      }
    />
  );
}

function FolderCard({ project, details: { data, reload } }: Omit<ProjectSettingsPanelProps, 'form'>) {
  // Before the details are there, this path is only for display. `copy` takes `data.folder`
  // directly, so the preliminary path doesn't reach the clipboard.
  const folder = data?.folder ?? `projects/${project.path}`;

  async function copy(): Promise<void> {
    // `copyText` reports whether it worked, and the toast appears only then. The check for `data`
    // matches the disabled button and also narrows the type.
    if (data && (await copyText(data.folder))) toast.success('Pfad kopiert');
  }

  return (
    <SectionCard
      title="Ordner"
      description={<span className="wrap-anywhere">{aboutFolder(project, data?.device ?? null)}</span>}
      action={
        data && (
          <ProjectFileEditor
            project={project}
            file="PROJECT.md"
            text={data.projectMd}
            label="PROJECT.md"
            done={reload}
          />
        )
      }
    >
      <div className="ui-row items-center gap-x-2.5 gap-y-1.5">
        <ProjectIcon project={project} className="flex-none text-text-3" />
        <code className="ui-row-text font-mono text-label wrap-anywhere">{folder}</code>
        <Button size="sm" disabled={!data} onClick={() => void copy()}>
          Kopieren
        </Button>
      </div>
    </SectionCard>
  );
}

/**
 * Explains where the files are and who writes to them, in three cases: a folder of Norvd, a
 * person's own folder without a device, and one on a device. The order matters, as `deviceId` is
 * looked at only for external projects.
 */
function aboutFolder(
  { location, deviceId, path }: Project,
  device: { name: string; online: boolean } | null,
): string {
  if (location !== 'external') {
    return 'Norvd-Ordner. Git-Verlauf pro Wurzelprojekt.';
  }
  if (!deviceId) {
    return `Eigener Ordner vom ${currentMachineName()}. Norvd committet hier nichts. Briefing und Gedächtnis liegen in .norv/, und Git lässt sie aus (mit „git add -f .norv“ nimmst du sie auf). Agent-Computer bekommen den Ordner gemountet.`;
  }
  // `device` is null until the details are loaded or when they name none. The text then speaks of
  // an unnamed device and doesn't call it offline, since its state isn't known. A device named
  // `Studio` with `online: false` gives “Eigener Ordner auf Studio (gerade nicht verbunden)”,
  // followed by the path.
  const name = device?.name ?? 'einem Gerät';
  const offline = device && !device.online ? ' (gerade nicht verbunden)' : '';
  return `Eigener Ordner auf ${name}${offline}: ${path}. Aufträge arbeiten im Spiegel auf dem Server (Pfad darunter); was sie ändern, schreibt Norvd danach in den Ordner zurück — ist das Gerät offline, beim nächsten Verbinden. Briefing und Gedächtnis liegen auf dem Server.`;
}
