import { cut } from '@norv/shared/text';

/**
 * Cuts the text to `length` characters and adds "…" to a cut one. Unlike with `truncate`, the "…" is not included in
 * the length.
 */
export function clip(text: string, length: number): string {
  return text.length > length ? `${cut(text, length)}…` : text;
}

/** Converts a value to JSON text. A missing value becomes "null". */
export function jsonText(value: unknown): string {
  return JSON.stringify(value) ?? 'null';
}
