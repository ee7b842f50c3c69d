/** Looks each key up once, however often it is asked for. For one list or answer: nothing is ever forgotten. */
export function onceEach<T>(look: (key: string) => T): (key: string) => T {
  const known = new Map<string, { found: T }>();
  return (key) => {
    const entry = known.get(key) ?? { found: look(key) };
    known.set(key, entry);
    return entry.found;
  };
}
