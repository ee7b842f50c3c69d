/*
 * Checks which view and filters the module starts with and what it writes back. `load` stubs the
 * browser globals, with the shared `stored` map as local storage, and imports the module afresh.
 * The tests then call its setters and read the map.
 */
import { beforeEach, expect, test, vi } from 'vitest';

const stored = new Map<string, string>();

/** Loads the module as in a newly opened page, with the given window width and content of the local storage. */
async function load(width: number, kept: Record<string, unknown> = {}) {
  stored.clear();
  for (const [key, value] of Object.entries(kept)) stored.set(key, JSON.stringify(value));
  // The module reads the storage once, during its import. Without the reset, a case would go on
  // with the state of the one before.
  vi.resetModules();
  // The first whole number of a query is compared with the width in units of 16 pixels: 700 gives
  // 43.75 and 1200 gives 75.
  const matchMedia = (query: string) => ({
    matches: width / 16 >= Number(/\d+/.exec(query)?.[0]),
    addEventListener: () => {},
  });
  vi.stubGlobal('matchMedia', matchMedia);
  vi.stubGlobal('window', Object.assign(new EventTarget(), { matchMedia, location: new URL('http://x/') }));
  vi.stubGlobal('location', new URL('http://x/'));
  vi.stubGlobal('history', { state: null, replaceState: () => {} });
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: vi.fn((key: string, value: string) => stored.set(key, value)),
  });
  return import('./departments.tsx');
}

const VIEW = 'norv.departments.view';
const view = () => JSON.parse(stored.get(VIEW) ?? 'null');

beforeEach(() => vi.unstubAllGlobals());

test.each([
  [700, undefined, 'tags'],
  [1200, undefined, 'nested'],
  [700, { view: 'nested', collapsed: { dep_1: true } }, 'nested'],
  [1200, { view: 'sonstwie', collapsed: { dep_1: true } }, 'nested'],
])('at %i pixels with %o stored the view is "%s"', async (width, kept, expected) => {
  const { toggleDepartmentCollapsed } = await load(width, kept ? { [VIEW]: kept } : {});
  toggleDepartmentCollapsed('dep_1');
  // An unknown stored view discards the whole entry, including `collapsed`. So `dep_1` turns from
  // true to false only in the third case, and from unset to true in the others.
  const known = kept?.view === 'nested';
  expect(view()).toEqual({ view: expected, filter: 'all', collapsed: { dep_1: !known } });
});

test('an unchanged filter is not written again', async () => {
  const { setDepartmentFilter } = await load(1200);
  setDepartmentFilter('tasks', 'none');
  setDepartmentFilter('tasks', 'none');
  expect(localStorage.setItem).toHaveBeenCalledTimes(1);
  expect(JSON.parse(stored.get('norv.departments.filters') ?? '')).toEqual({
    needsYou: 'all',
    tasks: 'none',
  });
});
