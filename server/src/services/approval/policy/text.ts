import { isRows, jsonText, readArgument, unitsOf } from '@norv/shared/approvals/arguments';
import { type Fields, parseJson } from '@norv/shared/json';
import type { FieldsPreview, PreviewField, TextPreview } from '@norv/shared/records/approval';
import { truncate } from '@norv/shared/text';

/** The arguments of a call. Input that is not an object has none. */
export function fieldsOf(input: unknown): Fields {
  return typeof input === 'object' && input !== null ? { ...input } : {};
}

/** All objects and lists in an input, also those that a model has sent as JSON text, which many servers accept. */
export function recordsIn(input: unknown): Fields[] {
  const records: Fields[] = [];
  const values = [input];
  for (const value of values) {
    if (typeof value === 'string' && /^["[{]/.test(value.trimStart())) values.push(parseJson(value));
    if (typeof value !== 'object' || value === null) continue;
    records.push(value as Fields);
    // Spreading a very long list would overflow the stack.
    for (const member of Object.values(value)) values.push(member);
  }
  return records;
}

/** Converts a value to text for people. */
export function displayText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : jsonText(value);
}

/** The text of the first listed argument that is not empty. */
export function firstText(input: Fields, ...names: string[]): string {
  for (const name of names) {
    const text = displayText(input[name]);
    if (text !== '') return text;
  }
  return '';
}

/** Shortens a text to `length` characters, including the "…" at its end. */
export function shorten(text: string, length = 80): string {
  return truncate(text, length);
}

/** Converts a list, or a text with several entries, to single texts. */
export function list(value: unknown): string[] {
  if (Array.isArray(value)) return value.map(displayText);
  if (typeof value !== 'string' || value.trim() === '') return [];
  return value.split(/[,;]/).map((part) => part.trim());
}

export function withoutTrailingSlashes(path: string): string {
  let end = path.length;
  while (path[end - 1] === '/') end -= 1;
  return path.slice(0, end);
}

/** The last part of a path. */
export function baseName(path: string): string {
  const end = withoutTrailingSlashes(path);
  return end.slice(end.lastIndexOf('/') + 1) || path;
}

/** A preview that shows one text. */
export function textPreview(text: string): TextPreview {
  return { kind: 'text', text };
}

/**
 * A preview that lists every argument with its value, as people read it. `unitOf` returns "Cent" for an amount that the
 * tool takes in cents.
 */
export function fieldsPreview(
  input: unknown,
  unitOf: (name: string) => string | undefined = () => undefined,
): FieldsPreview {
  const given = fieldsOf(input);
  const units = unitsOf(given);
  const fields = Object.entries(given).map(([name, value]) => previewField(name, value, units, unitOf));
  return { kind: 'fields', fields };
}

/** One argument as the line of a preview. `units` are the currencies and time zones of the call. */
export function previewField(
  name: string,
  value: unknown,
  units: Fields,
  unitOf: (name: string) => string | undefined = () => undefined,
): PreviewField {
  const read = readArgument(name, value, units);
  const unit = (['amount', 'number'].includes(read.kind) && unitOf(name)) || read.unit;
  const inCents = [...new Set(memberNames(value))].filter((member) => unitOf(member) === 'Cent');
  return { name, value: read.text, ...(unit && { unit }), ...(inCents.length > 0 && { inCents }) };
}

/** How many lists within each other a card shows with the units of their amounts. */
const LISTS_MAX = 4;

/** The names of the members in a list of objects, and in the lists within these, such as the lines of orders. */
function memberNames(value: unknown, depth = 0): string[] {
  if (!isRows(value) || depth === LISTS_MAX) return [];
  return value.flatMap((row) =>
    Object.entries(row).flatMap(([name, member]) => [name, ...memberNames(member, depth + 1)]),
  );
}

/** A key that is the same for equal calls, regardless of the order of their arguments. */
export function actionKey(tool: string, input: unknown): string {
  return `${tool}:${stable(input)}`;
}

/** Serialises a value as JSON with sorted keys, so that equal values give the same text. */
export function stable(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stable).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const entries = Object.entries(value)
    .filter(([, entry]) => entry !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${entries.map(([key, entry]) => `${JSON.stringify(key)}:${stable(entry)}`).join(',')}}`;
}
