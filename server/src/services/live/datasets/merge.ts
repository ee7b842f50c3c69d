/**
 * Changes what somebody names in a value, and nothing else. An entry with an id stays the same one wherever it stands:
 * on a board, in a column, or below a card. It keeps all fields that are not given, and only `remove` deletes it.
 *
 * A list of entries without ids, or of mere numbers and texts, can only be given whole.
 */

import { isDeepStrictEqual } from 'node:util';
import { type Fields, fields, isRecord, listOf } from '@norv/shared/json';
import { cutWithEllipsis } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { withoutEqual } from '#base/without-equal.ts';
import { ownEntry } from '../schema.ts';
import { jsonText } from '../text.ts';

export interface Merged {
  value: unknown;
  /**
   * Whether the change is right only for somebody who knows the stored value: it replaces a whole list or object, or
   * adds an entry, which may be one that a person has just deleted.
   */
  needsRead: boolean;
}

/** An entry with an id in a value. */
interface Place {
  entry: Fields;
  id: string;
  /** Its list: the names and ids around it. Lists in entries without ids have the same path. */
  path: string;
  /** The number of entries around it. A card never becomes a column with the same id. */
  level: number;
}

interface FormerState extends Place {
  hasMoved: boolean;
  /**
   * Whether the newer value says that a moved entry comes from there: it gives the former list empty, or both the list
   * and nothing but the entry's id. An entry with other fields may be a new one, because each product can have its own
   * stock in the same shops.
   */
  isFromNamed: boolean;
}

/** Returns the id of an entry as text, because some models send numbers as text. Null if the entry has none. */
export function idOf(entry: unknown): string | null {
  const { id } = fields(entry);
  return typeof id === 'string' || typeof id === 'number' ? String(id) : null;
}

/** Whether somebody names an entry without changing it, for example to move or sort it. */
const isOnlyId = (entry: unknown): boolean => idOf(entry) !== null && Object.keys(fields(entry)).length === 1;

/** Calls `visit` with each list in a value. */
function visitLists(
  value: unknown,
  visit: (list: readonly unknown[], path: string, level: number) => void,
  numbered?: ReadonlySet<number>,
  path = '',
  level = 0,
): void {
  if (isRecord(value)) {
    for (const [name, part] of Object.entries(value)) {
      if (typeof part === 'object') visitLists(part, visit, numbered, `${path}\n${name}`, level);
    }
  } else if (Array.isArray(value)) {
    visit(value, path, level);
    for (const entry of value) {
      if (!isRecord(entry)) continue;
      // The tasks of a card stay the same when it moves, unless its id is only its number in its own list.
      const inside = `${numbered?.has(level) ? path : level}\n#${idOf(entry) ?? ''}`;
      visitLists(entry, visit, numbered, inside, level + 1);
    }
  }
}

function placesIn(value: unknown, numbered?: ReadonlySet<number>): Place[] {
  const places: Place[] = [];
  const visit = (list: readonly unknown[], path: string, level: number) => {
    for (const entry of list) {
      const id = idOf(entry);
      if (id !== null) places.push({ entry: fields(entry), id, path, level });
    }
  };
  visitLists(value, visit, numbered);
  return places;
}

const idKey = ({ id, level }: Place): string => `${level} ${id}`;
const placeKey = ({ id, path }: Place): string => `${path}\n${id}`;

/** Returns the levels on which several entries have the same id, such as the items of each order, numbered from 1. */
function numberedLevels(value: unknown): Set<number> {
  const [known, numbered] = [new Set<string>(), new Set<number>()];
  for (const place of placesIn(value)) {
    const key = idKey(place);
    if (known.has(key)) numbered.add(place.level);
    known.add(key);
  }
  return numbered;
}

/**
 * Returns for each entry of `after` that was already in `before` its former state, also if it was in another list. On
 * numbered levels, where a plan may list the same person on several days, an entry has moved only if `after` is a mere
 * change that gives its former list empty.
 */
