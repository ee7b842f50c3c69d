/** The value of a condition, between the text that a person types and the JSON that the daemon compares with. */

import type { LiveTriggerOp } from '@norv/shared/records/live';

export const takesValue = (op: LiveTriggerOp): boolean => op !== 'empty' && op !== 'notEmpty';

/** These compare numbers, which people write the German way: "10.000" and "1,5". */
export const comparesNumbers = (op: LiveTriggerOp): boolean =>
  op === '>' || op === '>=' || op === '<' || op === '<=';

/** Returns undefined when the operator needs a number and the text is none. Other operators take JSON or plain text. */
export function parseConditionValue(text: string, op: LiveTriggerOp): unknown {
  const trimmed = text.trim();
  if (comparesNumbers(op)) return parseNumber(trimmed);
  return parseJsonOrText(trimmed);
}

/** The text for a stored value, from which `parseConditionValue` reads the same value again. */
export function conditionValueText(value: unknown, op: LiveTriggerOp): string {
  if (value === undefined) return '';
  if (comparesNumbers(op)) {
    // The daemon also compares with digits that were stored as text.
    const number = typeof value === 'string' && value.trim() ? Number(value) : value;
    if (typeof number === 'number' && Number.isFinite(number)) return String(number).replace('.', ',');
  }
  // A text such as "10" needs its quotation marks, or it would come back as a number.
  return typeof value === 'string' && parseJsonOrText(value) === value ? value : JSON.stringify(value);
}

const GROUPED = /^[+-]?[1-9]\d{0,2}(\.\d{3})+(,\d+)?$/;
const PLAIN = /^[+-]?\d+(\.\d+)?(e[+-]?\d+)?$/i;

function parseNumber(text: string): number | undefined {
  const plain = (GROUPED.test(text) ? text.replaceAll('.', '') : text).replace(',', '.');
  const number = PLAIN.test(plain) ? Number(plain) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

function parseJsonOrText(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
