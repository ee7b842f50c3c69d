/*
 * Checks through a whole chat that a follow-up message reuses the running process, and that a new
 * model replaces the process without losing the conversation.
 */
import { expect, it } from 'vitest';
import { standInClaude, talkingChat } from './turn/testing.ts';

it('answers the second message in the process of the first, until the model changes', async () => {
  const { runtime, starts } = standInClaude();
  const { engine, chat, agent, ask } = await talkingChat({ runtime });
  expect(await ask('Eins')).toMatchObject({ text: 'Du schreibst „Eins“.', status: 'done' });
  expect((await ask('Zwei')).text).toBe('Du schreibst „Zwei“, davor „Eins“.');
  expect(starts()).toHaveLength(1);
  // The newest turn comes first: the second one was warm, the first was not.
  expect(engine.store.runTimings().map(({ warm }) => warm)).toEqual([true, false]);

  engine.store.updateAgent(agent.id, { model: 'opus' });
  expect((await ask('Drei')).text).toBe('Du schreibst „Drei“, davor „Zwei“.');
  expect(starts()).toHaveLength(2);
  expect(engine.warmChats.get(chat.id)?.turns).toBe(1);
});
