/*
 * Checks how the single monthly limit comes about and what is left of it. The settings are stored
 * as JSON under one heartbeat key, and where they hold no start value of their own, the agents'
 * former budgets determine the limit. Each test fills its own store.
 */
import { describe, expect, it } from 'vitest';
import { migrateBudgetSettings, norvRemainingEur, readBudgetSettings } from './budget-settings.ts';
import { testAgent, testStore } from './db/store/testing.ts';

describe('the takeover of the budgets that agents had', () => {
  // Budgets are added and rounded up to whole euros: 5 and 7.5 give 13. Less than a cent over does
  // not count, so 10.004 stays 10 while 10.01 gives 11. The sum of 5000 and -3 ends at 1000.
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
    if (stored) store.writeHeartbeat('budget:settings', text);
    for (const monthlyBudgetEur of budgets) testAgent(store, { monthlyBudgetEur });
    // Reading gives the same settings before and after the takeover, which happens once: a second
    // call returns null.
    expect(readBudgetSettings(store)).toEqual(settings);
    expect(migrateBudgetSettings(store)).toEqual({ settings, notify });
    expect(readBudgetSettings(store)).toEqual(settings);
    expect(migrateBudgetSettings(store)).toBeNull();
  });
});

it('leaves what was not spent this month, and everything while the limit is off', () => {
  const store = testStore();
  const { agent, chat } = testAgent(store);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'mock' });
  store.bookCosts({ runId, agentId: agent.id, model: null, tokensIn: 1, tokensOut: 1, usd: 5, eur: 4 });
  const limit = (settings: object) => store.writeHeartbeat('budget:settings', JSON.stringify(settings));
  limit({ monthlyEur: 3 });
  // Overspending shows as a negative rest: 3 minus the 4 euros booked.
  expect(norvRemainingEur(store)).toBe(-1);
  limit({ monthlyEur: 250_000 });
  // The limit is capped at 100,000, of which 4 are spent.
  expect(norvRemainingEur(store)).toBe(99_996);
  limit({ monthlyEur: 3, enabled: false });
  expect(norvRemainingEur(store)).toBe(Number.POSITIVE_INFINITY);
});
