/*
 * Checks how `PageSaves` stores a page's changes when other windows, a slow line or lost answers
 * get in the way. `daemonWith` keeps one dataset with a revision in memory, and its windows hear
 * of a store some event-loop steps later. A save carries the revision that its page knows, so a
 * window that hasn't heard of a change yet collides with it. The tests then compare the stored
 * value, the page's value and the outcome of the saves. Where this daemon can't play a case, a
 * test passes its own `write`, `load` and `show`.
 */
import type { LiveDataset } from '@norv/shared/records/live';
import { expect, test, vi } from 'vitest';
import { liveArtifacts } from '../../client/api/live-artifacts.ts';
import { NO_ANSWER, RequestError } from '../../client/http.ts';
import { PageSaves } from './page-saves.ts';

/**
 * The refusal for a change that can't be combined with somebody else's. It names the dataset, so
 * it fits only tests that save „cards“.
 */
const CHANGED =
  '„cards“ hat gerade jemand geändert. Die Seite zeigt den neuen Stand, versuch es noch einmal.';

/** A daemon with one dataset, and windows in which a page shows it. `tick` is one step on the way of a message. */
function daemonWith(value: unknown) {
  const tick = () => new Promise((resolve) => setImmediate(resolve));
  const windows: ((dataset: LiveDataset) => void)[] = [];
  let dataset = { name: 'cards', value, rev: 5 } as LiveDataset;
  // A write based on another revision than the stored one is refused with 409: once revision 5 has
  // become 6, a write with 5 fails. Without `rev` the value is stored unconditionally, which tests
  // use for a change by somebody else. The clone keeps later changes to the caller's object out of
  // the store.
  const store = (next: unknown, rev?: number): LiveDataset => {
    if (rev !== undefined && rev !== dataset.rev) throw new RequestError('inzwischen geändert', 409);
    dataset = { ...dataset, value: structuredClone(next), rev: dataset.rev + 1 };
    for (const show of windows) show(dataset);
    return dataset;
  };
  return {
    value: () => dataset.value,
    store,
    /** Opens a page. `slow` is the number of steps that an event needs to get to it. */
    open({
      slow = 1,
      loseAnswer = (): boolean => false,
      noAnswer = new Error(NO_ANSWER),
      saveMs = 5000,
    } = {}) {
      const saves = new PageSaves(saveMs);
      const page = { value: undefined as unknown, rev: 0 };
      // Gives a dataset to `saves` and to the page, which gets its own copy. It doesn't compare
      // revisions. The event listener below does, so that a late event can't take the page back to
      // an older value.
      const give = (given: LiveDataset) => {
        saves.give('cards', given.rev, given.value);
        Object.assign(page, { value: structuredClone(given.value), rev: given.rev });
      };
      give(dataset);
      windows.push(async (given) => {
        for (let step = 0; step < slow; step++) await tick();
        if (given.rev > page.rev) give(given);
      });
      const calls = {
        // The answer is lost only after `store` has run, so the value can be in the daemon
        // although the caller sees an error. A conflict is thrown before that and doesn't ask
        // `loseAnswer`.
        async write(next: unknown, rev?: number) {
          await tick();
          const written = store(next, rev);
          await tick();
          if (loseAnswer()) throw noAnswer;
          return written;
        },
        load: async () => {
          await tick();
          if (loseAnswer()) throw noAnswer;
          return dataset;
        },
        show: give,
      };
      return {
        page,
        beginInput: () => saves.beginInput(),
        // Uses the revision that the page knows at the moment of the call. The value is cloned
        // because a caller may go on changing the same array. `isTyped` marks a value from a form,
        // for which an entry removed since the input began is a reason to refuse.
        set: (next: unknown, isTyped = false) =>
          saves.save('cards', structuredClone(next), page.rev, calls, isTyped),
      };
    },
  };
}

test('two windows add entries at the same moment, and one of them twice', async () => {
  const daemon = daemonWith([{ id: 1 }]);
  // Nine steps keep the events away long enough for the saves to start from revision 5. The two
  // lists of the first window therefore don't contain each other's entry: „c“ is sent without „a“,
  // which must not count as a removal of „a“.
  const [first, second] = [daemon.open({ slow: 9 }), daemon.open({ slow: 9 })];
  const with_ = (entry: object) => [...(first.page.value as object[]), entry];
  await Promise.all([
    first.set(with_({ id: 'a' })),
    second.set([{ id: 'b' }, { id: 1 }]),
    first.set(with_({ id: 'c' })),
    second.set([{ id: 1 }, { id: 2 }]),
  ]);
  const ids = (daemon.value() as { id: unknown }[]).map(({ id }) => id);
  expect(ids).toHaveLength(5);
  expect(new Set(ids)).toEqual(new Set([1, 2, 'a', 'b', 'c']));
});

