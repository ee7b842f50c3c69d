/*
 * Checks how bookings become the sums of a month. A helper starts a run and books costs for it,
 * and the tests then read the sums of everybody or by person, agent, round or project. The store
 * is rebuilt before each test, and tests move the faked clock to reach other months. The order of
 * bookings matters, because a session's running total is compared with the rows booked before it.
 */
import { OWNER_ID } from '@norv/shared/team/people';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Booking } from './costs.ts';
import type { Store } from './index.ts';
import { testAgent, testProject, testRound, testStore } from './testing.ts';

let store: Store;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-15T12:00:00Z') });
  store = testStore();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * Starts a run for each booking, because the sums by person find the chat through the run.
 * `values` replace the defaults; an `agentId` there marks only the booking, while the run stays
 * without an agent.
 */
function book(chatId: string | null, values: Partial<Booking>): string {
  const runId = store.startRun({ agentId: null, chatId, kind: 'short', runtime: 'mock' });
  store.bookCosts({
    runId,
    agentId: null,
    model: null,
    tokensIn: 10,
    tokensOut: 5,
    usd: 0,
    eur: 0,
    ...values,
  });
  return runId;
}

describe('sessions that report their running total', () => {
  const report = (usd: number, sessionRef = 'codex:a') =>
    book(null, { usd, eur: usd * 0.86, sessionRef, usdCumulative: true });

  // [3, 1, 1.5] books 3, then 1 in full because it is below 3, then 1.5 - 1 = 0.5. That makes 4.5
  // dollars, or 3.87 euros.
  test.each([
    { name: 'the second report adds the difference', reports: [1, 2], month: 1.72 },
    { name: 'an equal total adds nothing', reports: [1, 1], month: 0.86 },
    { name: 'a smaller total began anew', reports: [3, 1, 1.5], month: 3.87 },
  ])('$name', ({ reports, month }) => {
    for (const usd of reports) report(usd);
    expect(store.monthSpentEur()).toBeCloseTo(month, 10);
  });

  // '~' marks an estimate. In 1, ~1, ~1, 4, 5 the 4 books 4 - 1 - 2 = 1, and the 5 books 1,
  // because only estimates newer than the last total are subtracted. In 1, ~2, 2 the rest would be
  // -1 and is raised to 0.
  test.each([
    { name: 'the first total includes an estimate', bookings: ['~1', '3'], usd: 3 },
    { name: 'estimates are subtracted only once', bookings: ['1', '~1', '~1', '4', '5'], usd: 5 },
    { name: 'an estimate that was too high is not paid back', bookings: ['1', '~2', '2'], usd: 3 },
    { name: 'a total that began anew includes no estimate', bookings: ['3', '~1', '2'], usd: 6 },
  ])('$name', ({ bookings, usd }) => {
    for (const booking of bookings) {
      const amount = Number(booking.replace('~', ''));
      if (!booking.startsWith('~')) report(amount);
      else book(null, { usd: amount, eur: amount * 0.86, sessionRef: 'codex:a', estimated: true });
    }
    expect(store.monthSpentEur()).toBeCloseTo(usd * 0.86, 10);
  });

  // '7:2' is a total of 7, of which the run itself spent 2. At least that part is booked, so 5:5,
  // 7:2, 6:1, 7:1 gives 5 + 2 + 1 + 1 = 9. In 5:5, ~1, 10:2 the difference 10 - 5 - 1 = 4 exceeds
  // 2 and is booked instead.
  test.each([
    { name: 'a total that is older after a kill', bookings: ['5:5', '7:2', '6:1', '7:1'], usd: 9 },
    { name: 'an older total that the next run overtakes', bookings: ['5:5', '7:2', '8:3'], usd: 10 },
    { name: 'an estimate that the total does not include', bookings: ['5:5', '~1', '7:2'], usd: 8 },
    { name: 'costs that the harness saved but never reported', bookings: ['5:5', '~1', '10:2'], usd: 10 },
  ])("with the run's own part, everything is booked once after $name", ({ bookings, usd }) => {
    for (const booking of bookings) {
      const [total = 0, usdOfRun] = booking.replace('~', '').split(':').map(Number);
      const kind = booking.startsWith('~') ? { estimated: true } : { usdCumulative: true, usdOfRun };
      book(null, { usd: total, eur: total * 0.86, sessionRef: 'a', ...kind });
    }
    expect(store.monthSpentEur()).toBeCloseTo(usd * 0.86, 10);
  });

  test('another session and a report of the run alone are booked in full', () => {
    report(1);
    report(2, 'codex:b');
    // Without `usdCumulative` the row is stored without its session. It is neither a last total
    // nor an estimate, so the next report still books 2 - 1 = 1.
    book(null, { usd: 3, eur: 2.58, sessionRef: 'codex:a' });
    report(2);
    expect(store.monthSpentEur()).toBeCloseTo((1 + 2 + 3 + 1) * 0.86, 10);
  });
});

