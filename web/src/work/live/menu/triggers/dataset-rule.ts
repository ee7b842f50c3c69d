/** The form fields of a rule about a dataset, which triggers and push rules share. */

import type {
  LivePushWhen,
  LiveRuleWhen,
  LiveSchema,
  LiveTriggerKind,
  LiveTriggerOp,
} from '@norv/shared/records/live';
import { conditionValueText, parseConditionValue, takesValue } from './condition-value.ts';

export interface DatasetRuleForm {
  dataset: string;
  path: string;
  op: LiveTriggerOp;
  value: string;
}

export function datasetRuleForm(when: LiveRuleWhen | undefined): DatasetRuleForm {
  const dataset = when && 'dataset' in when ? when.dataset : '';
  if (!when || !('op' in when)) return { dataset, path: '', op: '>', value: '' };
  const { path = '', op, value } = when;
  return { dataset, path, op, value: conditionValueText(value, op) };
}

/** The datasets that suit a kind of rule. */
export function offeredDatasets(kind: LiveTriggerKind, schema: LiveSchema | null | undefined): string[] {
  return Object.entries(schema?.datasets ?? {})
    .filter(([, { source, every }]) => {
      if (kind === 'changed') return source?.kind !== 'norv';
      return kind !== 'red' || Boolean(every || source);
    })
    .map(([name]) => name);
}

/** The chosen dataset if it is still offered, or else the first one. */
export function chosenDataset(entered: string, offered: readonly string[]): string | undefined {
  return offered.includes(entered) ? entered : offered[0];
}

/**
 * Converts the form to a rule. Returns null while the form is incomplete or its value is not a number although the
 * operator needs one.
 */
export function datasetRuleWhen(
  kind: 'changed' | 'condition' | 'red',
  form: DatasetRuleForm,
  schema: LiveSchema | null | undefined,
): LivePushWhen | null {
  const dataset = chosenDataset(form.dataset, offeredDatasets(kind, schema));
  if (!dataset) return null;
  if (kind === 'changed') return { dataset, changed: true };
  if (kind === 'red') return { dataset, red: true };
  const path = form.path.trim();
  const condition = { dataset, ...(path && { path }), op: form.op };
  if (!takesValue(form.op)) return condition;
  const value = parseConditionValue(form.value, form.op);
  return value === undefined ? null : { ...condition, value };
}
