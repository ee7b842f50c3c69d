/*
 * Simulates several machines in one process to check that timestamps, merged tables and leases
 * stay consistent. Time comes from functions and variables that the tests control, and each
 * machine is an in-memory database with its own clock and journal. Entries travel between machines
 * by passing the result of `since` to `apply`, after which the table rows are compared. The lease
 * and run tests need no database.
 */
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { Clock, compareHlc, hlcText, parseHlc } from './clock.ts';
import { Journal, type JournalEntry, type Rule, stateWins } from './journal.ts';
import { duplicateRuns, Lease, RENEW_MS, runKey } from './lease.ts';

const STATUS = {
  kind: 'state',
  field: 'status',
  order: ['open', 'running', 'done'],
  always: ['cancelled', 'failed'],
} as const;
const RULES: Record<string, Rule> = { notes: { kind: 'append' }, people: { kind: 'fields' }, tasks: STATUS };

/**
 * With the default `now`, time stands still at 1000, so successive writes differ only in the
 * counter. Two machines then issue equal times and counters, and the device name decides the
 * order.
 */
function machine(device: string, now = () => 1_000) {
  const db = new Database(':memory:');
  db.exec(`CREATE TABLE notes (id TEXT PRIMARY KEY, text TEXT);
    CREATE TABLE people (id TEXT PRIMARY KEY, name TEXT, "order" INTEGER, tags TEXT);
    CREATE TABLE tasks (id TEXT PRIMARY KEY, status TEXT DEFAULT 'open', title TEXT);`);
  const journal = new Journal(db, new Clock(device, now), RULES);
  const rows = () =>
    ['notes', 'people', 'tasks'].map((table) => db.prepare(`SELECT * FROM ${table} ORDER BY id`).all());
  return { db, journal, rows };
}

test('timestamps rise whatever the clocks do, and sort as text', () => {
  let now = 5_000;
  const clock = new Clock('a:b', () => now);
  const given = [clock.tick(), clock.tick()];
  now = 4_000;
  // The system clock went back to 4000, so `tick` stays at 5000 and counts on to 2. The remote
  // 9000 is the highest time, so its counter 7 becomes 8, and the drift is 9000 - 4000 = 5000.
  given.push(clock.tick(), clock.receive(hlcText({ ms: 9_000, z: 7, device: 'x' })));
  expect(given.map(parseHlc)).toEqual([
    { ms: 5_000, z: 0, device: 'a:b' },
    { ms: 5_000, z: 1, device: 'a:b' },
    { ms: 5_000, z: 2, device: 'a:b' },
    { ms: 9_000, z: 8, device: 'a:b' },
  ]);
  expect(clock.driftMs).toBe(5_000);
  // Counter 9999 + 1 no longer fits into four digits, so the clock moves on to 9001 with counter
  // 0.
  given.push(clock.receive(hlcText({ ms: 9_000, z: 9_999, device: 'x' })), clock.tick());
  expect(given.slice(-2).map(parseHlc)).toMatchObject([
    { ms: 9_001, z: 0 },
    { ms: 9_001, z: 1 },
  ]);
  expect([...given].sort(compareHlc)).toEqual(given);
  expect(() => clock.receive('morgen')).toThrow('Kein Zeitstempel');
});

