/*
 * Follows the dollars that a harness reports into the month's total in euros, and checks what
 * happens at the limit. `spending` supplies an engine with an agent, a chat and a factory for
 * runs, and counts how often the budget warning is asked for. Other tests restart on the same
 * store, either by its recovery methods or by a second `Engine`, to show that bookings and notices
 * aren't repeated. The last group covers wake-ups from outside, whose detection decides whether a
 * turn is treated as external.
 */
import { join } from 'node:path';
import { OWNER_ID } from '@norv/shared/team/people';
import { describe, expect, it } from 'vitest';
import { monthText } from '#base/time/berlin-time.ts';
import { testAgent, testRound } from '#db/store/testing.ts';
import { writeText } from '#db/text-files.ts';
import type { RunUsage } from '#runtime/adapter.ts';
import { headerFrom, patchHeader, serializeAgentMd } from '#services/config/agent-file.ts';
import { resumeInterruptedTasks } from '#services/tasks/control.ts';
import { whenIdle } from '../chats/queue.ts';
import { Engine } from '../index.ts';
import { testEngine } from '../testing.ts';
import { externalHarnessNote, externalWake } from './costs.ts';
import { heldRuntime, talkingChat } from './testing.ts';

/** Creates an agent and a run to book costs on. */
function spending() {
  const warnings: string[] = [];
  const test = testEngine({ with: { budgetWarning: () => warnings.push('asked') } });
  const { agent, chat } = testAgent(test.engine.store);
  const run = () =>
    test.engine.store.startRun({ agentId: agent.id, chatId: chat.id, kind: 'short', runtime: 'claude-cli' });
  return { ...test, agent, chat, run, warnings };
}

/**
 * `usdCumulative` means that `usd` is the session's total so far and not the cost of this run
 * alone.
 */
const usage = (usd: number): RunUsage => ({
  tokensIn: 10,
  tokensOut: 5,
  usd,
  model: 'sonnet',
  usdCumulative: true,
});

describe('the costs of runs', () => {
  it('are booked in euros and only once for a resumed session, even if the budget stopped the run', () => {
    const { engine, agent, run, warnings, eventsOf } = spending();
    // The three runs share a session that reports 0.10, 0.25 and 0.40 dollars in total. Only the
    // increases of 0.10, 0.15 and 0.15 may be booked, which makes 0.40 and not 0.75.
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
    // Three bookings lead to a single event for the clients, whereas the warning is checked at
    // each booking.
    expect(eventsOf('costs.updated')).toHaveLength(1);
    expect(warnings).toHaveLength(3);

    // A failure without usage, or with no event at all, has nothing to book, so the warning isn't
    // asked for either.
    engine.bookFailed(run(), agent.id, { type: 'error', message: 'Netz weg' });
    engine.bookFailed(run(), agent.id, null);
    expect(warnings).toHaveLength(3);
  });

  it('are capped by the remaining budget, unless there is no limit', () => {
    const { engine } = spending();
    // Euros are divided by 0.86 first: 8.6 gives 10 dollars and is capped at 8, and 6.88 gives
    // exactly 8. One cent less, 6.87, falls just below 8 and drops to the next step, 4. Tiny and
    // negative rests still yield 0.01, so the cap is never zero or below.
    const caps = [8.6, 6.88, 6.87, 0.86, 0.3, 0.005, -1].map((eur) => engine.maxBudgetUsd(eur));
    expect(caps).toEqual([8, 8, 4, 1, 0.25, 0.01, 0.01]);
    expect(engine.maxBudgetUsd(Number.POSITIVE_INFINITY)).toBeUndefined();
  });
});

it('the costs of an answer that a kill interrupts are booked at the next start', async () => {
  const { runtime, run } = heldRuntime();
  // A rate of 1 makes euros equal to dollars, so the 0.5 below can be compared directly.
  const { engine, chat } = await talkingChat({ runtime, daemonOptions: { usdEur: 1 } });
  const { store } = engine;
  engine.sendMessage(chat.id, 'Sortier die Belege');
  const first = await run(0);
  first.send({ type: 'cost', usd: 0.5 });
  // The interim cost is stored asynchronously. The simulated restart must not begin before the
  // estimate is in the store, or there would be nothing to book.
  await expect.poll(() => store.heartbeatKeys('task:estimate:')).toHaveLength(1);

  store.recoverAfterRestart();
  resumeInterruptedTasks(engine);
  expect(store.monthSpentEur()).toBe(0.5);
  // A second pass finds the estimate already booked, so the total must not rise to 1.
  resumeInterruptedTasks(engine);
  expect(store.monthSpentEur()).toBe(0.5);
  // The held run is still open in this process. It is answered so that the engine can become idle
  // before the test ends.
  first.answer();
  await whenIdle(engine);
});

