/*
 * Checks that the stored estimate of a killed run is booked at the time it was stored, not at the
 * time of the restart.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { testAgent } from '#db/store/testing.ts';
import { testEngine } from '#engine/testing.ts';
import { bookInterruptedRuns, storeEstimate } from './estimates.ts';

afterEach(() => void vi.useRealTimers());

it('books what a killed run has cost in the month in which it ran', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2031-01-31T22:59:00Z') });
  const { engine } = testEngine();
  const { store } = engine;
  const { agent, chat } = testAgent(store);
  const runId = store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'work', runtime: 'mock' });
  storeEstimate(engine, runId, { agentId: agent.id, model: 'sonnet', sessionRef: null, usd: 1 });

  // Two minutes later it is already February for the budget, whose month ends here at 23:00 UTC.
  // The second booking finds no entry, because the first deleted it, so the amount counts once.
  vi.setSystemTime('2031-01-31T23:01:00Z');
  bookInterruptedRuns(engine);
  bookInterruptedRuns(engine);
  expect(store.monthSpentEur()).toBe(0);
  vi.setSystemTime('2031-01-31T22:59:30Z');
  expect(store.monthSpentEur()).toBeCloseTo(engine.daemonOptions.usdEur, 10);
});