test('changes that arrive in any order and more than once end in equal tables', () => {
  const [a, b] = [machine('a'), machine('b')];
  for (const [journal, status, name] of [
    [a.journal, 'failed', 'Mia'],
    [b.journal, 'cancelled', 'Ben'],
  ] as const) {
    journal.write('notes', `note_${name}`, 'insert', { text: name });
    journal.write('people', 'p', 'insert', { name, order: 1, tags: [name] });
    // The merge skips `id` and the name with a quote, because column names go straight into the
    // SQL text.
    journal.write('people', 'p', 'update', { order: name === 'Mia' ? 2 : 3, id: 'x', 'Bad"Name': 1 });
    // Values missing from `order` have position -1, so `open` at position 0 beats both of them,
    // although they are set later.
    for (const step of ['open', 'odd', `odd ${name}`])
      journal.write('tasks', 'odd', 'update', { status: step });
    // Both machines end on a final status, with counter 8 in each case. The earlier one stays, and
    // `a` sorts before `b`, so `failed` is expected below.
    for (const step of ['running', 'done', status]) journal.write('tasks', 't', 'update', { status: step });
    journal.write('tasks', 'gone', 'insert', { title: name });
  }
  // The update on `b` has the later timestamp, yet the row must stay deleted: a tombstone blocks
  // changes whatever their time.
  a.journal.write('tasks', 'gone', 'delete');
  b.journal.write('tasks', 'gone', 'update', { title: 'spät' });

  const entries = [...a.journal.since(), ...b.journal.since()];
  const expected = machine('c');
  expect(expected.journal.apply(entries)).toBe(entries.length);
  expect(expected.rows()[2]).toMatchObject([{ id: 'odd' }, { id: 't', status: 'failed' }]);
  let seed = 1;
  // The fixed seed gives the same 50 shuffles in each run, so a failure can be repeated.
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed;
  };
  for (let round = 0; round < 50; round++) {
    const other = machine('d');
    const shuffled = entries.map((entry) => ({ entry, at: random() })).sort((x, y) => x.at - y.at);
    // Each entry needs its own `apply`, since a batch is sorted by timestamp and the shuffled
    // order would be lost.
    for (const { entry } of shuffled) other.journal.apply([entry]);
    expect(other.journal.apply(entries)).toBe(0);
    expect(other.rows()).toEqual(expected.rows());
  }
  a.journal.apply(b.journal.since());
  b.journal.apply(a.journal.since());
  expect([a.rows(), b.rows()]).toEqual([expected.rows(), expected.rows()]);
});

test('an entry for an unknown table undoes the whole batch', () => {
  const { journal, rows } = machine('a');
  const before = rows();
  const entry: JournalEntry = {
    id: '1',
    hlc: hlcText({ ms: 1, z: 0, device: 'b' }),
    device: 'b',
    table: 'notes',
    rowId: 'n',
    op: 'insert',
    fields: {},
    epoch: 0,
  };
  const unknown = { ...entry, id: '2', hlc: hlcText({ ms: 2, z: 0, device: 'b' }), table: 'secrets' };
  // The error comes after the first entry has been merged and the second has been added to the
  // journal, so only the rollback can leave both empty.
  expect(() => journal.apply([entry, unknown])).toThrow('Tabelle secrets wird nicht abgeglichen');
  expect([rows(), journal.lastHlc()]).toEqual([before, '']);
  expect(() => new Journal(machine('x').db, new Clock('x'), { 'a"b': { kind: 'append' } })).toThrow(
    'Tabellenname',
  );
});

test.each([
  ['running', 'open', true],
  ['open', 'running', false],
  ['cancelled', 'done', true],
  ['done', 'cancelled', false],
  ['open', 'unknown', true],
  ['done', 'done', false],
])('the status %s replaces %s: %s', (next, current, expected) => {
  expect(stateWins(STATUS, next, current)).toBe(expected);
});

test('a device that stays silent loses the lease to the hub', () => {
  let now = 0;
  const lease = new Lease('hub', () => now);
  expect(lease.mayStart('hub', 0)).toBe(true);
  expect(lease.acquire('mac')).toEqual({ holder: 'mac', epoch: 1, until: 30_000 });
  now = 20_000;
  expect([lease.renew('mac', 1), lease.renew('mac', 0), lease.mayStart('hub', 0)]).toEqual([
    true,
    false,
    false,
  ]);
  // The renewals run from 30000 to 70000, well past the first expiry. The last one moves the
  // expiry to 100000.
  for (let renewals = 0; renewals < 5; renewals++) {
    now += RENEW_MS;
    expect(lease.renew('mac', 1)).toBe(true);
  }
  // The time is now 100001. At exactly 100000 the lease would still hold, because only a time
  // above `until` ends it. No timer runs: the call to `renew` itself notices the expiry and hands
  // the lease to the hub.
  now += 30_001;
  expect(lease.renew('mac', 1)).toBe(false);
  expect(lease.current).toEqual({ holder: 'hub', epoch: 2, until: Number.POSITIVE_INFINITY });
  lease.acquire('mac');
  lease.release('pc');
  expect(lease.current.holder).toBe('mac');
  lease.release('mac');
  expect(lease.current).toMatchObject({ holder: 'hub', epoch: 4 });
});

test('of two runs for the same time, the first counts', () => {
  const key = runKey('rtn_1', new Date(0));
  expect(key).toBe('rtn_1@1970-01-01T00:00:00.000Z');
  const [late, early, other] = [
    { key, hlc: '2' },
    { key, hlc: '1' },
    { key: 'x', hlc: '3' },
  ];
  expect(duplicateRuns([late, early, other])).toEqual(new Set([late]));
});
