/**
 * Changes lists entry by entry. A list that only agents fill drops its oldest entries when it is full, as the values of a
 * chart do. Entries of people or a webhook can't be made again, so their list refuses new ones instead, and people read
 * of it while there is still room.
 */

import { fields } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { counted } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { jsonText } from '../text.ts';
import type { EnteredBy } from './stored.ts';

export interface NextValue {
  value: unknown;
  text: string;
}

/** The part of the limits from which a list counts as nearly full. */
const NEARLY = 0.9;

/**
 * Returns how full a list is, such as "450 von 500 Einträgen". Null as long as there is room, and for a list that never
 * refuses entries.
 */
export function fillText(value: unknown, bytes: number, enteredBy: EnteredBy | null): string | null {
  if (enteredBy === null || !Array.isArray(value)) return null;
  const { history, datasetBytes } = LIVE_LIMITS;
  if (value.length >= history * NEARLY) return `${value.length} von ${history} Einträgen`;
  return bytes >= datasetBytes * NEARLY ? `${Math.floor((100 * bytes) / datasetBytes)} % des Platzes` : null;
}

/** Adds the elements of a list, or another value as one entry. Throws 413 if `enteredBy` is set and they don't fit. */
export function appended(
  name: string,
  previous: unknown,
  value: unknown,
  enteredBy: EnteredBy | null,
): NextValue {
  const added = Array.isArray(value) ? value : [value ?? null];
  if (enteredBy === null) return latest(Array.isArray(previous) ? previous : [], added);
  const old = Array.isArray(previous) ? previous : (previous ?? null) === null ? [] : [previous];
  const entries = [...old, ...added];
  const text = jsonText(entries);
  const { history, datasetBytes } = LIVE_LIMITS;
  const isTooLong = entries.length > history;
  if (isTooLong || (old.length > 0 && Buffer.byteLength(text) > datasetBytes)) {
    const what = counted(added.length, 'neuen Eintrag', 'neue Einträge');
    const max = isTooLong ? `${history} Einträge` : `${datasetBytes / 1_000_000} MB`;
    throw new HttpError(
      413,
      `In „${name}“ ist kein Platz für ${what} (höchstens ${max}, ${old.length} Einträge stehen schon darin).`,
    );
  }
  return { value: entries, text };
}

/**
 * Merges each given entry into the one with the same id, so that an agent can mark an order as done while others come in.
 * Null if one has no counterpart.
 */
export function mergedById(list: readonly unknown[], value: unknown): unknown[] | null {
  const entries = [...list];
  for (const given of Array.isArray(value) ? value : [value]) {
    const id = idOf(given);
    const index = id === null ? -1 : entries.findIndex((entry) => idOf(entry) === id);
    if (index < 0) return null;
    const entry = fields(entries[index]);
    entries[index] = { ...entry, ...fields(given), id: entry.id };
  }
  return entries;
}

/** Some models send the number of an entry as text. */
function idOf(entry: unknown): string | null {
  const { id } = fields(entry);
  return typeof id === 'string' || typeof id === 'number' ? String(id) : null;
}

/** Removes the oldest entries until the list fits. New entries are always kept, so the result can still be too large. */
function latest(old: readonly unknown[], added: readonly unknown[]): NextValue {
  const entries = [...old, ...added].slice(-LIVE_LIMITS.history);
  const texts = entries.map(jsonText);
  // Add one byte for the comma after each entry, or the closing bracket after the last one.
  const sizes = texts.map((text) => Buffer.byteLength(text) + 1);
  let bytes = sizes.reduce((sum, size) => sum + size, 1);
  const firstNew = Math.max(0, entries.length - added.length);
  let from = 0;
  while (from < firstNew && bytes > LIVE_LIMITS.datasetBytes) {
    bytes -= sizes[from] ?? 0;
    from++;
  }
  return { value: entries.slice(from), text: `[${texts.slice(from).join(',')}]` };
}
