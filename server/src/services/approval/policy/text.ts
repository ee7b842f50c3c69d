import type { Fields } from '@norv/shared/json';
import type { FieldsPreview } from '@norv/shared/records/approval';
import { truncate } from '@norv/shared/text';

/** The arguments of a call; whatever isn't an object has none. */
export function fieldsOf(input: unknown): Fields {
  return typeof input === 'object' && input !== null ? { ...input } : {};
}

/** A value as a person reads it. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return '';
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value, null, 2) ?? '';
  } catch {
    return 'zu tief verschachtelt';
  }
}

/** The text of the first of these arguments that isn't empty. */
export function firstText(input: Fields, ...names: string[]): string {
  for (const name of names) {
    const text = textOf(input[name]);
    if (text !== '') return text;
  }
  return '';
}

/** At most `length` characters, the last one being "…" where something is missing. */
export function shorten(text: string, length = 80): string {
  return truncate(text, length);
}

/** A list, or a text that names several things, as single texts. */
export function list(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(textOf);
  if (typeof value !== 'string' || value.trim() === '') return [];
  return value.split(/[,;]/).map((part) => part.trim());
}

export function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === '/') end -= 1;
  return path.slice(0, end);
}

/** The last name of a path. */
export function baseName(path: string): string {
  return (
    path
      .split('/')
      .filter((name) => name !== '')
      .at(-1) ?? path
  );
}

/** Every argument with its value. */
export function fieldsPreview(input: unknown): FieldsPreview {
  const fields = Object.entries(fieldsOf(input)).map(([name, value]) => ({ name, value: textOf(value) }));
  return { kind: 'fields', fields };
}

/** The same text for exactly this call, whatever the order of its arguments. */
export function actionKey(tool: string, input: unknown): string {
  return `${tool}:${stable(input)}`;
}

/** JSON with sorted keys: equal content gives equal text. */
export function stable(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stable).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const entries = Object.entries(value)
    .filter(([, entry]) => entry !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${entries.map(([key, entry]) => `${JSON.stringify(key)}:${stable(entry)}`).join(',')}}`;
}
