import { cut } from '@norv/shared/text';

/** The text's first `length` characters, followed by "…" if it is longer. `truncate` counts the "…" as well. */
export function clip(text: string, length: number): string {
  return text.length > length ? `${cut(text, length)}…` : text;
}

/** The JSON text of a value; that of null for a missing one. */
export function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? 'null';
}
