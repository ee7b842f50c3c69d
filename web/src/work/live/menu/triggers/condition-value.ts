/** Converts the value of a condition between the text in the form and the JSON that the daemon compares. */

import type { LiveTriggerOp } from '@norv/shared/records/live';

export const takesValue = (op: LiveTriggerOp): boolean => op !== 'empty' && op !== 'notEmpty';

/** Whether an operator compares numbers. People write them in German notation: "10.000" and "1,5". */
export const comparesNumbers = (op: LiveTriggerOp): boolean =>
  op === '>' || op === '>=' || op === '<' || op === '<=';

/**
 * Parses the typed value. Returns undefined when the operator needs a number and the text is not one. Other operators
 * accept JSON or plain text.
 */
export function parseConditionValue(text: string, op: LiveTriggerOp): unknown {
  const trimmed = text.trim();
  if (comparesNumbers(op)) return parseNumber(trimmed);
  return parseJsonOrText(trimmed);
}

/** Formats a stored value so that `parseConditionValue` returns the same value again. */
export function conditionValueText(value: unknown, op: LiveTriggerOp): string {
  if (value === undefined) return '';
  if (comparesNumbers(op)) {
    // The daemon also treats a stored text of digits as a number.
    const number = typeof value === 'string' && value.trim() ? Number(value) : value;
    if (typeof number === 'number' && Number.isFinite(number)) return String(number).replace('.', ',');
  }
  // A text such as "10" needs quotation marks, or it would be parsed as a number.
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