test('two people who mark the same order at the same moment mark no other one', async () => {
  const daemon = daemonWith([{ id: 4710, paid: 'Jo' }]);
  const [first, second] = [daemon.open({ slow: 9 }), daemon.open({ slow: 9 })];
  const marked = (mark: object) => [
    { id: 4710, paid: 'Jo' },
    { id: 4711, ...mark },
  ];
  // Both windows add an entry with the id 4711, but with different contents. The first one is
  // stored. The second is refused instead of being merged into it or added as another entry with
  // the same id.
  const saves = await Promise.allSettled([
    first.set(marked({ welcomed: 'Jo' })),
    second.set(marked({ paid: 'Kim' })),
  ]);
  expect(saves.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(daemon.value()).toEqual(marked({ welcomed: 'Jo' }));
  // The page now has the first mark, so the second one can be made again.
  await second.set(marked({ welcomed: 'Jo', paid: 'Kim' }));
  expect(daemon.value()).toEqual(marked({ welcomed: 'Jo', paid: 'Kim' }));
});

test('a page that goes on with its own value saves each change once, before it hears of the first', async () => {
  // The page pushes to one array and sends it three times, as x a, x a b and x a b c, before an
  // event reaches it. If each list were compared with the value of revision 5, „a“ would be added
  // three times.
  const list: unknown[] = ['x'];
  const daemon = daemonWith(list);
  const { set } = daemon.open({ slow: 4 });
  const saves = ['a', 'b', 'c'].map((entry) => {
    list.push(entry);
    return set(list);
  });
  await Promise.all(saves);
  expect(daemon.value()).toEqual(['x', 'a', 'b', 'c']);

  const typing = daemonWith('');
  const field = typing.open({ slow: 3 });
  const texts = [];
  // One step between the texts is less than the three that an event needs, so the field is ahead
  // of what the page has heard. Its own earlier texts must not be taken for somebody else's
  // change.
  for (const text of ['H', 'Ha', 'Hal', 'Hall', 'Hallo']) {
    texts.push(field.set(text));
    await new Promise((resolve) => setImmediate(resolve));
  }
  await Promise.all(texts);
  expect(typing.value()).toBe('Hallo');
});

test('people who count the stock together keep all of their numbers', async () => {
  for (const stock of [
    [{ id: 'eggs', left: 1 }, { id: 'milk', left: 1 }, { id: 'tea' }],
    { eggs: 1, milk: 1 },
  ]) {
    const daemon = daemonWith(stock);
    const [first, second] = [daemon.open({ slow: 9 }), daemon.open({ slow: 9 })];
    const counted = (id: 'eggs' | 'milk', left: number) =>
      Array.isArray(stock)
        ? stock.map((entry) => (entry.id === id ? { id, left } : entry))
        : { ...stock, [id]: left };
    // Each window sends the whole stock with the old number for the other item: eggs 180 with milk
    // 1, and eggs 1 with milk 12. Only the number that differs from the window's starting value
    // may be stored. This holds for a list with ids as well as for an object with keys.
    await Promise.all([first.set(counted('eggs', 180)), second.set(counted('milk', 12))]);
    const all = Array.isArray(stock)
      ? [{ id: 'eggs', left: 180 }, { id: 'milk', left: 12 }, { id: 'tea' }]
      : { eggs: 180, milk: 12 };
    expect(daemon.value()).toEqual(all);
  }
});

test.each([null, { roses: 'Jo' }])('people who sign up at once in %j all stay on the list', async (list) => {
  const daemon = daemonWith(list);
  const windows = ['cake', 'band', 'cake'].map((task) => ({ task, ...daemon.open({ slow: 9 }) }));
  // Spreading null gives an empty object, so the same line covers a list that doesn't exist yet.
  // The third window wants „cake“, which the first one has just taken, and is the only one
  // refused.
  const saves = windows.map(({ task, set }, nr) => set({ ...list, [task]: `P${nr}` }));
  const results = await Promise.allSettled(saves);
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'rejected']);
  expect(daemon.value()).toEqual({ ...list, cake: 'P0', band: 'P1' });
});