export function formerStates(before: unknown, after: unknown, isChange = false): Map<unknown, FormerState> {
  const numbered = numberedLevels(before);
  /** The lists of `after`, and whether they are empty. */
  const lists = new Map<string, boolean>();
  visitLists(after, (list, path) => lists.set(path, list.length === 0), numbered);
  const mayMove = ({ level, path }: Place) => !numbered.has(level) || (isChange && lists.get(path) === true);
  const places = placesIn(after, numbered);
  const present = new Set(places.map(placeKey));
  /** The former entries by their places. Null if several have the same one. */
  const here = new Map<string, Place | null>();
  const left = new Map<string, Place>();
  for (const place of placesIn(before, numbered)) {
    const key = placeKey(place);
    here.set(key, here.has(key) ? null : place);
    if (!present.has(key) && mayMove(place)) left.set(idKey(place), place);
  }
  const states = new Map<unknown, FormerState>();
  for (const place of places) {
    const same = here.get(placeKey(place));
    const former = same === undefined ? left.get(idKey(place)) : same;
    if (!former) continue;
    const isFromNamed = isOnlyId(place.entry) ? lists.has(former.path) : lists.get(former.path) === true;
    states.set(place.entry, { ...former, hasMoved: !same, isFromNamed });
  }
  return states;
}

/**
 * Merges `given` into a stored object, or into the entries of a stored list that have the same ids. Shops may send an
 * order twice, so each entry with the id changes. Returns null if such a list lacks an id.
 */
export function merged(stored: unknown, given: unknown): Merged | null {
  const change = Array.isArray(stored) && !Array.isArray(given) ? [given] : given;
  const former = formerStates(stored, change, true);
  refuseUnclearMoves(former);
  const merge = new Merge(former);
  let value: unknown;
  if (Array.isArray(stored)) {
    const known = new Set(stored.map(idOf));
    const ids = listOf(change).map(idOf);
    if (ids.some((id) => id === null || !known.has(id))) return null;
    value = listOf(change).reduce<unknown[]>(
      (entries, one) => entries.map((entry) => (idOf(entry) === idOf(one) ? merge.entry(entry, one) : entry)),
      stored,
    );
  } else value = merge.fields(fields(stored), fields(change));
  if (merge.replaces) refuseDeleting(stored, value);
  return { value, needsRead: merge.needsRead };
}

class Merge {
  needsRead = false;
  /** Whether a whole list or object was replaced, which may have contained entries with ids. */
  replaces = false;
  readonly #former: ReadonlyMap<unknown, FormerState>;
  readonly #moved: ReadonlySet<unknown>;

  constructor(former: ReadonlyMap<unknown, FormerState>) {
    this.#former = former;
    this.#moved = new Set([...former.values()].flatMap(({ hasMoved, entry }) => (hasMoved ? [entry] : [])));
  }

  entry(stored: unknown, given: unknown): Fields {
    return { ...this.fields(fields(stored), fields(given)), id: fields(stored).id };
  }

  fields(stored: Fields, given: Fields): Fields {
    const changed = Object.entries(given).map(([name, value]) => [
      name,
      this.#part(ownEntry(stored, name), value),
    ]);
    return { ...stored, ...Object.fromEntries(changed) };
  }

