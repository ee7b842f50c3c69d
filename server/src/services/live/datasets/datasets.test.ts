/*
 * Checks the life of a dataset's value: who may write it and how, what a write does to revision,
 * history, triggers and events, and what happens when lists, histories or the whole page reach
 * their limits. Each test builds its own scene and writes through one of two ways, as an agent or
 * webhook or as a person, then reads back the stored value, the emitted events or the chat
 * messages. Entries that no longer fit into a list are kept beside the page as older ones and
 * return when there is room. Many numbers are chosen to hit a limit exactly, and the order of the
 * writes within a test matters.
 */
import { appBound } from '@norv/shared/live/rules';
import type { LiveSchema } from '@norv/shared/records/live';
import { OWNER_ID } from '@norv/shared/team/people';
import { expect, test, vi } from 'vitest';
import { keptDatasets } from '../held/kept.ts';
import { configureHook } from '../share/hook.ts';
import { allSummaries, liveSummary, stateKey } from '../summary.ts';
import { liveScene } from '../testing.ts';
import { missingEntries, withoutCopied } from './lists.ts';
import { moveEntries } from './move.ts';
import { addOlder } from './older.ts';
import { datasetHistory } from './read.ts';
import { appDatum } from './stored.ts';
import { userWrite, writeDataset } from './write.ts';

test('a write increases the revision, adds to the history, checks the triggers and then informs the clients', () => {
  const { live, ada, write, eventsOf } = liveScene({ datasets: { a: {} } });
  const order: unknown[] = [];
  // Replaces the trigger check with a recorder. The count of events sent so far shows that the
  // check runs before the clients hear of the same write.
  live.checkDatasetTriggers = (_artifact, name, value, _writer, previous) => {
    order.push([name, value, previous, eventsOf('artifact.data').length]);
  };
  write('a', { x: 1 });
  // Writing an equal value changes nothing here: the revision ends at 2 after three calls, and
  // neither the recorder nor the history sees this one.
  write('a', { x: 1 });
  // `JSON.parse` creates `__proto__` as an own field, whereas an object literal would set the
  // prototype. The merge must keep it as ordinary data.
  write('a', JSON.parse('{"y":2,"__proto__":3}'), 'merge');
  expect(live.dataset('art_1', 'a')).toMatchObject({
    rev: 2,
    origin: 'agent',
    actor: ada,
    freshness: 'fresh',
  });
  expect(JSON.stringify(live.values('art_1').a)).toBe('{"x":1,"y":2,"__proto__":3}');
  expect(order.map((call) => JSON.stringify(call))).toEqual([
    '["a",{"x":1},null,0]',
    '["a",{"x":1,"y":2,"__proto__":3},{"x":1},1]',
  ]);
  expect(datasetHistory(live, 'art_1', 'a', 0)).toMatchObject([{ value: { x: 1, y: 2 } }]);
  expect(datasetHistory(live, 'art_1', 'a')).toHaveLength(2);

  // `constructor` is inherited by every plain object, so looking up names in the schema must not
  // find it.
  expect(() => write('constructor', 1)).toThrow('Datensatz „constructor“ steht nicht im Schema (a).');
  expect(() => write('a', [1], 'merge')).toThrow('merge braucht ein Objekt');
  // The dataset is at revision 2 by now, so a writer who has last seen revision 1 is refused
  // instead of overwriting the newer value.
  const stale = { origin: 'agent', actor: ada, rev: 1 } as const;
  expect(() => writeDataset(live, 'art_1', 'a', 'set', { x: 1 }, stale)).toThrow('wurde inzwischen geändert');
});

test("an agent's list or board is not replaced by one entry", () => {
  const { live, write } = liveScene({ datasets: { tasks: {}, board: {} } });
  const board = { open: [{ id: 1 }], done: [] };
  write('tasks', [{ id: 1 }]);
  write('board', board);
  expect(() => write('tasks', { id: 2 }, 'merge')).toThrow('Neue hängst du mit append an');
  expect(() => write('tasks', [{ id: 2 }], 'merge')).toThrow('Neue hängst du mit append an');
  expect(() => write('board', { id: 2 }, 'append')).toThrow('„board“ ist keine Liste.');
  expect(live.values('art_1')).toEqual({ tasks: [{ id: 1 }], board });
  // An empty list holds nothing that could be lost, so merging may turn it into a board.
  write('tasks', []);
  write('tasks', board, 'merge');
  expect(live.values('art_1').tasks).toEqual(board);
});

