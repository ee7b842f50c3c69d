/*
 * Checks that an open approval card makes a sleeping agent count as waiting, while a result card
 * does not.
 */
import type { Card } from '@norv/shared/records/cards';
import { expect, test } from 'vitest';
import { aChat, aMessage, anAgent, anAppState } from '../../../test/fakes/records.ts';
import { selectAgentStatus } from './selectors.ts';
import { getAppState } from './store.ts';

test('an agent whose answer has ended still waits for a decision, but not because of a result', () => {
  const agent = anAgent({ status: 'sleeping' });
  const chat = aChat({ agentId: agent.id });
  const app = anAppState({ agents: [agent], chats: [chat], view: { tasks: true, costs: true } });
  const statusWith = (type: Card['type']) => {
    // Each call builds a new array, because the selector caches activities by the identity of this
    // list and would otherwise return the previous answer.
    const needsYou = [aMessage({ chatId: chat.id, card: { type } as Card })];
    return selectAgentStatus({ ...getAppState(), app, needsYou }, agent);
  };
  expect(statusWith('approval')).toBe('waiting');
  expect(statusWith('result')).toBe('sleeping');
});
