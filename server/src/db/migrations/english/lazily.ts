/** Returns a function that computes its result at the first call and then returns the same one. */
export function lazily<T>(compute: () => T): () => T {
  let result: { value: T } | undefined;
  return () => {
    result ??= { value: compute() };
    return result.value;
  };
}