test('a list of agents drops its oldest entries when it is full', () => {
  const { live, write } = liveScene({ datasets: { calls: {} } });
  // Each text takes 50,000 bytes, since "ä" has two in UTF-8. Forty entries come to about 2 MB, of
  // which 19 at most fit into 1 MB.
  const entry = (n: number) => ({ n, text: 'ä'.repeat(25_000) });
  for (let n = 0; n < 40; n++) write('calls', entry(n), 'append');
  const kept = live.values('art_1').calls as { n: number }[];
  expect(kept.at(-1)?.n).toBe(39);
  expect(kept.length).toBeGreaterThan(17);
  expect(Buffer.byteLength(JSON.stringify(kept))).toBeLessThanOrEqual(1_000_000);
  // The text and its quotes are 1,000,002 bytes, so this entry could not fit even into an empty
  // list and is refused.
  expect(() => write('calls', 'x'.repeat(1_000_000), 'append')).toThrow(
    'Datensatz zu groß (1000 kB, max. 1 MB).',
  );
  // The number of entries is limited only in a list of mere numbers or texts.
  write('calls', []);
  write('calls', Array(700).fill(1), 'append');
  expect(live.values('art_1').calls).toEqual(Array(500).fill(1));
});

test('only their size limits what people type and the records of agents, and people read of it before', () => {
  const { live, store, chat, write } = liveScene({ datasets: { members: { writable: 'user' }, bills: {} } });
  const type = (value: unknown) => userWrite(live, 'art_1', 'members', value, { origin: 'page' });
  const lines = () => store.messages(chat.id).map(({ text }) => text);
  const members = Array.from({ length: 800 }, (_, nr) => ({ nr }));
  type(members);
  expect(write('members', { nr: 800 }, 'append').filling).toBeUndefined();
  expect(live.dataset('art_1', 'members')).toMatchObject({ value: [...members, { nr: 800 }] });
  expect(lines()).toEqual([]);
  for (const from of [0, 400]) write('bills', members.slice(from, from + 400), 'append');
  expect(live.values('art_1').bills).toHaveLength(800);

  // An earlier version of Norvd has taken the oldest entries out of such lists.
  addOlder(store, 'art_1', 'members', [{ nr: -1 }], '2026-09-23T10:00:00.000Z');
  // Resuming brings the older entry back into the list, as there is room: 801 entries and this one
  // are 802.
  live.resume();
  expect(live.dataset('art_1', 'members').value).toHaveLength(802);
  expect(type({ open: ['x'.repeat(920_000)] }).filling).toBe('92 % des Platzes');
  expect(lines()).toEqual([expect.stringContaining('nimmt die Seite dort keine Eingaben mehr an')]);

  // After a full list has lost its oldest entries to an agent's new ones, people can still add some.
  type(Array(990).fill('x'.repeat(1000)));
  // The 990 texts take about 993 kB and these ten another 10 kB, so some of the oldest must go.
  // Dropping just enough would leave no room for the 5000 characters typed next.
  write('members', Array(10).fill('y'.repeat(1000)), 'append');
  const { value, older } = live.dataset('art_1', 'members');
  // Of 990 + 10 + 1 = 1001 entries, just those already moved out by the agent's write are missing,
  // so the person's own write drops nothing more.
  expect(type([...(value as string[]), 'z'.repeat(5000)]).value).toHaveLength(1001 - (older ?? 0));
});

test.each(['id', 'name'])('finds the missing one of thousands of changed records by %s', (key) => {
  const records = Array.from({ length: 20_000 }, (_, nr) => ({ [key]: nr, open: true }));
  // Every record left has a new field, so no entry equals its old state and matching must go by
  // the key. Comparing each with each would take about 400 million steps, which the time limit is
  // meant to catch.
  const changed = records.slice(1).map((record) => ({ ...record, done: true }));
  const start = performance.now();
  expect(missingEntries(records, changed)).toEqual([records[0]]);
  expect(withoutCopied(records, changed.reverse())).toEqual([records[0]]);
  expect(performance.now() - start).toBeLessThan(5000);
});

