/*
 * Tests how costs of runs are booked and capped, which wake-ups count as coming from outside, and
 * how often a refused one is reported. Each test starts with a fresh engine, one agent and a list
 * that grows with every budget check.
 */
import { describe, expect, it } from 'vitest';
import { testAgent } from '../db/store/testing.ts';
import type { RunUsage } from '../runtime/adapter.ts';
import { testEngine } from './testing.ts';

/** An agent with a run that can cost something. */
function spending() {
  // Stands in for the real budget warning, so the tests can count how often bookings ask for it.
  const warnings: string[] = [];
  const test = testEngine({ with: { budgetWarning: () => warnings.push('asked') } });
  const { agent, chat } = testAgent(test.engine.store);
  const run = () =>
    test.engine.store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'claude-cli' });
  return { ...test, agent, chat, run, warnings };
}

/**
 * `usdCumulative` marks the amount as the total of the session so far, not as the price of one
 * run.
 */
const usage = (usd: number): RunUsage => ({
  tokensIn: 10,
  tokensOut: 5,
  usd,
  model: 'sonnet',
  usdCumulative: true,
});

describe('what runs cost', () => {
  it('is booked once for a resumed session, in euros, also when the budget stopped the run', () => {
    const { engine, agent, run, warnings, eventsOf } = spending();
    // The session reports 0.10, then 0.25 and, in the failed run below, 0.40 dollars. Booked as
    // running totals they make 0.40, not 0.75; at 0.86 euros per dollar that is 0.344 euros.
    for (const usd of [0.1, 0.25]) {
      engine.bookCosts(run(), agent.id, { usage: usage(usd), sessionRef: 'session' });
    }
    engine.bookFailed(run(), agent.id, {
      type: 'error',
      message: 'Reached maximum budget',
      usage: usage(0.4),
      sessionRef: 'session',
    });
    expect(engine.store.monthSpentEur()).toBeCloseTo(0.4 * 0.86);
    // Only the failed run sends this event; `bookCosts` alone sends none. The budget is checked on
    // all three bookings.
    expect(eventsOf('costs.updated')).toHaveLength(1);
    expect(warnings).toHaveLength(3);

    // An error without usage and a run without an end both return early, so the number of checks
    // stays at three.
    engine.bookFailed(run(), agent.id, { type: 'error', message: 'Netz weg' });
    engine.bookFailed(run(), agent.id, null);
    expect(warnings).toHaveLength(3);
  });

  it('is capped by what is left, unless there is no limit', () => {
    const { engine } = spending();
    // 8.60 euros at 0.86 make 10 dollars. 0.005 euros would be about 0.006 dollars and is raised
    // to the minimum of 0.01, as is an overdrawn budget.
    expect([8.6, 0.005, -1].map((eur) => engine.maxBudgetUsd(eur))).toEqual([10, 0.01, 0.01]);
    expect(engine.maxBudgetUsd(Number.POSITIVE_INFINITY)).toBeUndefined();
  });
});

describe('wake-ups that strangers can cause', () => {
  it('are those of artifacts and webhooks', () => {
    const { engine, agent, chat } = spending();
    // The two routines differ only in their trigger, so the results below depend on that alone.
    const routine = (trigger: 'time' | 'webhook') =>
      engine.store.createRoutine({
        workspaceId: engine.workspaceId,
        agentId: agent.id,
        chatId: chat.id,
        title: 'Post',
        kind: 'agent',
        text: 'Lies die Post',
        schedule: 'täglich 08:00',
        alsoAtNight: false,
        messageId: null,
        trigger,
      }).id;
    expect(engine.externalWake({ kind: 'artifact', artifactId: 'art_1', trigger: 'Klick' })).toBe(true);
    expect(engine.externalWake({ kind: 'routine', routineId: routine('webhook') })).toBe(true);
    expect(engine.externalWake({ kind: 'routine', routineId: routine('time') })).toBe(false);
    expect(engine.externalWake({ kind: 'heartbeat' })).toBe(false);
    expect(engine.externalWake(null)).toBe(false);
  });

  it('are said to have failed once a day', () => {
    const { engine, chat, clock } = spending();
    engine.externalHarnessNote(chat.id);
    engine.externalHarnessNote(chat.id);
    expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([
      'Weckruf nicht gestartet: Läufe von außen (Webhook, Artefakt) nur mit Claude — nur dort prüft Norvd Freigaben.',
    ]);
    // Moves the clock on by 24 hours, after which the same note may appear again.
    clock.now = new Date(clock.now.getTime() + 86_400_000);
    engine.externalHarnessNote(chat.id);
    expect(engine.store.messages(chat.id)).toHaveLength(2);
  });
});
