/**
 * Returns a function that indexes a list by a key. The index is cached for each list, so a thousand rows that each look
 * up their agent need only one pass through the agents. Lists of the store never change in place, so the index stays
 * valid.
 */
export function indexBy<T, K>(keyOf: (item: T) => K): (list: readonly T[]) => ReadonlyMap<K, T> {
  return memoizePerList((list: readonly T[]) => {
    const map = new Map<K, T>();
    for (const item of list) {
      const key = keyOf(item);
      if (!map.has(key)) map.set(key, item);
    }
    return map;
  });
}

/** Like `indexBy`, for keys that several items share. The items keep their order. */
export function groupBy<T, K>(keyOf: (item: T) => K): (list: readonly T[]) => ReadonlyMap<K, readonly T[]> {
  return memoizePerList((list: readonly T[]) => {
    const map = new Map<K, T[]>();
    for (const item of list) {
      const key = keyOf(item);
      const group = map.get(key);
      if (group) group.push(item);
      else map.set(key, [item]);
    }
    return map;
  });
}

export function memoizePerList<T, R>(make: (list: readonly T[]) => R): (list: readonly T[]) => R {
  const made = new WeakMap<readonly T[], { result: R }>();
  return (list) => {
    const known = made.get(list);
    if (known) return known.result;
    const result = make(list);
    made.set(list, { result });
    return result;
  };
}

const idLookup = indexBy((item: { id: string }) => item.id);

/** Returns the item with the given id. */
export function byId<T extends { id: string }>(
  list: readonly T[] | undefined,
  id: string | null | undefined,
): T | undefined {
  // The map was built from this list, so its items have the list's type.
  return list && id ? (idLookup(list) as ReadonlyMap<string, T>).get(id) : undefined;
}

/** Compares ISO times for sorting, the later one first. */
export function newestFirst(a: string, b: string): number {
  return a === b ? 0 : a < b ? 1 : -1;
}