test('each booking counts in one month of Berlin, also one from a clock that was ahead', () => {
  // In summer time a month in UTC ends two hours after Berlin's, so sums that followed the
  // process's time zone would differ here.
  vi.stubEnv('TZ', 'UTC');
  const project = testProject(store, 'prj_umzug');
  const { agent } = testAgent(store);
  const { id: inProject } = store.newChat(agent.id, project, OWNER_ID);
  const round = testRound(store, OWNER_ID, [], [agent.id]);
  const bookAt = (time: string, eur: number) => {
    vi.setSystemTime(time);
    for (const chat of [inProject, round]) book(chat, { eur });
  };
  // `costs` and `monthSpentEur` keep separate caches, which must agree.
  const spent = (time: string) => {
    vi.setSystemTime(time);
    const all = store.monthSpentEur();
    expect(store.costs(null).monthEur).toBe(all);
    return [all, store.costs(round).monthEur, store.project(project)?.monthlyCostEur];
  };
  // The row with the lowest id gets the latest time. Each call books in two chats, so everybody's
  // sum for March is 2 * 2 = 4, without this booking.
  bookAt('2026-08-31T21:59:59.999Z', 1);
  bookAt('2026-03-31T21:59:59.999Z', 2);
  expect(spent('2026-03-31T21:59:59.999Z')).toEqual([4, 2, 2]);
  bookAt('2026-03-31T22:30:00Z', 4);
  expect(spent('2026-03-31T22:30:00Z')).toEqual([8, 4, 4]);
  expect(spent('2026-08-15T12:00:00Z')).toEqual([2, 1, 1]);
  expect(spent('2026-08-31T22:00:00Z')).toEqual([0, 0, 0]);
});

// The last total is the one with the highest row id, not the latest time. March books 2 - 1 and 3
// - 2; measured against the August report, the 3 would book 2 and the sum would be 3.
test('a total that was reported while the clock was ahead is not the last one for ever', () => {
  const report = (usd: number) => book(null, { usd, eur: usd, sessionRef: 'codex:a', usdCumulative: true });
  vi.setSystemTime('2026-08-15T12:00:00Z');
  report(1);
  vi.setSystemTime('2026-03-15T12:00:00Z');
  for (const total of [2, 3]) report(total);
  expect(store.monthSpentEur()).toBe(2);
});

test('costs belong to the person of the chat, or to the owner', () => {
  const mia = store.addUser('Mia');
  const { agent, chat } = testAgent(store);
  const miasChat = store.chatForAgent(agent.id, mia)?.id ?? '';
  const round = testRound(store, mia, [OWNER_ID]);
  expect(store.costs(mia)).toEqual({ monthEur: 0, perAgent: {} });

  // The amounts are powers of two, so a sum reveals its bookings: 14 is 2 + 4 + 8, including the
  // round that `mia` created.
  book(chat.id, { agentId: agent.id, eur: 1 });
  book(miasChat, { agentId: agent.id, eur: 2 });
  book(miasChat, { eur: 4 });
  book(round, { agentId: agent.id, eur: 8 });
  book(null, { eur: 16 });

  expect(store.costs(null)).toEqual({ monthEur: 31, perAgent: { [agent.id]: 11, norv: 20 } });
  expect(store.costs(OWNER_ID)).toEqual({ monthEur: 17, perAgent: { [agent.id]: 1, norv: 16 } });
  expect(store.costs(mia)).toEqual({ monthEur: 14, perAgent: { [agent.id]: 10, norv: 4 } });
  expect(store.costs(round)).toEqual({ monthEur: 8, perAgent: { [agent.id]: 8 } });
  expect(store.costsPerUser()).toEqual(
    new Map([
      [OWNER_ID, 17],
      [mia, 14],
    ]),
  );
});

test('the costs of several runs are added up', () => {
  const run = book(null, { eur: 1 });
  const failed = store.startRun({ agentId: null, chatId: null, kind: 'norv', runtime: 'mock' });
  book(null, { eur: 4 });
  expect(store.costsForRuns([])).toBe(0);
  expect(store.costsForRuns([failed])).toBe(0);
  expect(store.costsForRuns([run, failed])).toBe(1);
});

test('the sum of the month reads only new bookings, and none of other years', () => {
  const prepare = vi.spyOn(store.db, 'prepare');
  const summing = (work: () => unknown): string[] => {
    prepare.mockClear();
    work();
    return prepare.mock.calls.flatMap(([sql]) => (sql.includes('sum(') ? [sql] : []));
  };
  // Asks SQLite how it would run a statement. Each placeholder needs a value, so the matched
  // question marks themselves are bound.
  const firstStep = (sql: string) =>
    store.db
      .prepare<unknown[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`)
      .all(...(sql.match(/\?/g) ?? []))[0]?.detail;

  const whole = summing(() => [store.costs(null), store.monthSpentEur()]);
  expect(whole.map(firstStep)).toEqual([1, 2].map(() => expect.stringContaining('costs_created')));
  // Without a new booking both calls would answer from their caches and prepare no sum.
  book(null, { eur: 1 });
  const rest = summing(() => [store.costs(null), store.monthSpentEur()]);
  expect(rest.map(firstStep)).toEqual([1, 2].map(() => expect.stringContaining('rowid>?')));
});

test('the sum of the month includes neither rolled back bookings nor the previous month', () => {
  book(null, { eur: 1 });
  expect(store.monthSpentEur()).toBe(1);
  // The 3 must not be cached. Stored with the row id of the lost booking, it would seem up to date
  // after the next one, and the 4 would be missing.
  const failing = () => {
    book(null, { eur: 2 });
    expect(store.monthSpentEur()).toBe(3);
    throw new Error('Zurück');
  };
  expect(() => store.transaction(failing)).toThrow('Zurück');
  // This booking gets the row id of the one that was rolled back.
  book(null, { eur: 4 });
  expect(store.monthSpentEur()).toBe(5);
  // No booking is new here, so only the changed start of the month shows that the cached 5 is
  // outdated.
  vi.setSystemTime('2026-04-15T12:00:00Z');
  expect(store.monthSpentEur()).toBe(0);
});
