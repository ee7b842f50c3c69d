/**
 * Caches the results of `look` by key. Nothing is ever evicted, so use it only for the duration of one list or answer.
 */
export function memoize<T>(look: (key: string) => T): (key: string) => T {
  const known = new Map<string, { found: T }>();
  return (key) => {
    const entry = known.get(key) ?? { found: look(key) };
    known.set(key, entry);
    return entry.found;
  };
}
