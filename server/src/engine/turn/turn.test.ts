import { expect, it } from 'vitest';
import { testAgent } from '../../db/store/testing.ts';
import { testEngine } from '../testing.ts';

it('answers a typed message in a bubble that grows word by word', async () => {
  const { engine, eventsOf } = testEngine();
  const { agent, chat } = testAgent(engine.store);
  engine.sendMessage(chat.id, 'Wie spät ist es?');
  await engine.idle();

  const [, answer] = engine.store.messages(chat.id);
  expect(answer).toMatchObject({ author: 'agent', agentId: agent.id, status: 'done' });
  const pieces = eventsOf('message.delta');
  let text = '';
  for (const { at, delta } of pieces) {
    expect(at).toBe(text.length);
    text += delta;
  }
  expect(text).toBe(answer?.text);
  expect(text).toContain('Wie spät ist es?');
  expect(engine.store.agent(agent.id)?.status).toBe('sleeping');
});
