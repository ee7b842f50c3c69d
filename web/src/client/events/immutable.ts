import type { ById } from '../store.ts';

// These functions never change a list or map in place. They return a new one, or the same object if nothing changes.

type WithId = { id: string };

/** Returns a new list in which the item replaces the one with the same id, or is added at the end. */
export function upsert<T extends WithId>(list: readonly T[], item: T): T[] {
  return upsertBy(list, item, ({ id }) => id);
}

/** Like `upsert`, but compares the items by `keyOf`. */
export function upsertBy<T>(list: readonly T[], item: T, keyOf: (item: T) => string): T[] {
  const key = keyOf(item);
  const index = list.findIndex((one) => keyOf(one) === key);
  return index < 0 ? [...list, item] : list.with(index, item);
}

/** Like `upsert`, but searches from the end, for items that are usually among the last. */
export function upsertLate<T extends WithId>(list: readonly T[], item: T): T[] {
  const index = list.findLastIndex(({ id }) => id === item.id);
  return index < 0 ? [...list, item] : list.with(index, item);
}

/** Returns the list with one item changed, or the same list if it doesn't contain the item. */
export function changeItem<T extends WithId>(list: T[], id: string, change: (item: T) => T): T[] {
  const index = list.findIndex((item) => item.id === id);
  const item = list[index];
  return item ? list.with(index, change(item)) : list;
}

/** Returns the map without one key, or the same map if it doesn't contain the key. */
export function withoutKey<T>(map: ById<T>, key: string): ById<T> {
  if (!Object.hasOwn(map, key)) return map;
  const { [key]: _, ...rest } = map;
  return rest;
}
