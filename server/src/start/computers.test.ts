import { expect, test } from 'vitest';
import { inviteUser } from '#engine/agents/people.ts';
import type { ComputerDispatcher } from '#services/computers/index.ts';
import { takeoverCard } from '#services/tasks/browser-answers.ts';
import { agentWithTasks } from '#services/tasks/check/testing.ts';
import { addComputers } from './computers.ts';
import { readSettings } from './env.ts';

test('a computer waits for half a day for the person whom a card has asked to its screen', () => {
  const { engine, agent, chat, clock, store } = agentWithTasks();
  addComputers(engine, readSettings({ NORV_DATA_DIR: engine.daemonOptions.dataDir }));
  const { cfg } = (engine.computer as ComputerDispatcher).local;
  const mia = inviteUser(engine, 'Mia');
  const awaited = () => [agent.id, `${agent.id}.${mia}`].map((key) => cfg.awaitsPerson?.(key));
  expect(awaited()).toEqual([false, false]);
  store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    card: takeoverCard(agent.id, null, 'Code'),
  });
  expect(awaited()).toEqual([true, false]);
  clock.now = new Date(clock.now.getTime() + 13 * 3_600_000);
  expect(awaited()).toEqual([false, false]);
});
