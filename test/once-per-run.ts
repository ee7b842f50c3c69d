/** Each project of a test run loads the global setup files anew, so what they share is kept in the process. */
const shared = globalThis as { norvTestSetup?: Map<string, Promise<unknown>> };

/** Calls the function only for the first project that asks for this result. All others get the same result. */
export function oncePerRun<T>(name: string, make: () => Promise<T>): Promise<T> {
  shared.norvTestSetup ??= new Map();
  const result = (shared.norvTestSetup.get(name) as Promise<T> | undefined) ?? make();
  shared.norvTestSetup.set(name, result);
  return result;
}
