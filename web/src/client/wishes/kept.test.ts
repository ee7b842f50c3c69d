/*
 * Plays one window against a faked storage and clock, and checks when it takes over another
 * window's entries and when it must stay silent. Each test resets the modules and imports them
 * after the page is faked, because loading `kept.ts` picks the window's id and registers its
 * listeners. The app state must be set too, since nothing is taken over before person and server
 * are known.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openFakePage } from '../../../../test/fakes/daemon/page.ts';
import { anAppState } from '../../../../test/fakes/records.ts';

const OTHER = 'norv.window.other';

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Plays the storage that all windows share. `onWrite` is what another window does after a change. */
function openStorage(onWrite: (key: string) => void = () => {}): Record<string, string> {
  // The methods lie on the prototype, so that `Object.keys` returns only stored keys, as
  // `storedKeys` needs.
  const storage: Record<string, string> = Object.create({
    getItem: (key: string) => storage[key] ?? null,
    setItem(key: string, value: string) {
      storage[key] = value;
      onWrite(key);
    },
    removeItem: (key: string) => delete storage[key],
  });
  vi.stubGlobal('localStorage', storage);
  return storage;
}

test.each([
  ['stays with its window', true],
  ['is taken over if its window is gone', false],
])('after a sleep, an entry %s', async (_, isOpen) => {
  // The other window answers each sign, but not while the machine sleeps.
  const storage = openStorage((key) => {
    if (isOpen && key.startsWith('norv.window.')) storage[OTHER] = String(Date.now());
  });
  storage[OTHER] = String(Date.now());
  openFakePage();
  vi.resetModules();
  const { setAppState } = await import('../store.ts');
  const { keptList, personAndServer } = await import('./kept.ts');
  setAppState({ app: anAppState() });
  const entry = { window: 'other', place: personAndServer(), since: Date.now(), value: 'Bestell Leder' };
  storage['norv.kept.order.1'] = JSON.stringify(entry);
  const resume = vi.fn();
  keptList('order', resume);
  await vi.advanceTimersByTimeAsync(0);
  expect(resume).not.toHaveBeenCalled();

  window.dispatchEvent(new Event('focus'));
  // The sign's check runs 1 s later and finds 3,601 s gone, over the limit of 15 s. It therefore
  // signs again and takes over after another second, within the 2.5 s below.
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(2500);
  expect(resume.mock.calls.length > 0).toBe(!isOpen);
});

test('a closed window stays gone when another one answers', async () => {
  const storage = openStorage();
  openFakePage();
  vi.resetModules();
  const { setAppState } = await import('../store.ts');
  const { keptList } = await import('./kept.ts');
  setAppState({ app: anAppState() });
  keptList('order', vi.fn()).keep('1', 'Bestell Leder');
  const signs = () => Object.keys(storage).filter((key) => key.startsWith('norv.window.'));
  expect(signs()).toHaveLength(1);

  window.dispatchEvent(new Event('pagehide'));
  // An entry is still owned and its sign is gone, so without `isEnding` this event would write a
  // new one.
  window.dispatchEvent(Object.assign(new Event('storage'), { key: OTHER, newValue: '1' }));
  expect(signs()).toEqual([]);
});
