/**
 * The conditions of triggers and rules, and the texts that describe them. Conditions compare JSON values and never run
 * code.
 */

import { readAmount } from '@norv/shared/amounts';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import type {
  LiveConditionWhen,
  LivePushWhen,
  LiveRuleWhen,
  LiveTriggerKind,
} from '@norv/shared/records/live';
import { parseSchedule, scheduleText } from '#base/time/schedule-language.ts';
import { countEntries } from './datasets/lists.ts';
import { jsonText } from './text.ts';

/**
 * Returns the value at a dot path such as "items.0.title", or the whole value if there is no path. Returns undefined if
 * nothing is there, and for inherited properties.
 */
export function pathValue(value: unknown, path: string | null | undefined): unknown {
  let current = value;
  for (const part of (path ?? '').split('.')) {
    if (part === '') continue;
    if (typeof current === 'string' && part === 'length') current = current.length;
    else if (typeof current === 'object' && current !== null && Object.hasOwn(current, part)) {
      current = (current as Record<string, unknown>)[part];
    } else return undefined;
  }
  return current;
}

export function evaluateCondition(
  value: unknown,
  { path, op, value: expected }: Pick<LiveConditionWhen, 'path' | 'op' | 'value'>,
): boolean {
  const found = path === 'length' && Array.isArray(value) ? countEntries(value) : pathValue(value, path);
  switch (op) {
    case 'empty':
      return isEmpty(found);
    case 'notEmpty':
      return !isEmpty(found);
    case 'contains':
      return contains(found, expected);
    case '==':
      return JSON.stringify(found) === JSON.stringify(expected);
    case '!=':
      return JSON.stringify(found) !== JSON.stringify(expected);
    case '>':
      return toNumber(found) > toNumber(expected);
    case '>=':
      return toNumber(found) >= toNumber(expected);
    case '<':
      return toNumber(found) < toNumber(expected);
    case '<=':
      return toNumber(found) <= toNumber(expected);
  }
}

/**
 * Whether a condition compares numbers where the value has none, such as a field that only the entries of a list have.
 * Such a condition is never true. Missing data may still come.
 */
export function lacksNumber(value: unknown, { path, op }: Pick<LiveConditionWhen, 'path' | 'op'>): boolean {
  const found = pathValue(value, path);
  return /[<>]/.test(op) && value !== null && found !== null && Number.isNaN(toNumber(found));
}

function isEmpty(value: unknown): boolean {
  if (value === null || value === undefined || value === '') return true;
  return typeof value === 'object' && Object.keys(value).length === 0;
}

function contains(value: unknown, part: unknown): boolean {
  if (typeof value === 'string') return value.includes(String(part));
  if (!Array.isArray(value)) return false;
  const text = JSON.stringify(part);
  return value.some((entry) => JSON.stringify(entry) === text);
}

/** Returns NaN for everything that is no finite number, so that every comparison is false. */
function toNumber(value: unknown): number {
  const number = typeof value === 'string' && value.trim() !== '' ? numberIn(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : Number.NaN;
}

/** Reads a number as programs write it, or else as it is written for people, such as "1.250,50 €". */
function numberIn(text: string): number | undefined {
  const number = Number(text);
  return Number.isNaN(number) ? readAmount(text)?.size : number;
}

export function triggerKind(when: LiveRuleWhen | LivePushWhen): LiveTriggerKind {
  if ('schedule' in when) return 'schedule';
  if ('task' in when) return 'task';
  if ('webhook' in when) return 'webhook';
  if ('red' in when) return 'red';
  return 'changed' in when ? 'changed' : 'condition';
}

/** Describes when a rule fires, for people and agents. `nameOf` returns the name for the id of an agent or project. */
export function triggerWhenText(
  when: LiveRuleWhen | LivePushWhen,
  nameOf: (kind: 'agent' | 'project', id: string) => string = (_kind, id) => id,
): string {
  if ('schedule' in when) {
    const schedule = parseSchedule(when.schedule, { minMs: LIVE_LIMITS.triggerMinIntervalMs });
    return schedule && schedule.kind !== 'off' ? scheduleText(schedule) : when.schedule;
  }
  if ('task' in when) {
    const { agent, project } = when.task;
    const which = [
      agent && `von ${nameOf('agent', agent)}`,
      project && `im Projekt ${nameOf('project', project)}`,
    ];
    return ['wenn ein Auftrag', ...which.filter(Boolean), 'fertig ist'].join(' ');
  }
  if ('webhook' in when) return 'wenn der Webhook aufgerufen wird';
  if ('red' in when) return `wenn ${when.dataset} rot wird (Fehler oder überfällig)`;
  if ('changed' in when) return `wenn ${when.dataset} sich ändert`;

  const target = when.path ? `${when.dataset}.${when.path}` : when.dataset;
  if (when.op === 'empty') return `wenn ${target} leer wird`;
  if (when.op === 'notEmpty') return `wenn ${target} nicht mehr leer ist`;
  return `wenn ${target} ${when.op} ${jsonText(when.value)}`;
}
