/*
 * Runs the cost limit settings against a test store: how old budgets become one limit, what a
 * change accepts, what is left, and when a warning is due. The limit and the reported warning
 * levels live in the store's settings, so some cases write raw text there to get past the checks
 * of `updateBudgetSettings`. Asking for a warning also marks it as reported, which makes the order
 * of calls part of each warning case.
 */
import { describe, expect, it } from 'vitest';
import { HttpError } from '#base/http-error.ts';
import { monthKey } from '#db/store/core.ts';
import { testAgent, testStore } from '#db/store/testing.ts';
import {
  crossedWarning,
  migrateBudgetSettings,
  norvRemainingEur,
  readBudgetSettings,
  updateBudgetSettings,
} from './settings.ts';

// Without a chosen start value, the agents' budgets are clamped to 0 to 1000 each, summed, rounded
// to cents and then up to whole euros, with 10 as the minimum. So 5 + 7.5 gives 13, and 5000 with
// -3 gives 1000. A stored default of 10 does not count as chosen.
describe("the migration of the agents' old budgets", () => {
  it.each<
    [string, object | string | null, number[], { enabled: boolean; monthlyEur: number; notify: boolean }]
  >([
    ['nothing', null, [], { enabled: true, monthlyEur: 10, notify: false }],
    [
      'a switch that is off, and two agents',
      { enabled: false, defaultMonthlyEur: 10 },
      [5, 7.5],
      { enabled: false, monthlyEur: 13, notify: true },
    ],
    [
      'a chosen start value',
      { defaultMonthlyEur: 25 },
      [50],
      { enabled: true, monthlyEur: 25, notify: true },
    ],
    ['one agent without measure', null, [5000, -3], { enabled: true, monthlyEur: 1000, notify: true }],
    ['a hair over ten', null, [10.004], { enabled: true, monthlyEur: 10, notify: true }],
    ['a cent over ten', null, [10.01], { enabled: true, monthlyEur: 11, notify: true }],
    ['an unreadable entry', '{', [], { enabled: true, monthlyEur: 10, notify: false }],
  ])('%s', (_case, stored, budgets, { notify, ...settings }) => {
    const store = testStore();
    const text = typeof stored === 'string' ? stored : JSON.stringify(stored);
    if (stored) store.writeSetting('budget:settings', text);
    for (const monthlyBudgetEur of budgets) testAgent(store, { monthlyBudgetEur });
    // Reading must already give the migrated values although nothing is written yet, so the limit
    // is the same before and after the migration.
    expect(readBudgetSettings(store)).toEqual(settings);
    expect(migrateBudgetSettings(store)).toEqual({ settings, notify });
    expect(readBudgetSettings(store)).toEqual(settings);
    // The first call stored a valid `monthlyEur`, which is the sign that the migration is done.
    expect(migrateBudgetSettings(store)).toBeNull();
  });
});

/** Creates an installation with a limit of 10 euros, of which this amount has been spent this month. */
function spending(eur = 0) {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  const spend = (more: number) =>
    store.bookCosts({
      runId,
      agentId: agent.id,
      model: null,
      tokensIn: 1,
      tokensOut: 1,
      usd: more,
      eur: more,
    });
  spend(eur);
  updateBudgetSettings(store, { monthlyEur: 10 });
  // Each call of `level` marks what it returns as reported, so calling it twice shows whether a
  // warning repeats.
  return { store, spend, level: () => crossedWarning(store)?.level ?? null };
}

it('returns what is left this month, and infinity if the limit is off', () => {
  const { store } = spending(4);
  updateBudgetSettings(store, { monthlyEur: 3 });
  expect(norvRemainingEur(store)).toBe(-1);
  // Written directly, because an update would refuse this amount. Reading caps it at 100,000, and
  // 4 are spent.
  store.writeSetting('budget:settings', '{"monthlyEur":250000}');
  expect(norvRemainingEur(store)).toBe(99_996);
  updateBudgetSettings(store, { enabled: false });
  expect(norvRemainingEur(store)).toBe(Number.POSITIVE_INFINITY);
});

describe('a change of the limit', () => {
  // Amounts are rounded to cents before the range is checked: 0.005 becomes 0.01, and 100,000.004
  // is still within the maximum. The old `defaultMonthlyEur` is ignored and not stored.
  it.each([
    [{ monthlyEur: 0.005 }, { enabled: true, monthlyEur: 0.01 }],
    [{ monthlyEur: 100_000.004 }, { enabled: true, monthlyEur: 100_000 }],
    [
      { enabled: false, defaultMonthlyEur: 25 },
      { enabled: false, monthlyEur: 10 },
    ],
  ])('%j is stored', (body, settings) => {
    const { store } = spending();
    expect(updateBudgetSettings(store, body)).toEqual(settings);
    expect(JSON.parse(store.readSetting('budget:settings')?.value ?? '')).toEqual(settings);
  });

  // Each body pairs an invalid value with a valid one, so a partial update would show up in the
  // settings read afterwards.
  it.each([
    ...[0, -5, 0.004, '12', null, Number.NaN].map((monthlyEur) => [
      { enabled: false, monthlyEur },
      'monthlyEur muss eine Zahl ab 0,01 sein',
    ]),
    [{ enabled: false, monthlyEur: 100_000.01 }, 'monthlyEur darf höchstens 100000 sein'],
    [{ enabled: 'true', monthlyEur: 20 }, 'enabled muss true oder false sein'],
  ] as [object, string][])('%j is refused as a whole', (body, message) => {
    const { store } = spending();
    expect(() => updateBudgetSettings(store, body)).toThrow(new HttpError(400, message));
    expect(readBudgetSettings(store)).toEqual({ enabled: true, monthlyEur: 10 });
  });
});

describe('the owner is warned', () => {
  it('once per level, and not again for a skipped lower one', () => {
    const { spend, level } = spending(7);
    expect(level()).toBeNull();
    spend(1);
    expect([level(), level()]).toEqual([80, null]);
    spend(2);
    expect([level(), level()]).toEqual([100, null]);

    // 10.5 of 10 euros passes both levels at once. The higher one is returned and both are marked,
    // so 80 does not follow later.
    const leap = spending(7);
    leap.spend(3.5);
    expect([leap.level(), leap.level()]).toEqual([100, null]);
  });

  it('again after the amount was raised, and in the next month', () => {
    const { store, level } = spending(10.5);
    expect(level()).toBe(100);
    updateBudgetSettings(store, { monthlyEur: 9 });
    expect(level()).toBeNull();
    // An increase clears the reported levels. 80 percent of 13 is 10.40, which 10.5 has passed.
    // Lowering the limit to 9 cleared nothing.
    updateBudgetSettings(store, { monthlyEur: 13 });
    expect([level(), level()]).toEqual([80, null]);
    // 32 days lead out of any month, so the warning is looked up under a key without reported
    // levels. The spending is still that of the current month.
    const longerThanAMonth = 32 * 24 * 60 * 60_000;
    expect(crossedWarning(store, new Date(Date.now() + longerThanAMonth))?.level).toBe(80);
  });

  it('about a reached level only once the limit is on', () => {
    const { store, level } = spending(12);
    updateBudgetSettings(store, { enabled: false });
    expect(level()).toBeNull();
    updateBudgetSettings(store, { enabled: true });
    // An unreadable list of reported levels counts as empty, so the warning is still given.
    store.writeSetting(`budget:warned:${monthKey()}`, '{');
    expect(level()).toBe(100);
  });
});
