/**
 * Returns the entries that `others` does not contain, compared by their texts. Each of `others` counts for one equal
 * entry, because a list can contain two equal payments or orders.
 */
export function withoutEqual<T>(
  entries: readonly T[],
  others: readonly T[],
  textOf: (entry: T) => string,
): T[] {
  const counts = new Map<string, number>();
  for (const text of others.map(textOf)) counts.set(text, (counts.get(text) ?? 0) + 1);
  return entries.filter((entry) => {
    const text = textOf(entry);
    const count = counts.get(text) ?? 0;
    counts.set(text, count - 1);
    return count <= 0;
  });
}
