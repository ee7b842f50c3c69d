/*
 * Creates or changes a rule that notifies the person when a dataset of the page changes, meets a
 * condition or turns red. The fields write into one form object, from which datasetRuleWhen
 * derives the condition on each render. RuleDialog may save only while that condition exists, and
 * save then sends it as a new rule or as an update. Kinds, condition fields and form logic are
 * shared with the triggers.
 */
import type { LivePushRuleState, LivePushWhen } from '@norv/shared/records/live';
import { useState } from 'react';
import { api } from '../../../../client/api/index.ts';
import { Field, Input } from '../../../../ui/controls/field.tsx';
import { Select } from '../../../../ui/controls/select.tsx';
import { useLiveScope } from '../../scope.ts';
import { RuleDialog } from '../rule-dialog.tsx';
import { ConditionFields } from '../triggers/condition-fields.tsx';
import { DatasetField } from '../triggers/dataset-field.tsx';
import { type DatasetRuleForm, datasetRuleForm, datasetRuleWhen } from '../triggers/dataset-rule.ts';
import { TRIGGER_KINDS } from '../triggers/kinds.tsx';

type PushKind = LivePushRuleState['kind'];

/**
 * Narrows the type as well, so PUSH_KINDS and the select work with PushKind instead of any trigger
 * kind. A new push kind has to be added to this list, or the dialog won't offer it.
 */
const isPushKind = (kind: string): kind is PushKind => ['changed', 'condition', 'red'].includes(kind);

/**
 * Takes labels, icons and order from the trigger kinds, so both editors name the same event alike.
 * flatMap filters and converts in one step, as an empty array drops the kind.
 */
const PUSH_KINDS = TRIGGER_KINDS.flatMap(({ kind, label, icon: KindIcon }) =>
  isPushKind(kind) ? [{ value: kind, label, icon: <KindIcon aria-hidden /> }] : [],
);

/**
 * "condition" has no entry because ConditionFields brings its own hint.
 */
const HINTS: Partial<Record<PushKind, string>> = {
  red: 'Rot heißt: die Quelle meldet einen Fehler oder es kam länger als erwartet nichts Neues. Gemeldet wird beim Wechsel nach rot.',
  changed:
    'Bei jeder Änderung durch andere Menschen, einen Agenten oder den Webhook — was du selbst im Viewer oder in der Seite änderst, meldet sich nicht.',
};

export interface PushRuleEditorDialogProps {
  /**
   * Null creates a new rule. The states below read this value only when the dialog mounts.
   */
  editing: LivePushRuleState | null;
  onClose: () => void;
}

/** The dialog to create or change a rule that notifies the person about an event on the page. */
export function PushRuleEditorDialog({ editing, onClose }: PushRuleEditorDialogProps) {
  const { artifact } = useLiveScope();
  // Starts from the label in the spec, which may be missing, while the title of the dialog uses
  // the label of the rule's state.
  const [label, setLabel] = useState(editing?.spec.label ?? '');
  const [kind, setKind] = useState<PushKind>(editing?.kind ?? 'condition');
  const [form, setForm] = useState(() => datasetRuleForm(editing?.spec.when));
  // Merges into the latest form and leaves the other fields alone. Switching the kind doesn't
  // reset the form either, so a condition already filled in is still there after switching back.
  const change = (part: Partial<DatasetRuleForm>) => setForm((old) => ({ ...old, ...part }));
  // Null as long as the form gives no valid rule for this kind, which also disables saving.
  const when = datasetRuleWhen(kind, form, artifact.schema);

  async function save(condition: LivePushWhen): Promise<void> {
    const name = label.trim();
    // A name of spaces only is trimmed to an empty string, and spreading that adds no property.
    // The rule is then sent as `{ when }`, without a label.
    const rule = { ...(name && { label: name }), when: condition };
    // The name identifies the existing rule, so changing its label doesn't create a second one.
    if (editing) await api.updatePushRule(artifact.id, editing.name, rule);
    else await api.createPushRule(artifact.id, rule);
  }

  return (
    <RuleDialog
      title={editing ? `Push „${editing.label}“ ändern` : 'Push an dich'}
      description="Wenn das eintritt, bekommst du hier einen Hinweis, der auch in deinem Gespräch mit dem CEO steht — kein Agent wird geweckt. Höchstens einen in 5 Minuten und 20 am Tag."
      isNew={!editing}
      canSave={when !== null}
      saved={editing ? 'Push-Regel geändert' : 'Push-Regel angelegt'}
      onSave={async () => {
        // Repeats the check behind `canSave`, because save doesn't accept null.
        if (when) await save(when);
      }}
      onClose={onClose}
    >
      <Field label="Name">
        <Input
          maxLength={60}
          placeholder="z. B. Viele Tickets"
          value={label}
          onChange={(event) => setLabel(event.target.value)}
        />
      </Field>
      <Field label="Wann">
        <Select value={kind} onChange={setKind} options={PUSH_KINDS} />
      </Field>
      <DatasetField
        kind={kind}
        schema={artifact.schema}
        value={form.dataset}
        onChange={(dataset) => change({ dataset })}
        hint={HINTS[kind]}
      />
      {kind === 'condition' && (
        <ConditionFields
          form={form}
          onChange={change}
          hint="Meldet sich, wenn die Bedingung wahr wird — nicht, solange sie wahr bleibt."
        />
      )}
    </RuleDialog>
  );
}
