import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { TestEngineOptions } from '#engine/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import type { SettingDecision } from './decide.ts';
import type { SettingCard } from './post.ts';

/** An engine whose agents propose with their real tools, and whose people decide. */
export function testSettings(options: TestEngineOptions = {}) {
  const test = testFolders(options);
  const { engine, store } = test;
  const cards = (chatId: string): { id: string; card: SettingCard; message: Message }[] =>
    store
      .messages(chatId)
      .flatMap((message) =>
        message.card?.type === 'setting' ? [{ id: message.id, card: message.card, message }] : [],
      );
  return {
    ...test,
    cards,
    /** The chat of a person with the agent. */
    chat: (agent: Agent, person: string): string => {
      const chat = store.chatForAgent(agent.id, person);
      if (!chat) throw new Error(`${person} has no chat with ${agent.name}`);
      return chat.id;
    },
    /** The agent calls one of its tools. Answers what it reads, and the newest card in the chat. */
    async call(agent: Agent, chatId: string, name: string, args: Record<string, unknown>) {
      const tool = engine.settings
        .tools(agent.id, { chatId, taskId: null, external: false })
        .find((one) => one.name === name);
      const answer = await tool?.handler(args, { signal: new AbortController().signal });
      const { id = '', card } = cards(chatId).at(-1) ?? {};
      return { answer, id, card };
    },
    /** The card as it is afterwards. */
    decide(messageId: string, person: string, decision: Partial<SettingDecision> = {}): SettingCard {
      const message = engine.settings.decide(messageId, { decision: 'apply', ...decision }, person);
      const card = 'card' in message ? message.card : null;
      if (card?.type !== 'setting') throw new Error('No card was decided at once');
      return card;
    },
  };
}
