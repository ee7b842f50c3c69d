/*
 * Offers the datasets that suit a kind of rule, or a sentence in place of the select when there
 * are none.
 */
import type { LiveSchema, LiveTriggerKind } from '@norv/shared/records/live';
import { Field } from '../../../../ui/controls/field.tsx';
import { Select } from '../../../../ui/controls/select.tsx';
import { chosenDataset, offeredDatasets } from './dataset-rule.ts';

export interface DatasetFieldProps {
  kind: LiveTriggerKind;
  schema: LiveSchema | null | undefined;
  value: string;
  onChange: (dataset: string) => void;
  hint?: string | undefined;
}

/** A select for the dataset of a rule, with the datasets that suit this kind of rule. */
export function DatasetField({ kind, schema, value, onChange, hint }: DatasetFieldProps) {
  const offered = offeredDatasets(kind, schema);
  // Falls back to the first offered dataset without writing it to the form, so `value` can stay
  // empty while a name is displayed. `datasetRuleWhen` applies the same fallback, which keeps the
  // saved rule in line with the select.
  const chosen = chosenDataset(value, offered);
  if (!chosen) {
    return (
      <p className="text-ui text-pretty text-text-2">
        {kind === 'red'
          ? 'Kein Datensatz hat einen Takt oder eine Quelle — rot werden kann hier nichts.'
          : 'Kein passender Datensatz.'}
      </p>
    );
  }
  return (
    <Field label="Datensatz" hint={hint}>
      <Select
        value={chosen}
        onChange={onChange}
        options={offered.map((name) => ({ value: name, label: name }))}
      />
    </Field>
  );
}
