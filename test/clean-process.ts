/**
 * Test files that share a process must not disturb each other. After each file this takes back its stubs and fake timers.
 * A file that has changed anything else of the process fails, and the change is taken back as well, so that no other file
 * fails in its place.
 */
import { afterAll, vi } from 'vitest';

/** The objects that are watched, with the names that a complaint uses. */
const WATCHED: Record<string, object> = {
  globalThis,
  process,
  'process.env': process.env,
  console,
  Date,
  JSON,
  Math,
};
/** The test runner and packages set these when they are loaded, as does Node when somebody listens to the process. */
const IGNORED = /^(__|VITEST|_events|chdir$|cwd$|missing(OIDC|Resource))/;

const workingFolder = process.cwd();
const before = Object.entries(WATCHED).map(([name, object]) => ({ name, object, values: valuesOf(object) }));

afterAll(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  const changed = before.flatMap(({ name, object, values }) =>
    takeBack(object, values).map((key) => `${name}.${key}`),
  );
  if (process.cwd() !== workingFolder) {
    process.chdir(workingFolder);
    changed.push('the working folder');
  }
  if (changed.length > 0) throw new Error(`These tests leave changes behind: ${changed.join(', ')}`);
});

/** Getters are left out: Node replaces many of them by their value when it is first read. */
function valuesOf(object: object): Map<string, PropertyDescriptor> {
  const all = Object.entries(Object.getOwnPropertyDescriptors(object));
  return new Map(all.filter(([key]) => !IGNORED.test(key)));
}

/** Gives the object the former values again. Returns the names of those that had changed. */
function takeBack(object: object, former: Map<string, PropertyDescriptor>): string[] {
  const present = valuesOf(object);
  const names = new Set([...former.keys(), ...present.keys()]);
  return [...names].filter((name) => {
    const descriptor = former.get(name);
    if (descriptor?.get || Object.is(descriptor?.value, present.get(name)?.value)) return false;
    if (descriptor) Object.defineProperty(object, name, descriptor);
    else Reflect.deleteProperty(object, name);
    return true;
  });
}
