import type { ById } from '../store.ts';

// Changed lists and maps are new ones, and what isn't changed stays the same object.

type WithId = { id: string };

/** A new list with the record in place of the one with its id, or at the end. */
export function upsert<T extends WithId>(list: readonly T[], item: T): T[] {
  return upsertBy(list, item, ({ id }) => id);
}

/** The same by another key. */
export function upsertBy<T>(list: readonly T[], item: T, keyOf: (item: T) => string): T[] {
  const key = keyOf(item);
  const index = list.findIndex((one) => keyOf(one) === key);
  return index < 0 ? [...list, item] : list.with(index, item);
}

/** The same for what is nearly always at the end. */
export function upsertLate<T extends WithId>(list: readonly T[], item: T): T[] {
  const index = list.findLastIndex(({ id }) => id === item.id);
  return index < 0 ? [...list, item] : list.with(index, item);
}

/** The list with one record changed; the same list when it isn't in it. */
export function replace<T extends WithId>(list: T[], id: string, change: (item: T) => T): T[] {
  const index = list.findIndex((item) => item.id === id);
  const item = list[index];
  return item ? list.with(index, change(item)) : list;
}

/** A map without one key; the same object when the key isn't in it. */
export function without<T>(map: ById<T>, key: string): ById<T> {
  if (!Object.hasOwn(map, key)) return map;
  const { [key]: _, ...rest } = map;
  return rest;
}
