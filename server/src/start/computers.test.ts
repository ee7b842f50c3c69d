/*
 * Checks how long a computer's browser page counts as needed, and what a card says once that page
 * may be gone. Each test lets `addComputers` equip an engine and then takes `isPageNeeded` or
 * `pagesClosed` from the local manager's configuration. These callbacks read the engine's current
 * state, so posting a card, changing a task's status or moving the clock changes their next
 * answer.
 */
import type { Card } from '@norv/shared/records/cards';
import type { TaskStatus } from '@norv/shared/records/task';
import { expect, test } from 'vitest';
import { inviteUser } from '#engine/agents/people.ts';
import { BROWSER_PREFIX } from '#runtime/browser-mcp.ts';
import type { ComputerDispatcher } from '#services/computers/index.ts';
import { stopComputer } from '#services/computers/manager/stop.ts';
import { readyManager } from '#services/computers/manager/testing.ts';
import { approval } from '#services/devices/push/testing.ts';
import { ANNOUNCE_TOOL, takeoverCard } from '#services/tasks/browser-answers.ts';
import { agentWithTasks } from '#services/tasks/check/testing.ts';
import { addWaitingPrompt } from '#services/tasks/prompts.ts';
import { handBackScreen } from '#services/tasks/screen.ts';
import { FakeComputers } from '../../../test/fakes/computers.ts';
import { addComputers } from './computers.ts';
import { readSettings } from './env.ts';

test.each([
  [
    'the person whom a card has asked to its screen',
    (agentId: string) => takeoverCard(agentId, null, 'Code'),
  ],
  ['the approval of an order on its page', () => approval('Bestellen', { tool: ANNOUNCE_TOOL })],
  ['the approval of a click there', () => approval('Klicken', { tool: `${BROWSER_PREFIX}browser_click` })],
] as const)('a computer waits for a day for %s', (_, card) => {
  const { engine, agent, chat, clock, store } = agentWithTasks();
  addComputers(engine, readSettings({ NORV_DATA_DIR: engine.daemonOptions.dataDir }));
  const { cfg } = (engine.computer as ComputerDispatcher).local;
  const mia = inviteUser(engine, 'Mia');
  // The first key is the agent's alone, the second adds Mia's id after a dot. Asking for both
  // shows that a card keeps the page of one computer and not of the other.
  const awaited = () => [agent.id, `${agent.id}.${mia}`].map((key) => cfg.isPageNeeded?.(key));
  const post = (shown: Card) =>
    store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card: shown });
  // This approval names no browser tool, so it must not keep a page. It is the control for the
  // card posted next.
  post(approval('Mail senden'));
  expect(awaited()).toEqual([false, false]);
  post(card(agent.id));
  expect(awaited()).toEqual([true, false]);
  // Only the time changes: 25 hours exceed the day that an open card keeps the page.
  clock.now = new Date(clock.now.getTime() + 25 * 3_600_000);
  expect(awaited()).toEqual([false, false]);
});

test('a computer keeps the page of a task that waits, or has yet to read a decision', async () => {
  const { engine, agent, clock, store, task, tasks } = agentWithTasks({ agent: { level: 'L3' } });
  addComputers(engine, readSettings({ NORV_DATA_DIR: engine.daemonOptions.dataDir }));
  const { cfg } = (engine.computer as ComputerDispatcher).local;
  const { id, post, check } = task();
  post(takeoverCard(agent.id, id, 'Bitte unterschreiben'));
  // `cfg` was taken before this swap and still works on the same engine, while `handBackScreen`
  // now meets the fake.
  Object.assign(engine, { computer: new FakeComputers() });
  await handBackScreen(engine, agent.id, '');
  await check(`${BROWSER_PREFIX}browser_snapshot`, {});
  const isKept = (status: TaskStatus) => {
    tasks.setStatus(id, status);
    return cfg.isPageNeeded?.(agent.id);
  };
  // The elements are evaluated from left to right, and each call sets the status before it asks.
  // The task is therefore blocked when the prompt is added below.
  expect([isKept('waiting'), isKept('done'), isKept('blocked')]).toEqual([true, false, false]);
  addWaitingPrompt(store, id, { from: 'norv', text: 'Freigegeben: Absenden' });
  // The status is blocked as before, so the unread prompt alone turns the answer from false to
  // true.
  expect(isKept('blocked')).toBe(true);
  clock.now = new Date(clock.now.getTime() + 25 * 3_600_000);
  expect(isKept('waiting')).toBe(false);
});

test('a computer keeps the page that a person has returned until its chat has used it', async () => {
  const { engine, agent, chat, store } = agentWithTasks({ agent: { level: 'L3' } });
  addComputers(engine, readSettings({ NORV_DATA_DIR: engine.daemonOptions.dataDir }));
  const { cfg } = (engine.computer as ComputerDispatcher).local;
  const card = takeoverCard(agent.id, null, 'Bitte unterschreiben');
  store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card });
  Object.assign(engine, { computer: new FakeComputers() });
  await handBackScreen(engine, agent.id, '');
  // With the card closed and the chat's waiting turns dropped, neither can be the reason that the
  // page is still needed.
  engine.waiting.drop(store.waitingTurns({ chatId: chat.id }));
  expect([store.openCards(null).length, cfg.isPageNeeded?.(agent.id)]).toEqual([0, true]);
  // A run id on the entry marks the returned page as used by a run, which ends the need. If
  // `browserUses` were empty, `Object.assign` would throw here.
  Object.assign(engine.browserUses[0]!, { runId: 'run_1' });
  expect(cfg.isPageNeeded?.(agent.id)).toBe(false);
});

test('a card that asks for a person says once that a computer which has slept may no longer show its page', async () => {
  const { engine, agent, chat, store } = agentWithTasks();
  addComputers(engine, readSettings({ NORV_DATA_DIR: engine.daemonOptions.dataDir }));
  const { pagesClosed } = (engine.computer as ComputerDispatcher).local.cfg;
  // The second manager gets the engine's real callback, so its stops and starts change cards in
  // this engine's store.
  const { manager } = await readyManager({ pagesClosed });
  await manager.ensure(agent.id);
  const card = takeoverCard(agent.id, null, 'Bitte unterschreiben');
  const { id } = store.addMessage({ chatId: chat.id, author: 'agent', agentId: agent.id, card });
  // Ensuring a computer that already runs must leave the card untouched.
  await manager.ensure(agent.id);
  expect(store.message(id)?.card).toEqual(card);
  // The second round shows that the note is not appended again.
  for (let night = 0; night < 2; night++) {
    await stopComputer(manager, agent.id);
    await manager.ensure(agent.id);
  }
  // After the opening parenthesis of the note, `[^(]*` allows no other one up to the end, so a
  // repeated note would not match.
  const reason = expect.stringMatching(
    /^Bitte unterschreiben \(Der Browser wurde inzwischen neu gestartet\.[^(]*\)$/,
  );
  expect(store.message(id)?.card).toEqual({ ...card, reason });
});
