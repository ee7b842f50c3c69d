/**
 * Look-ups in lists of the store, made once per list: a thousand rows that each ask for their agent cost one
 * walk through the agents. Lists never change in place, so a map stays true for as long as its list lives.
 */
export function lookup<T, K>(keyOf: (item: T) => K): (list: readonly T[]) => ReadonlyMap<K, T> {
  return perList((list: readonly T[]) => {
    const map = new Map<K, T>();
    for (const item of list) {
      const key = keyOf(item);
      if (!map.has(key)) map.set(key, item);
    }
    return map;
  });
}

/** The same for keys that several items share; items keep their order. */
export function grouped<T, K>(keyOf: (item: T) => K): (list: readonly T[]) => ReadonlyMap<K, readonly T[]> {
  return perList((list: readonly T[]) => {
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

export function perList<T, R>(make: (list: readonly T[]) => R): (list: readonly T[]) => R {
  const made = new WeakMap<readonly T[], { result: R }>();
  return (list) => {
    const known = made.get(list);
    if (known) return known.result;
    const result = make(list);
    made.set(list, { result });
    return result;
  };
}

const idLookup = lookup((item: { id: string }) => item.id);

/** The item of a list with that id. */
export function byId<T extends { id: string }>(
  list: readonly T[] | undefined,
  id: string | null | undefined,
): T | undefined {
  // The map was made from this very list, so its items are of the list's type.
  return list && id ? (idLookup(list) as ReadonlyMap<string, T>).get(id) : undefined;
}