test('two people who each take one from the stock at the same moment are not counted as one', async () => {
  const daemon = daemonWith({ eggs: 5, tea: 1 });
  const [first, second] = [daemon.open({ slow: 9 }), daemon.open({ slow: 9 })];
  // Both windows count from 5 to 4. The second value equals the stored one, but accepting it would
  // hide that two were taken, so equality alone doesn't make a save succeed.
  const taken = { eggs: 4, tea: 1 };
  const saves = await Promise.allSettled([first.set(taken), second.set(taken)]);
  expect(saves.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  // The refusal is certain, so the same value is refused again.
  Object.assign(second.page, { value: { eggs: 5, tea: 1 }, rev: 5 });
  await expect(second.set(taken)).rejects.toThrow(CHANGED);
});

test.each([
  [[{ school: 'Hafen' }], [{ school: 'Hafen' }, 'new']],
  [[{ id: 'a' }], [{ id: 'a' }, 'new']],
  [[], ['new']],
])('%j is left of a list to which an order comes at the same moment', async (left, expected) => {
  const list = [{ id: 'a' }, { school: 'Hafen' }];
  const daemon = daemonWith(list);
  const { set } = daemon.open({ slow: 9 });
  // Stored before the save, while the page still has revision 5 with two entries. The save
  // therefore has to remove only what the page took out and keep „new“, also for the entry without
  // an id and when the page empties the list.
  daemon.store([...list, 'new']);
  await set(left);
  expect(daemon.value()).toEqual(expected);
});

test('one of two equal orders is not removed while another one comes, because they look the same', async () => {
  const daemon = daemonWith(['Hafen', 'Hafen']);
  const { set } = daemon.open({ slow: 9 });
  daemon.store(['Hafen', 'Hafen', 'new']);
  await expect(set(['Hafen'])).rejects.toThrow(CHANGED);
});

test('a change that would undo another one is refused, and the page gets the newest value', async () => {
  const daemon = daemonWith([{ id: 1 }, { id: 2 }]);
  const { page, set } = daemon.open({ slow: 9 });
  const others = [{ id: 1, done: true }, { id: 2 }];
  for (const change of [[{ id: 1, title: 'Neu' }, { id: 2 }], [{ id: 2 }, { id: 1 }], [{ id: 2 }], []]) {
    // Puts the page back to the first value and revision 5, although the daemon has moved on, so
    // that each change starts from the same outdated state. The four changes give entry 1 a title,
    // swap the entries, remove entry 1 and empty the list. Each touches the entry that somebody
    // else has marked as done, and even the title, a different field, is refused.
    Object.assign(page, { value: [{ id: 1 }, { id: 2 }], rev: 5 });
    daemon.store(others);
    await expect(set(change)).rejects.toThrow(CHANGED);
    expect([daemon.value(), page.value]).toEqual([others, others]);
  }
  daemon.store('anders');
  await expect(set([{ id: 1, done: true }])).rejects.toThrow(CHANGED);
  expect([daemon.value(), page.value]).toEqual(['anders', 'anders']);
});

test('an entry that a sign-in page has swallowed does not count as saved', async () => {
  // The write succeeds, but with an object that has no revision and no value. That isn't a stored
  // dataset, so the save has to fail as if no answer had come.
  const calls = { write: async () => ({}) as LiveDataset, load: async () => ({}) as never, show: () => {} };
  await expect(new PageSaves().save('cards', ['a'], 0, calls)).rejects.toThrow(NO_ANSWER);
});

test('a refusal for another reason reaches the page', async () => {
  const daemon = daemonWith([]);
  const { set } = daemon.open();
  const { store } = daemon;
  const saves = new PageSaves();
  saves.give('cards', 5, []);
  const refuse = async () => {
    throw new RequestError('ist verborgen', 409);
  };
  // `load` returns the same revision 5 from which the save started, so a changed dataset can't be
  // the reason for the 409 and the error is passed on. Below, the revision has really moved from 5
  // to 6, and the same status leads to a merge into 1 and 2.
  const calls = { write: refuse, load: async () => ({ rev: 5, value: [] }) as never, show: () => {} };
  await expect(saves.save('cards', [1], 5, calls)).rejects.toThrow('ist verborgen');
  store([1], 5);
  expect((await set([2])).value).toEqual([1, 2]);
});

test.each([new Error(NO_ANSWER), new RequestError('Server nicht erreichbar', 504)])(
  'an entry whose save got no answer is not added twice: %s',
  async (noAnswer) => {
    // While this is true, the answers of writes and loads are lost alike, but the daemon has
    // already stored „a“. The page then sends „a“ again together with „b“, and only „b“ may be
    // added.
    let isLost = true;
    const daemon = daemonWith([]);
    const { set } = daemon.open({ slow: 50, loseAnswer: () => isLost, noAnswer, saveMs: 300 });
    await expect(set(['a'])).rejects.toThrow(NO_ANSWER);
    isLost = false;
    await set(['a', 'b']);
    expect(daemon.value()).toEqual(['a', 'b']);

    isLost = true;
    const other = daemonWith({ eggs: 1, tea: 1 });
    const stock = other.open({ slow: 50, loseAnswer: () => isLost, noAnswer, saveMs: 300 });
    await expect(stock.set({ eggs: 180, tea: 1 })).rejects.toThrow(NO_ANSWER);
    isLost = false;
    // The repeated value is already stored by the save whose answer was lost, so it succeeds.
    // Without a lost answer, an equal value from another window is refused, as the test with the
    // eggs shows.
    expect(await stock.set({ eggs: 180, tea: 1 })).toMatchObject({ value: { eggs: 180, tea: 1 } });
  },
);

test.each([
  [[], [{ id: 'hand-1' }]],
  [{ eggs: 1 }, { eggs: 180 }],
  [['a', 'b'], ['b']],
])('a save counts if only its answer was lost: %j → %j', async (before, after) => {
  const daemon = daemonWith(before);
  // The line stays away for a moment.
  const lost = [true, true, false];
  const { page, set } = daemon.open({ slow: 50, loseAnswer: () => lost.shift() ?? false });
  // The first two answers are lost and the third gets through. Revision 6 proves that the value
  // was stored exactly once, as a second write would have led to 7.
  expect(await set(after)).toMatchObject({ rev: 6, value: after });
  expect(page).toEqual({ rev: 6, value: after });
});

test('a change that never left does not count as saved when somebody else has made the same one', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')));
  const saves = new PageSaves();
  saves.give('stock', 5, { eggs: 7 });
  const calls = {
    write: (value: unknown, rev: number, signal: AbortSignal) =>
      liveArtifacts.writeDataset('art_1', 'stock', { value, rev, origin: 'page' }, signal),
    // Somebody else has stored the very value that this save wanted. `fetch` failed before
    // anything was sent, so the equal value is no proof that the save arrived.
    load: async () => ({ name: 'stock', rev: 6, value: { eggs: 6 } }) as LiveDataset,
    show: () => {},
  };
  await expect(saves.save('stock', { eggs: 6 }, 5, calls)).rejects.toThrow(NO_ANSWER);
  vi.unstubAllGlobals();
});

