/**
 * Adds entries to lists and changes single entries. A full list loses its oldest entries. Entries of people or a
 * webhook can't be made again, so they are then stored as older entries (`older.ts`), and people are told before that
 * happens.
 */

import { type Fields, fields, isRecord, listOf } from '@norv/shared/json';
import { LIVE_LIMITS } from '@norv/shared/live/limits';
import { HttpError } from '#base/http-error.ts';
import { ownEntry } from '../schema.ts';
import { jsonText } from '../text.ts';
import { idOf } from './merge.ts';
import type { EnteredBy } from './stored.ts';

interface NextValue {
  value: unknown;
  text: string;
}

export interface LongerList extends NextValue {
  /** The oldest entries, for which there was no more room. */
  removed: unknown[];
}

/** A list counts as nearly full from this part of its limits on. */
export const NEARLY = 0.9;

/**
 * The source of a list's entries: people, a webhook, or agents. Null if agents can make all entries again, and 'agents'
 * if they have moved entries of people or a webhook to the list, such as the orders that are done. `fillerOf` returns it.
 */
export type Filler = EnteredBy | 'agents' | null;

/**
 * Returns how many entries a list may have. A page can set lists of people to any number of entries, and the records of
 * agents are not to disappear, so only their size is limited. The number limits what strangers send to a webhook, and
 * agents' lists of mere numbers or texts.
 */
export function maxEntries(list: readonly unknown[], filler: Filler): number {
  const isNumbered = filler === 'webhook' || (filler === null && !list.some(isRecord));
  return isNumbered ? LIVE_LIMITS.history : Number.MAX_SAFE_INTEGER;
}

/**
 * Returns how full a dataset is, such as "450 von 500 Einträgen". Null if there is room, or if the value is a single
 * one that agents can make again.
 */
export function fillText(value: unknown, bytes: number, filler: Filler): string | null {
  if (!Array.isArray(value) && filler === null) return null;
  const list = listOf(value);
  const max = maxEntries(list, filler);
  if (list.length >= max * NEARLY) return `${list.length} von ${max} Einträgen`;
  const { datasetBytes } = LIVE_LIMITS;
  return bytes >= datasetBytes * NEARLY ? `${Math.floor((100 * bytes) / datasetBytes)} % des Platzes` : null;
}

/**
 * Appends the elements of `value`, or a value that is no list as one entry. If `filler` is set, throws 413 for more new
 * entries than a webhook's list can have.
 */
export function appended(name: string, previous: unknown, value: unknown, filler: Filler): LongerList {
  const added = Array.isArray(value) ? value : [value ?? null];
  if (filler !== null && added.length > LIVE_LIMITS.history) {
    const max = LIVE_LIMITS.history;
    throw new HttpError(
      413,
      `In „${name}“ passen höchstens ${max} Einträge auf einmal, hier sind es ${added.length}.`,
    );
  }
  return latest(filler === null ? listOf(previous) : allEntries(previous), added, filler);
}

/** Whether a dataset's value is something other than a list. An empty dataset, which contains null, does not count. */
export const isSingle = (value: unknown): boolean => (value ?? null) !== null && !Array.isArray(value);

/** Returns a dataset's value as a list, in which a value that is no list is the only entry. */
export const allEntries = (value: unknown): unknown[] => (isSingle(value) ? [value] : listOf(value));

/** Removes the entries with the given ids from a list. Null if none is given, or if the list lacks one of them. */
export function withoutIds(list: readonly unknown[], value: unknown): unknown[] | null {
  const ids = givenEntries(value).map(idOf);
  const known = new Set(list.map(idOf));
  if (ids.length === 0 || ids.some((id) => id === null || !known.has(id))) return null;
  return list.filter((entry) => !ids.includes(idOf(entry)));
}

/** Returns the entries of a list with the given ids. */
export function withIds(list: readonly unknown[], value: unknown): unknown[] {
  const ids = new Set<string | null>(givenIds(value));
  return list.filter((entry) => ids.has(idOf(entry)));
}

/** Returns the ids in a change of single entries. */
export const givenIds = (value: unknown): string[] => givenEntries(value).flatMap((one) => idOf(one) ?? []);

/** Returns the entries of a list without the given ones. Of several equal entries, each given one removes only one. */
export function withoutGiven(list: readonly unknown[], given: readonly unknown[]): unknown[] {
  const left = given.map(jsonText);
  return list.filter((entry) => {
    const place = left.length > 0 ? left.indexOf(jsonText(entry)) : -1;
    if (place >= 0) left.splice(place, 1);
    return place < 0;
  });
}

/** Returns the entries that an agent means with `value`: one or several, each with its fields or only as its id. */
export function givenEntries(value: unknown): Readonly<Record<string, unknown>>[] {
  return (Array.isArray(value) ? value : [value]).map((given) => (isRecord(given) ? given : { id: given }));
}

/**
 * Returns the entries of a list or an object. Those of an object are in its lists, such as the columns of a board, or are
 * its objects, such as the days of a plan, which keep their names: `{ monday: { … } }`.
 */
export const entriesIn = (value: unknown): unknown[] => [...listedIn(value), ...namedIn(value).map(withName)];

/** Returns the entries of a list, or of the lists in an object. */
export function listedIn(value: unknown): unknown[] {
  if (Array.isArray(value)) return value;
  // Lists of numbers or texts belong to a chart, which an agent can make again.
  return Object.values(fields(value)).flatMap(listOf).filter(isRecord);
}