test('a full list keeps its oldest orders, and people read of it before', () => {
  const { engine, live, store, chat, write } = liveScene({ datasets: { orders: {} } });
  configureHook(engine.share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  const order = (value: unknown) =>
    writeDataset(live, 'art_1', 'orders', 'append', value, { origin: 'webhook', actor: 'webhook' });
  const lines = () => store.messages(chat.id).map(({ text }) => text);
  const older = () =>
    keptDatasets(live, live.artifact('art_1')).map(({ dataset, value }) => [dataset, value]);
  const numbers = (from: number, to: number) => Array.from({ length: to - from }, (_, n) => from + n);
  expect(order(numbers(0, 448)).filling).toBeUndefined();
  write('orders', 448, 'append');
  expect(lines()).toEqual([]);
  // The warning starts at 450 of 500 entries, and the 449 before it have caused no message. The
  // second order above that mark does not write to the chat again.
  expect([order(449).filling, order(450).filling]).toEqual([
    '450 von 500 Einträgen',
    '451 von 500 Einträgen',
  ]);
  // Orders that an agent only takes out of the list are deleted, so people read that it should move them.
  expect(lines()).toEqual([
    expect.stringMatching(
      /„orders“ ist fast voll \(450 von 500 Einträgen\).* in eine andere Liste verschieben/,
    ),
  ]);
  expect(live.contextText('art_1')).toContain('- orders (fast voll: 451 von 500 Einträgen');
  const triggers = vi.spyOn(live, 'checkDatasetTriggers');
  // These 51 orders raise 451 entries to 502, so 0 and 1 leave the list, and the next single entry
  // pushes out 2.
  order(numbers(451, 502));
  write('orders', 502, 'append');
  expect([live.values('art_1').orders, older()]).toEqual([numbers(3, 503), [['orders', [0, 1, 2]]]]);
  expect(live.contextText('art_1')).toContain('unvollständig: 3 ältere Einträge passen nicht auf die Seite');
  // An agent must not read that somebody has deleted the oldest orders.
  expect(triggers.mock.calls.map(([, , , , previous]) => previous)).toEqual([
    numbers(2, 451),
    numbers(3, 502),
  ]);
  // The history stores only the new entries of each webhook call.
  expect(datasetHistory(live, 'art_1', 'orders', 2)[1]?.value).toEqual(numbers(451, 502));
  // A single call with more entries than the list can hold is refused as a whole, although a
  // longer list is otherwise cut by moving out its oldest entries.
  expect(() => order(Array(501).fill(1))).toThrow('höchstens 500 Einträge auf einmal, hier sind es 501');

  // When there is no more room for older entries either, a new order is refused, so that none is lost unseen.
  const long = 'x'.repeat(600_000);
  // Two of these texts exceed 1 MB, so from the second on each pushes out the one before. After
  // nine, one is in the list and eight are kept with the 503 numbers.
  for (let count = 0; count < 9; count++) order(long);
  expect(older()).toEqual([['orders', [...numbers(0, 503), ...Array(8).fill(long)]]]);
  expect(() => order(long)).toThrow('ihre älteren Einträge sind es auch');
  expect(live.values('art_1').orders).toEqual([long]);
  // The entry with this id might be among the older ones, so a merge that finds no match in the
  // list is refused and adds nothing.
  expect(() => write('orders', { id: 1 }, 'merge')).toThrow('merge ändert nur vorhandene');
  live.enable('art_1', { datasets: { sales: { renamedFrom: 'orders' } } });
  expect(older()).toEqual([['sales', expect.any(Array)]]);
  // The list has room for one of its older entries, so only the newest of them comes back.
  write('sales', []);
  // Beside the page were 503 numbers and 8 long texts, 511 in all. One has come back, which leaves
  // 510.
  expect(live.dataset('art_1', 'sales')).toMatchObject({ value: [long], older: 510 });
});

test("done orders are all on the page, because only the webhook's own list has a limited number", () => {
  const { engine, live, ada, write } = liveScene({ datasets: { orders: {}, done: {} } });
  configureHook(engine.share, 'art_1', { dataset: 'orders', mode: 'append' }, OWNER_ID);
  // Each batch is moved on before the next arrives, so the webhook's list stays below 500 while
  // the other one grows to 800.
  for (const from of [0, 400]) {
    const orders = Array.from({ length: 400 }, (_, nr) => ({ id: from + nr, total: 10 }));
    writeDataset(live, 'art_1', 'orders', 'append', orders, { origin: 'webhook', actor: 'webhook' });
    const ids = orders.map(({ id }) => id);
    const lists = { from: 'orders', to: 'done' };
    moveEntries(live, live.artifact('art_1'), lists, ids, { origin: 'agent', actor: ada });
  }
  write('done', { id: 800, total: 10 }, 'append');
  const { value, older, filling } = live.dataset('art_1', 'done');
  expect([value, older, filling]).toEqual([expect.objectContaining({ length: 801 }), undefined, undefined]);
});

test('people read once that a list is nearly full, not each time it has lost its oldest entries', () => {
  const { live, store, chat } = liveScene({ datasets: { orders: {} } });
  const order = { text: 'x'.repeat(30_000) };
  // At about 30 kB each, some 33 orders fill the list, so later calls keep pushing out old ones.
  // The fill level moves around the mark without a second message.
  for (let count = 0; count < 60; count++) {
    writeDataset(live, 'art_1', 'orders', 'append', order, { origin: 'webhook', actor: 'webhook' });
  }
  expect(live.dataset('art_1', 'orders').older).toBeGreaterThan(20);
  expect(store.messages(chat.id).map(({ text }) => text)).toEqual([expect.stringContaining('ist fast voll')]);
});

test('entries that come back into a list leave room for new ones and for other datasets', () => {
  const others = { a: {}, b: {}, c: {}, d: {} };
  const { live, write } = liveScene({ datasets: { notes: { writable: 'user' }, ...others } });
  const long = (count: number) => Array.from({ length: count }, () => 'x'.repeat(3000));
  // Each round adds about 900 kB, so the list keeps roughly the last round and the rest waits
  // beside the page.
  for (let round = 0; round < 3; round++) write('notes', long(300), 'append');
  const shorten = () => userWrite(live, 'art_1', 'notes', long(100), { origin: 'user' });
  const add = () => {
    const { value } = live.dataset('art_1', 'notes');
    userWrite(live, 'art_1', 'notes', [...(value as unknown[]), 'neu'], { origin: 'user' });
  };
  shorten();
  // The person leaves 100 entries, and older ones fill the gap. They must not fill it to the brim,
  // or the note added next would be refused.
  expect((live.values('art_1').notes as unknown[]).length).toBeGreaterThan(250);
  add();
  shorten();
  // The four other datasets now take almost 4 of the 5 MB for the whole page, so the room for
  // returning entries is limited by the total as well. At the end one of them must still be able
  // to grow by 9 kB.
  for (const name of Object.keys(others)) write(name, 'x'.repeat(990_000));
  shorten();
  add();
  write('a', 'x'.repeat(999_000));
});

test('the size limits of values are exact', () => {
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  const { write, eventsOf } = liveScene({ datasets: Object.fromEntries(names.map((name) => [name, {}])) });
  // The quotes of a JSON text take two bytes, so the stored value has exactly the size asked for.
  const text = (bytes: number) => 'x'.repeat(bytes - 2);
  expect(() => write('a', text(1_000_001))).toThrow('zu groß');
  // Five values of 1 MB reach the total of 5 MB exactly, which is allowed, and a single digit more
  // is not.
  for (const name of names.slice(0, 5)) write(name, text(1_000_000));
  expect(() => write('f', 1)).toThrow('Alle Datensätze zusammen über 5 MB.');
  write('a', text(16_000));
  write('b', text(16_001));
  // A value of 16,000 bytes still travels in the event. One byte more, and viewers get null with a
  // mark that the value is large.
  const [small, large] = eventsOf('artifact.data').slice(-2);
  expect(small?.dataset).toMatchObject({ value: text(16_000) });
  expect(large?.dataset).toMatchObject({ value: null, large: true });
});

test('the history is limited to 500 entries, 30 days and 10 MB, but always keeps the newest entry', () => {
  const { store, write, passSeconds } = liveScene({ datasets: { a: {} } });
  const entries = () => store.db.prepare('SELECT count(*) FROM artifact_data_history').pluck().get();
  for (let n = 0; n < 502; n++) write('a', n);
  expect(entries()).toBe(500);
  passSeconds(31 * 86_400);
  write('a', 'neu');
  // The value that was replaced just now is not old, whenever it was written.
  expect(entries()).toBe(2);
  // One digit, 999,997 characters and two quotes make exactly 1,000,000 bytes, so 10 MB hold ten
  // entries. The changing digit keeps neighbouring writes from being equal, which would add no
  // history.
  for (let n = 0; n < 12; n++) write('a', `${n % 10}${'x'.repeat(999_997)}`);
  expect(entries()).toBe(10);
});

test('writing an unchanged value keeps a dataset fresh if it expects regular values', () => {
  const { live, write, passSeconds, eventsOf, store } = liveScene({ datasets: { open: { every: 60 } } });
  const triggers = vi.spyOn(live, 'checkDatasetTriggers');
  const summary = () => liveSummary(live, store.artifact('art_1')!);
  expect(summary()).toMatchObject({ freshness: 'empty', updated: null, staleAt: null });
  for (let minute = 0; minute < 10; minute++) {
    passSeconds(60);
    write('open', 0);
  }
  // A dataset becomes overdue two intervals after its last write, even an unchanged one: 120
  // seconds later it is still fresh, and one second more is too late.
  expect(summary()).toMatchObject({ freshness: 'fresh', staleAt: '2026-09-23T10:12:00.000Z' });
  expect(live.dataset('art_1', 'open').rev).toBe(1);
  expect(datasetHistory(live, 'art_1', 'open')).toHaveLength(1);
  expect(triggers).toHaveBeenCalledTimes(1);
  // The first of the ten writes stores the value, and the other nine only tell viewers that it is
  // still the same.
  expect(eventsOf('artifact.data').filter(({ same }) => same)).toHaveLength(9);
  const key = stateKey(live, live.artifact('art_1'), ['open']);
  passSeconds(120);
  expect(summary().freshness).toBe('fresh');
  expect(stateKey(live, live.artifact('art_1'), ['open'])).toBe(key);
  passSeconds(1);
  expect(allSummaries(live)).toMatchObject([{ freshness: 'overdue', staleAt: null }]);
  // The key stays equal while the state does, although time passes, and changes once the dataset
  // is overdue, even without a write.
  expect(stateKey(live, live.artifact('art_1'), ['open'])).not.toBe(key);
});

test('people and pages can write only the datasets meant for them, in the current version of the page', () => {
  const { live } = liveScene({ datasets: { notes: { writable: 'user', wake: true }, total: {} } });
  const wake = vi.spyOn(live, 'scheduleWake');
  const put = (name: string, value: unknown, more = {}) =>
    userWrite(live, 'art_1', name, value, { origin: 'page', ...more });
  expect(() => put('weg', 1, { version: 2 })).toThrow(
    'Das ist Version 2 — Eingaben gehen nur in der aktuellen',
  );
  expect(() => put('constructor', 1)).toThrow('Datensatz „constructor“ gibt es nicht.');
  expect(() => put('total', 1)).toThrow('„total“ pflegt der Agent');
  expect(put('notes', ['Milch'], { version: 1 })).toMatchObject({ rev: 1, origin: 'page', actor: 'human' });
  // The same value once more must not wake the agent again, so a single call is expected below.
  put('notes', ['Milch']);
  expect(wake.mock.calls).toEqual([['art_1', 'notes', 'page']]);
});

/** Stores the schema directly, so that the source needs no connection. */
const SEALED: LiveSchema = {
  datasets: {
    notes: { writable: 'user' },
    mails: { source: { kind: 'app', tool: 'gmail__search', input: {} } },
  },
};

test('notes that are hidden while a source is paused cannot be overwritten', () => {
  const { live, store, write } = liveScene();
  store.setArtifactLive('art_1', SEALED);
  // Stands in for the confirmation of the sources, which the test switches off and on to hide and
  // show the notes.
  const sources = vi.spyOn(live, 'appAllConfirmed').mockReturnValue(true);
  const put = (value: unknown) => userWrite(live, 'art_1', 'notes', value, { origin: 'page', gesture: true });
  expect(() => userWrite(live, 'art_1', 'notes', 1, { origin: 'page' })).toThrow('nur nach einer Eingabe');
  put(['Milch']);
  // The notes have no source of their own but share the page with one, so they count as bound to
  // app data, and so does their stored value.
  expect([appBound(SEALED, 'notes'), appDatum(live.engine.store, 'art_1', 'notes')]).toEqual([true, true]);

  sources.mockReturnValue(false);
  // The value is hidden, not deleted: viewers get null while the revision stays at 1, and the text
  // is back once the sources are confirmed.
  expect(live.dataset('art_1', 'notes')).toMatchObject({ value: null, rev: 1, bound: true });
  expect(() => put(['Brot'])).toThrow('„notes“ ist verborgen, bis alle Quellen der Seite bestätigt sind');
  expect(() => write('notes', ['Brot'])).toThrow('ist verborgen');
  sources.mockReturnValue(true);
  expect(live.values('art_1').notes).toEqual(['Milch']);

  // Clearing a value is always allowed, and also deletes the history of app data.
  sources.mockReturnValue(false);
  put(null);
  store.setArtifactLive('art_1', { datasets: { notes: {} } });
  // The mark of app data must go with the value, or notes cleared by a person would still be
  // treated as such under a schema without sources.
  expect(appDatum(live.engine.store, 'art_1', 'notes')).toBe(false);
  expect(datasetHistory(live, 'art_1', 'notes').map(({ value }) => value)).toEqual([null]);
});
