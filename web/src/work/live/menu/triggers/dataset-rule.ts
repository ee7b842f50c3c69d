/** The part of a rule about one dataset, as a form. Triggers and push rules share it. */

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

/** The datasets about which a rule of that kind can be made. */
export function offeredDatasets(kind: LiveTriggerKind, schema: LiveSchema | null | undefined): string[] {
  return Object.entries(schema?.datasets ?? {})
    .filter(([, { source, every }]) => {
      if (kind === 'changed') return source?.kind !== 'norv';
      return kind !== 'red' || Boolean(every || source);
    })
    .map(([name]) => name);
}

/** The chosen dataset while it is offered, else the first one. */
export function chosenDataset(entered: string, offered: readonly string[]): string | undefined {
  return offered.includes(entered) ? entered : offered[0];
}

/** Returns null while something is missing or the condition needs a number and has none. */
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