/** Returns the objects in an object with their names. An empty one is no entry. */
const namedIn = (value: unknown): [string, Fields][] =>
  Object.entries(fields(value)).flatMap(([name, part]) =>
    isRecord(part) && Object.keys(part).length > 0 ? [[name, part]] : [],
  );

const withName = ([name, part]: [string, Fields]): Fields => ({ [name]: part });

/**
 * The entries of a list by their fields, to find copies of other entries. Lists have thousands of entries, so comparing
 * each with all others would block the daemon for seconds.
 */
class Copies {
  readonly #list: readonly unknown[];
  /** The places in the list that have a field with a certain value. */
  readonly #places = new Map<string, Set<number>>();

  constructor(list: readonly unknown[]) {
    this.#list = list;
    for (const [place, entry] of list.entries()) {
      for (const key of fieldKeys(entry)) {
        const places = this.#places.get(key);
        if (places) places.add(place);
        else this.#places.set(key, new Set([place]));
      }
    }
  }

  /** Whether an entry has all fields of the original, like a copy that an agent has made, and perhaps marked as done. */
  has(original: unknown): boolean {
    return this.#find(original) !== undefined;
  }

  /** Like `has`, but each copy is found only once. */
  take(original: unknown): boolean {
    const found = this.#find(original);
    if (found === undefined) return false;
    for (const places of this.#withFieldsOf(this.#list[found])) places.delete(found);
    return true;
  }

  #find(original: unknown): number | undefined {
    const [fewest = new Set(), ...others] = this.#withFieldsOf(original).sort((a, b) => a.size - b.size);
    for (const place of fewest) {
      if (others.every((places) => places.has(place))) return place;
    }
    return undefined;
  }

  #withFieldsOf(entry: unknown): Set<number>[] {
    return fieldKeys(entry).map((key) => this.#places.get(key) ?? new Set());
  }
}

/** Returns a text for each field of an entry. It is the same for objects with the same members in another order. */
function fieldKeys(entry: unknown): string[] {
  return Object.entries(fields(entry)).map(([name, value]) => {
    const text = typeof value === 'object' ? JSON.stringify(value, inOrder) : JSON.stringify(value);
    return `${name}\n${text}`;
  });
}

function inOrder(_name: string, value: unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
}

/**
 * Returns the entries of `before` that are not in `after` any more. An entry is still there if one has the same id or
 * name, or all its fields.
 */
export function missingEntries(before: unknown, after: unknown): unknown[] {
  const left = entriesIn(after);
  const unchanged = new Set(left.map(jsonText));
  const ids = new Set(left.map(idOf));
  let copies: Copies | undefined;
  const isMissing = (entry: unknown) => {
    if (unchanged.has(jsonText(entry))) return false;
    const id = idOf(entry);
    if (id !== null) return !ids.has(id);
    copies ??= new Copies(left);
    return !copies.has(entry);
  };
  const isNamed = (name: string) => isRecord(ownEntry(fields(after), name));
  return [
    ...listedIn(before).filter(isMissing),
    ...namedIn(before)
      .filter(([name, part]) => !isNamed(name) && isMissing(part))
      .map(withName),
  ];
}

/**
 * Whether some of the entries that `after` lacks were deleted. Without ids, a changed entry can't be told from a
 * deleted one, so it counts only if there are fewer than before.
 */
export function areDeleted(missing: readonly unknown[], before: unknown, after: unknown): boolean {
  if (missing.length === 0) return false;
  return givenIds(missing).length > 0 || missing.length > missingEntries(after, before).length;
}

/** Returns the entries of which `list` has no copy. Each copy counts for one entry, because two orders can be equal. */
export function withoutCopied(entries: readonly unknown[], list: readonly unknown[]): unknown[] {
  const copies = new Copies(list);
  return entries.filter((original) => !copies.take(original));
}

/** Counts the entries as pages show them: once for each id, because shops send an order again when it changes. */
export const countEntries = (list: readonly unknown[]): number =>
  new Set(list.map((entry, place) => idOf(entry) ?? place)).size;

/**
 * Joins old and new entries, and removes the oldest ones until the list fits. The size never removes new entries, so
 * the result can still be too large.
 */
export function latest(old: readonly unknown[], added: readonly unknown[], filler: Filler): LongerList {
  const entries = [...old, ...added];
  const texts = entries.map(jsonText);
  // Add one byte for the comma after each entry, or the closing bracket after the last one.
  const sizes = texts.map((text) => Buffer.byteLength(text) + 1);
  let bytes = sizes.reduce((sum, size) => sum + size, 1);
  let from = 0;
  const max = maxEntries(entries, filler);
  const { datasetBytes } = LIVE_LIMITS;
  // An overflowing list that keeps its older entries gets some free room, because people must be able to change it.
  const maxBytes = filler !== null && bytes > datasetBytes ? datasetBytes * NEARLY : datasetBytes;
  while (entries.length - from > max || (from < old.length && bytes > maxBytes)) {
    bytes -= sizes[from] ?? 0;
    from++;
  }
  return {
    value: entries.slice(from),
    text: `[${texts.slice(from).join(',')}]`,
    removed: entries.slice(0, from),
  };
}