describe('the limit', () => {
  it('is shown with amounts only in chats that nobody but the owner reads', () => {
    const { engine, agent, chat, run } = spending();
    const { store } = engine;
    // 20 dollars are 17.20 euros, which is 7.20 over the limit of 10.
    engine.bookCosts(run(), agent.id, { usage: usage(20), sessionRef: null });
    expect(engine.norvRemaining()).toBeCloseTo(-7.2);
    const amounts = `Die Kostengrenze ist erreicht: 17,20 € von 10,00 € im ${monthText(Date.now())}. Erhöhe sie unter Einstellungen › Kosten.`;
    const name = 'Die Kostengrenze ist erreicht. Der Besitzer kann sie unter Einstellungen › Kosten erhöhen.';

    const member = store.addUser('Mia');
    // Creates the new member's direct chat with the agent, which the next line needs to find.
    store.ensureDirectChats(agent.id);
    const memberChat = store.chatForAgent(agent.id, member)!;
    // The order matches the expected list below: no chat, the owner's chat and the owner's own
    // round show amounts; the member's chat and the round that she takes part in don't.
    const chats = [
      null,
      chat.id,
      testRound(store, OWNER_ID),
      memberChat.id,
      testRound(store, OWNER_ID, [member]),
    ];
    expect(chats.map((id) => engine.norvLimitNote(id))).toEqual([amounts, amounts, amounts, name, name]);
  });

  it('is announced once to the owner of an older data folder', () => {
    const { engine, agent } = spending();
    const { store } = engine;
    const notices = () => store.messages(store.norvChat(null, OWNER_ID)!.id).map(({ text }) => text);
    expect(notices()).toEqual([]);
    // Recreates the older state: a stored setting with the budget switched off, which the notice
    // reports as "zurzeit aus", and below it a monthly budget in the agent's own file.
    store.writeSetting('budget:settings', '{"enabled":false}');
    const file = serializeAgentMd(headerFrom(agent), agent.description);
    writeText(
      join(engine.config.agentFolder(agent), 'AGENT.md'),
      patchHeader(file, { monthly_budget_eur: 12.5 }),
    );
    // Creating an engine on the same store is what triggers the announcement. The second one must
    // find that it was already made.
    const next = () => new Engine(store, engine.runtime, engine.daemonOptions, engine.workspaceId);
    next();
    next();
    expect(notices()).toEqual([
      'Kostengrenze gilt jetzt für das ganze Team (zurzeit aus): 13,00 €/Monat, diesen Monat schon 0,00 €. Budgets pro Agent, Auftrag oder Lauf gibt es nicht mehr — einschalten unter Einstellungen › Kosten.',
    ]);
  });
});

describe('wake-ups that outsiders can trigger', () => {
  it('come from artifacts and webhooks', () => {
    const { engine, agent, chat } = spending();
    // The two routines differ only in their trigger, so that alone decides the result.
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
    expect(externalWake(engine, { kind: 'artifact', artifactId: 'art_1', trigger: 'Klick' })).toBe(true);
    expect(externalWake(engine, { kind: 'routine', routineId: routine('webhook') })).toBe(true);
    expect(externalWake(engine, { kind: 'routine', routineId: routine('time') })).toBe(false);
    expect(externalWake(engine, { kind: 'heartbeat' })).toBe(false);
    expect(externalWake(engine, null)).toBe(false);
  });

  it('post at most one note per day if they cannot run', () => {
    const { engine, chat, clock } = spending();
    externalHarnessNote(engine, chat.id);
    externalHarnessNote(engine, chat.id);
    expect(engine.store.messages(chat.id).map(({ text }) => text)).toEqual([
      'Weckruf nicht gestartet: Läufe von außen (Webhook, Artefakt) nur mit Claude — nur dort prüft Norvd Freigaben.',
    ]);
    // Moves the engine's clock on by 24 hours, which is a new day and allows one more note.
    clock.now = new Date(clock.now.getTime() + 86_400_000);
    externalHarnessNote(engine, chat.id);
    expect(engine.store.messages(chat.id)).toHaveLength(2);
  });
});