test('after a save without an answer, a further equal entry is stored, too', async () => {
  let isLost = true;
  const daemon = daemonWith([]);
  // This error isn't one of those that stand for a missing answer in the tests above, and it
  // reaches the page unchanged. The daemon has stored the first „Kaffee“ nevertheless, and the
  // next list with two of them has to end as two, not one or three.
  const noAnswer = new Error('Keine Antwort');
  const { page, set } = daemon.open({ slow: 50, loseAnswer: () => isLost, noAnswer });
  await expect(set(['Kaffee'])).rejects.toThrow(noAnswer);
  isLost = false;
  await set(['Kaffee', 'Kaffee']);
  expect(daemon.value()).toEqual(['Kaffee', 'Kaffee']);

  // The page now knows both entries, and somebody else adds a third one at the same moment.
  daemon.store(['Kaffee', 'Kaffee', 'Tee']);
  await set([...(page.value as string[]), 'Kaffee']);
  expect(daemon.value()).toEqual(['Kaffee', 'Kaffee', 'Tee', 'Kaffee']);
});

test('a page that has lost the dataset, and does not know that it is back, replaces nothing', async () => {
  const daemon = daemonWith(['a', 'b']);
  const { page, set } = daemon.open({ slow: 9 });
  // Revision 0 stands for a page without a value, while the daemon is still at 5. The list with
  // „c“ is therefore added to the stored entries and doesn't replace them.
  Object.assign(page, { value: undefined, rev: 0 });
  await set(['c']);
  expect(daemon.value()).toEqual(['a', 'b', 'c']);
});

