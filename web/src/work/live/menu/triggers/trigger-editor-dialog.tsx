/*
 * Lets a person create or change a trigger through one flat form that has the fields of every
 * kind. `triggerForm` fills it from the stored trigger, `OccasionFields` shows the part that fits
 * the chosen kind, and `triggerOf` turns it back into a rule on each render. A null result
 * disables saving in `RuleDialog`, which calls `save` and closes only after it succeeds. The
 * fields are controlled and report partial changes, which the dialog merges into its single state.
 */
import type { TriggerRule } from '@norv/shared/api/live-artifacts';
import type { LiveRuleWhen, LiveSchema, LiveTriggerKind, LiveTriggerState } from '@norv/shared/records/live';
import type { Project } from '@norv/shared/records/project';
import { useMemo, useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { byId } from '../../../../client/lookup.ts';
import { emptyList, useAppStore } from '../../../../client/store.ts';
import { Combobox } from '../../../../ui/controls/combobox.tsx';
import { Field, Input, Textarea } from '../../../../ui/controls/field.tsx';
import { Select } from '../../../../ui/controls/select.tsx';
import { FolderIcon } from '../../../../ui/icons.ts';
import { AgentPicker } from '../../../../widgets/pickers/agent-picker.tsx';
import { useLiveScope } from '../../scope.ts';
import { RuleDialog } from '../rule-dialog.tsx';
import { ConditionFields } from './condition-fields.tsx';
import { DatasetField } from './dataset-field.tsx';
import { type DatasetRuleForm, datasetRuleForm, datasetRuleWhen } from './dataset-rule.ts';
import { TRIGGER_KINDS } from './kinds.tsx';

/**
 * Also fills the form when the edited trigger is of another kind, so that switching it to a
 * schedule starts with a usable text.
 */
const FIRST_SCHEDULE = 'täglich 07:00';

/**
 * The fields of all kinds exist side by side. Switching from 'schedule' to 'task' and back
 * therefore keeps the typed schedule, and `triggerWhen` reads only what belongs to the current
 * kind.
 */
interface TriggerForm extends DatasetRuleForm {
  label: string;
  kind: LiveTriggerKind;
  schedule: string;
  /**
   * An empty string stands for any agent and is left out of the rule. `taskProject` works the same
   * way for projects.
   */
  taskAgent: string;
  taskProject: string;
  /**
   * The agent to wake. An empty string stands for the maintainer, and the rule then has no
   * `agent`.
   */
  agent: string;
  instruction: string;
}

/**
 * Builds the initial form. Without a trigger it is a schedule with empty texts. `kind` comes from
 * the trigger itself and not from `spec`, so a trigger without a `spec` keeps its kind while the
 * other fields get their defaults.
 */
function triggerForm(editing: LiveTriggerState | null): TriggerForm {
  const when = editing?.spec?.when;
  // `when` has a different shape for each kind, so the `in` check is needed before the task can be
  // read.
  const task = when && 'task' in when ? when.task : undefined;
  return {
    ...datasetRuleForm(when),
    label: editing?.spec?.label ?? '',
    kind: editing?.kind ?? 'schedule',
    schedule: when && 'schedule' in when ? when.schedule : FIRST_SCHEDULE,
    taskAgent: task?.agent ?? '',
    taskProject: task?.project ?? '',
    agent: editing?.spec?.agent ?? '',
    instruction: editing?.spec?.instruction ?? '',
  };
}

/** Converts the form to a trigger, or returns null while something is missing. */
function triggerOf(form: TriggerForm, schema: LiveSchema | null | undefined): TriggerRule | null {
  // Trimming comes before the checks, so an instruction of nothing but spaces counts as missing. A
  // blank label is allowed and is simply left out.
  const label = form.label.trim();
  const instruction = form.instruction.trim();
  const when = triggerWhen(form, schema);
  if (!instruction || !when) return null;
  // Spreading an empty string adds no property. A blank label and no chosen agent thus give just
  // `when` and `instruction`, rather than keys with empty values.
  return { ...(label && { label }), when, ...(form.agent && { agent: form.agent }), instruction };
}

/**
 * Builds only the condition that sets off the trigger. Null means that a required field is
 * missing, which can happen for a blank schedule and for the dataset kinds.
 */
function triggerWhen(form: TriggerForm, schema: LiveSchema | null | undefined): LiveRuleWhen | null {
  const { kind, taskAgent: agent, taskProject: project } = form;
  const schedule = form.schedule.trim();
  switch (kind) {
    case 'schedule':
      return schedule ? { schedule } : null;
    case 'task':
      // Never incomplete: with neither agent nor project the result is `{ task: {} }`, which
      // places no restriction on the task.
      return { task: { ...(agent && { agent }), ...(project && { project }) } };
    case 'webhook':
      return { webhook: true };
    default:
      // The cases above leave 'changed', 'condition' and 'red', the kinds that `datasetRuleWhen`
      // accepts. A further kind in the type would fail to compile here until it gets its own case.
      return datasetRuleWhen(kind, form, schema);
  }
}

export interface TriggerEditorDialogProps {
  /** The trigger to change, or null for a new one. */
  editing: LiveTriggerState | null;
  onClose: () => void;
}

/** The dialog to create or change a trigger, which wakes an agent. */
export function TriggerEditorDialog({ editing, onClose }: TriggerEditorDialogProps) {
  const { artifact, maintainerName = 'Pfleger' } = useLiveScope();
  // The initializer runs only on mount. A later change of `editing` neither overwrites what the
  // person typed nor loads another trigger; that takes a fresh mount.
  const [form, setForm] = useState(() => triggerForm(editing));
  // Merges into the latest state instead of the state of this render, so two changes in quick
  // succession don't undo each other.
  const change = (part: Partial<TriggerForm>) => setForm((old) => ({ ...old, ...part }));
  // Derived on each render and not stored, so the save button and the request use the same result.
  // It also follows `artifact.schema`: if the chosen dataset is no longer offered, the first
  // suitable one takes its place.
  const trigger = triggerOf(form, artifact.schema);

  // Errors are deliberately not caught, because `RuleDialog` has to see the rejection in order to
  // stay open with the input.
  async function save(): Promise<void> {
    // The button is already disabled without a trigger; this check also narrows the type for the
    // calls below.
    if (!trigger) return;
    // The trigger is addressed by `name`. The label can't serve for that, since this dialog can
    // change it.
    if (editing) await api.updateTrigger(artifact.id, editing.name, trigger);
    else await api.createTrigger(artifact.id, trigger);
  }

  return (
    <RuleDialog
      title={editing ? `Trigger „${editing.label}“ ändern` : 'Trigger anlegen'}
      description={`Wenn etwas passiert, weckt Norvd einen Agenten mit deiner Anweisung — im Kontext von „${artifact.title}“. Der Pfleger kann deine Trigger nicht ändern.`}
      isNew={!editing}
      canSave={trigger !== null}
      saved={editing ? 'Trigger geändert' : 'Trigger angelegt'}
      onSave={save}
      onClose={onClose}
    >
      <Field label="Name">
        <Input
          maxLength={60}
          placeholder="z. B. Morgenbericht"
          value={form.label}
          onChange={(event) => change({ label: event.target.value })}
        />
      </Field>
      <Field label="Wann">
        <Select
          value={form.kind}
          onChange={(kind) => change({ kind })}
          options={TRIGGER_KINDS.map(({ kind, label, icon: KindIcon }) => ({
            value: kind,
            label,
            icon: <KindIcon aria-hidden />,
          }))}
        />
      </Field>
      <OccasionFields form={form} schema={artifact.schema} onChange={change} />
      <Field
        label="Wer wird geweckt"
        hint={
          form.agent &&
          'Wirkt dann am Artefakt mit. Du legst den Trigger an — er gilt gleich als freigegeben.'
        }
      >
        <AgentPicker
          value={form.agent}
          onChange={(agent) => change({ agent })}
          emptyText={`Pfleger (${maintainerName})`}
        />
      </Field>
      <Field label="Anweisung">
        <Textarea
          rows={3}
          maxLength={1000}
          placeholder="z. B. Fasse die neuen Tickets zusammen und schreib mir, wenn etwas dringend ist."
          value={form.instruction}
          onChange={(event) => change({ instruction: event.target.value })}
        />
      </Field>
    </RuleDialog>
  );
}

interface OccasionFieldsProps {
  form: TriggerForm;
  schema: LiveSchema | null | undefined;
  onChange: (change: Partial<TriggerForm>) => void;
}

/**
 * Kinds without an entry get no hint under the dataset select. The condition has its own hint
 * below its fields.
 */
const DATASET_HINTS: Partial<Record<LiveTriggerKind, string>> = {
  red: 'Rot heißt: die Quelle meldet einen Fehler oder es kam länger als erwartet nichts Neues. Ausgelöst wird beim Wechsel nach rot.',
  changed:
    'Bei jeder echten Änderung — der Agent bekommt mit, was sich geändert hat. Was er selbst schreibt, weckt ihn nicht.',
};

/** The fields that are specific to the chosen kind of trigger. */
function OccasionFields({ form, schema, onChange }: OccasionFieldsProps) {
  const { kind } = form;
  if (kind === 'schedule') {
    return (
      <Field label="Zeitplan" hint="Wie bei Routinen, frühestens alle 15 Minuten. Jeder Lauf kostet Modell.">
        <Input
          code
          placeholder="z. B. täglich 07:00 · werktags 08:00 · alle 30min"
          value={form.schedule}
          onChange={(event) => onChange({ schedule: event.target.value })}
        />
      </Field>
    );
  }
  // Needs no `schema`, since a task trigger refers to agents and projects and not to datasets.
  if (kind === 'task') return <TaskFields form={form} onChange={onChange} />;
  if (kind === 'webhook') {
    return (
      <p className="text-ui text-pretty text-text-2">
        Löst aus, wenn jemand den Webhook dieses Artefakts aufruft — einrichten im Live-Menü unter „Webhook“.
        Der Inhalt kommt als Daten von außen mit, nie als Anweisung.
      </p>
    );
  }
  // The kinds that remain all refer to a dataset. Only 'condition' needs more than the choice of
  // one.
  return (
    <>
      <DatasetField
        kind={kind}
        schema={schema}
        value={form.dataset}
        onChange={(dataset) => onChange({ dataset })}
        hint={DATASET_HINTS[kind]}
      />
      {kind === 'condition' && (
        <ConditionFields
          form={form}
          onChange={onChange}
          hint="Löst aus, wenn die Bedingung wahr wird — nicht, solange sie wahr bleibt."
        />
      )}
    </>
  );
}

/**
 * The label for no restriction, used for the option, for its search and for the closed box. The
 * option's value is the empty string, so this word doesn't get into a rule.
 */
const ANY_PROJECT = 'egal';

function TaskFields({ form, onChange }: Omit<OccasionFieldsProps, 'schema'>) {
  // The shared empty list keeps its identity. A new `[]` in the selector would be a different
  // value each time and would make the memo below rebuild the options.
  const projects = useAppStore<readonly Project[]>(({ app }) => app?.projects ?? emptyList);
  const options = useMemo(
    () => [
      { value: '', keywords: ANY_PROJECT, label: ANY_PROJECT },
      ...projects.map(({ id, name, depth }) => ({
        value: id,
        keywords: name,
        label: name,
        icon: <FolderIcon aria-hidden />,
        level: depth,
      })),
    ],
    [projects],
  );
  // With no project found, the box gets the empty value and shows the text for any project.
  const project = byId(projects, form.taskProject);
  return (
    <div className="grid gap-1.5">
      <div className="grid grid-cols-2 items-start gap-2 max-sm:grid-cols-1">
        <Field label="Auftrag von">
          <AgentPicker
            value={form.taskAgent}
            onChange={(taskAgent) => onChange({ taskAgent })}
            emptyText="jedem Agenten"
          />
        </Field>
        <Field label="Im Projekt">
          <Combobox
            value={project ? project.id : ''}
            onChange={(taskProject) => onChange({ taskProject })}
            options={options}
            search="Projekt suchen…"
            noMatch="Kein Projekt gefunden."
            isEmpty={!project}
            display={<span className="truncate">{project?.name ?? ANY_PROJECT}</span>}
          />
        </Field>
      </div>
      <p className="text-label text-pretty text-text-3">
        Nur Aufträge, die du siehst. Aufträge, die dieses Artefakt selbst angestoßen hat, lösen nicht erneut
        aus.
      </p>
    </div>
  );
}
