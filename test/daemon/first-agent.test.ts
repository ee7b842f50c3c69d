/*
 * Takes a new user's first steps through the API: one sentence creates an agent and its chat, the
 * agent answers, and its deletion takes the chat along. The answer is written after the request
 * has returned, so the test follows it on the socket.
 */
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { AppState } from '@norv/shared/records/state';
import { CEO_ID } from '@norv/shared/team/people';
import { expect, test } from 'vitest';
import { startDaemon } from './start.ts';

test('an agent is created from one sentence, answers it, and can be deleted', async () => {
  const daemon = await startDaemon();
  const socket = await daemon.socket();
  const made = await daemon.api<{ agent: Agent; chat: Chat }>('POST', '/api/onboarding', {
    text: 'Kümmere dich um meine Rechnungen',
  });
  expect(made.status).toBe(200);
  const { agent, chat } = made.body;
  // Reading the messages earlier could find the answer unfinished.
  await socket.next<{ type: string; message?: Message }>(
    ({ type, message }) =>
      type === 'message.updated' && message?.chatId === chat.id && message.status === 'done',
  );
  const messages = await daemon.api<Message[]>('GET', `/api/chats/${chat.id}/messages`);
  // `toMatchObject` compares the length of arrays too, so these are the chat's only messages, in
  // this order.
  expect(messages.body).toMatchObject([
    { author: 'system', text: `${agent.name} ist da. Stufe L1.`, card: { type: 'agent-created' } },
    { author: 'human', text: 'Kümmere dich um meine Rechnungen' },
    { author: 'agent', status: 'done', text: expect.stringContaining('Rechnungen') },
  ]);

  expect(await daemon.api('DELETE', `/api/agents/${agent.id}`)).toMatchObject({ status: 200 });
  const state = await daemon.api<AppState>('GET', '/api/state');
  // One agent remains, the one with the fixed id `CEO_ID`.
  expect(state.body.agents).toMatchObject([{ id: CEO_ID }]);
  expect(state.body.chats.map(({ agentId }) => agentId)).not.toContain(agent.id);
});