  #part(stored: unknown, given: unknown): unknown {
    if (isRecord(given) && (isRecord(stored) || (stored ?? null) === null)) {
      return this.fields(fields(stored), given);
    }
    if (Array.isArray(given) && (Array.isArray(stored) || (stored ?? null) === null)) {
      return this.#list(listOf(stored), given);
    }
    this.#noteReplaced(stored, given);
    return given;
  }

  #list(stored: readonly unknown[], given: readonly unknown[]): unknown[] {
    const known = new Map(stored.toReversed().map((entry) => [keyOf(entry), entry]));
    const hasIds = stored.some((entry) => idOf(entry) !== null);
    const changed = given.map((entry) => {
      if (!isRecord(entry)) return entry;
      const former =
        idOf(entry) === null ? undefined : (known.get(keyOf(entry)) ?? this.#former.get(entry)?.entry);
      if (former) return this.entry(former, entry);
      if (!known.has(keyOf(entry))) this.needsRead = true;
      return this.fields({}, entry);
    });
    // A change that ticks off several tasks is not meant to sort them.
    const sorts = given.every((entry) => !known.has(keyOf(entry)) || isOnlyId(entry));
    if (hasIds) return this.#withOthers(stored, changed, sorts);
    this.#noteReplaced(stored, changed);
    return changed;
  }

  #noteReplaced(stored: unknown, next: unknown): void {
    const isFilled = typeof stored === 'object' && Object.keys(stored ?? {}).length > 0;
    if (!isFilled || isDeepStrictEqual(stored, next)) return;
    this.needsRead = true;
    this.replaces = true;
  }

  /**
   * Adds the entries of the stored list that the change does not name, at their places. Those that it names are in the
   * given order if it `sorts` them. A new one follows the one before it.
   */
  #withOthers(stored: readonly unknown[], changed: readonly unknown[], sorts: boolean): unknown[] {
    const places = new Map(stored.map((entry, place) => [keyOf(entry), place]));
    const named = new Set(changed.map(keyOf));
    const groups: { place: number | null; entries: unknown[] }[] = [];
    for (const entry of changed) {
      const place = places.get(keyOf(entry)) ?? null;
      const last = groups.at(-1);
      if (!last || (place !== null && last.place !== null)) groups.push({ place, entries: [entry] });
      else {
        last.place ??= place;
        last.entries.push(entry);
      }
    }
    if (!sorts) groups.sort((a, b) => (a.place ?? 0) - (b.place ?? 0));
    const hasKnown = groups.some(({ place }) => place !== null);
    const list = stored.flatMap((entry) => {
      if (hasKnown && named.delete(keyOf(entry))) return groups.shift()?.entries ?? [];
      return this.#moved.has(entry) ? [] : [entry];
    });
    return [...list, ...groups.flatMap(({ entries }) => entries)];
  }
}

/** Returns the same text for an entry and its changed version, or for two equal entries without an id. */
export const keyOf = (entry: unknown): string => {
  const id = idOf(entry);
  return id === null ? jsonText(entry) : `#${id}`;
};

/**
 * Refuses an entry whose id another list has, if the change does not tell that it comes from there. It may be something
 * else, such as a product that is also in the cart.
 */
function refuseUnclearMoves(former: ReadonlyMap<unknown, FormerState>): void {
  for (const { hasMoved, isFromNamed, entry } of former.values()) {
    if (!hasMoved || isFromNamed) continue;
    const id = cutWithEllipsis(jsonText(entry.id), 80);
    throw new HttpError(
      400,
      `Die id ${id} gibt es schon in einer anderen Liste dieses Datensatzes. Soll der Eintrag von dort umziehen, dann nenn von ihm nur die id und dazu seine bisherige Liste: {"offen": [], "fertig": [{"id": ${id}}]}. Soll er in beiden stehen, dann nenn ihn in beiden. Ein neuer bekommt eine eigene id.`,
    );
  }
}

/** Refuses a change that would delete entries with ids, because it replaces what is around them. */
function refuseDeleting(before: unknown, after: unknown): void {
  if (withoutEqual(placesIn(before), placesIn(after), idKey).length === 0) return;
  const text =
    'merge löscht keine Einträge mit id, und in deinem Wert fehlen welche. Nenn sie mit, oder lösch sie mit remove.';
  throw new HttpError(400, text);
}

/**
 * Returns the entries with the given ids from the lists inside a value, such as the cards of a board or the tasks of a
 * card. Returns none if an id is missing, or if several entries have it, because a column can have the same number as a
 * card.
 */
export function entriesInside(value: unknown, ids: readonly string[]): Fields[] {
  const wanted = new Set(ids);
  const isInside = ({ level }: Place) => level > 0 || !Array.isArray(value);
  const found = placesIn(value).filter((place) => wanted.has(place.id) && isInside(place));
  const isClear = found.length === wanted.size && new Set(found.map(({ id }) => id)).size === wanted.size;
  return isClear ? found.map(({ entry }) => entry) : [];
}

/** Removes these entries from the lists inside a value. Returns null if `entriesInside` finds none. */
export function withoutInside(value: unknown, ids: readonly string[]): unknown {
  const removed = new Set<unknown>(entriesInside(value, ids));
  if (removed.size === 0) return null;
  const left = (part: unknown): unknown => {
    if (Array.isArray(part)) return part.filter((entry) => !removed.has(entry)).map(left);
    return isRecord(part)
      ? Object.fromEntries(Object.entries(part).map(([name, inner]) => [name, left(inner)]))
      : part;
  };
  return left(value);
}
