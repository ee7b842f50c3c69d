/** Returns a function that computes its result at the first call and then returns the same one. */
export function lazily<T>(compute: () => T): () => T {
  let result: { value: T } | undefined;
  return () => {
    result ??= { value: compute() };
    return result.value;
  };
}

/**
 * A German date format that is created when it is first used. The first one in a process loads the system's language
 * data, for which the daemon's start would have to wait.
 */
export function dateFormat(
  options: Intl.DateTimeFormatOptions,
  locale = 'de-DE',
): Pick<Intl.DateTimeFormat, 'format'> {
  const created = lazily(() => new Intl.DateTimeFormat(locale, options));
  return { format: (date) => created().format(date) };
}
