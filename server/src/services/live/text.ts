import { joinNames } from '@norv/shared/text';

/** Converts a value to JSON text. A missing value becomes "null". */
export function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? 'null';
}

/** Joins the names of datasets for a sentence: "„karten“ und „termine“". */
export function quoted(names: readonly string[]): string {
  return joinNames(names.map((name) => `„${name}“`));
}