test('on a slow line, an entry that is typed again does not remove the one after it', async () => {
  const daemon = daemonWith([]);
  const { page, set } = daemon.open({ slow: 30 });
  await Promise.all([set(['Eier']), set(['Eier', 'Milch']), set(['Eier', 'Milch', 'Brot'])]);
  // The page hears of its first save only now, and so shows a list without milk.
  while (page.rev < 6) await new Promise((resolve) => setImmediate(resolve));
  // This list equals the second save of the same page, but it is now based on the first one, which
  // shows only „Eier“. It has to count as a newly added „Milch“, not as a return to the earlier
  // list, which would remove „Brot“.
  await set(['Eier', 'Milch']);
  expect(daemon.value()).toEqual(['Eier', 'Milch', 'Brot', 'Milch']);
});

test('a save on a dead line ends in time, so that the next one is not held up', async () => {
  const saves = new PageSaves(50);
  const stored = { name: 'cards', rev: 6, value: ['b'] } as LiveDataset;
  const calls = { load: async () => stored, show: () => {} };
  // Settles only if its signal is aborted, and then 20 ms later. Without an abort, this save would
  // stay pending for good.
  const hang = (_value: unknown, _rev: number, signal: AbortSignal) =>
    new Promise<LiveDataset>((_, reject) => {
      signal.onabort = () => setTimeout(() => reject(signal.reason), 20);
    });
  // Shows whether the waiting save was sent. It fails together with the one before it and its
  // write is never called, but a save started afterwards goes through.
  const late = vi.fn(async () => stored);
  const lost = saves.save('cards', ['a'], 0, { ...calls, write: hang });
  const waiting = saves.save('cards', ['a', 'b'], 0, { ...calls, write: late });
  await expect(lost).rejects.toThrow(NO_ANSWER);
  await expect(waiting).rejects.toThrow(NO_ANSWER);
  expect(late).not.toHaveBeenCalled();
  expect(await saves.save('cards', ['b'], 0, { ...calls, write: late })).toBe(stored);
});

test('a form whose entry was removed meanwhile is not saved', async () => {
  type Party = { id: string; deposit: number };
  const [ada, ben] = [
    { id: 'ada', deposit: 40 },
    { id: 'ben', deposit: 50 },
  ];
  const daemon = daemonWith([ada, ben]);
  const { page, set, beginInput } = daemon.open();
  const typeFor = (id: string, deposit: number) =>
    set(
      (page.value as Party[]).map((party) => (party.id === id ? { ...party, deposit } : party)),
      true,
    );
  // Ben already has 50, so this typed value changes nothing. It is accepted all the same, because
  // no entry has been removed.
  await typeFor('ben', 50);
  daemon.store([ben]);
  await vi.waitFor(() => expect(page.value).toEqual([ben]));
  // Ada is no longer in the page's list, so `map` finds nothing to change and returns Ben alone.
  // The value equals the stored one, and without the refusal the person would believe that the 45
  // had been saved.
  await expect(typeFor('ada', 45)).rejects.toThrow('Nichts gespeichert: Aus „cards“ hat jemand');
  // An input after the removal may be for another list, which a form saves together with this one.
  beginInput();
  await set([ben], true);
  // An entry that the person takes back at once is a change, although the page ends with the value that it was given.
  await Promise.all([typeFor('ben', 55), typeFor('ben', 50)]);
  expect(daemon.value()).toEqual([ben]);
});

test.each([
  ['card', 'moved', { open: [{ id: 1 }, { id: 2 }], done: [] }, { open: [{ id: 2 }], done: [{ id: 1 }] }],
  [
    'card',
    'deleted from a listed column',
    { columns: [{ id: 'open', cards: [{ id: 1 }, { id: 2 }] }] },
    { columns: [{ id: 'open', cards: [{ id: 2 }] }] },
  ],
  [
    'card',
    'moved between columns without ids',
    { columns: [{ cards: [{ id: 1 }] }, { cards: [] }] },
    { columns: [{ cards: [] }, { cards: [{ id: 1 }] }] },
  ],
  ['day', 'deleted', { mo: { who: 'Ada' }, di: { who: 'Ben' } }, { di: { who: 'Ben' } }],
])('a form whose %s was %s meanwhile is not saved', async (_what, _how, before, after) => {
  const daemon = daemonWith(before);
  const { page, set, beginInput } = daemon.open();
  // The input begins before the other change, so the entry disappears while the form is open. The
  // cases find it by its id across columns, by its place where columns have no ids, or by its key.
  beginInput();
  daemon.store(after);
  await vi.waitFor(() => expect(page.value).toEqual(after));
  // The form looks for its entry where it was, and finds nothing to change.
  await expect(set(after, true)).rejects.toThrow('gelöscht oder verschoben');
  // This input begins after the change, so the very value that was just refused is now accepted.
  beginInput();
  await set(after, true);
});
