import type { SettingDecision } from '@norv/shared/api/cards';
import type { Agent } from '@norv/shared/records/agent';
import type { Message } from '@norv/shared/records/message';
import type { TestEngineOptions } from '#engine/testing.ts';
import { testFolders } from '#services/config/testing.ts';
import { decideSettingCard } from './decide.ts';
import type { SettingCard } from './post.ts';

/** A test engine in which agents propose with their real tools and people decide the cards. */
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
    /** Returns the chat of a person with the agent. */
    chat: (agent: Agent, person: string): string => {
      const chat = store.chatForAgent(agent.id, person);
      if (!chat) throw new Error(`${person} has no chat with ${agent.name}`);
      return chat.id;
    },
    /** Calls one of the agent's tools. Returns the answer for the agent and the newest card of the chat. */
    async call(agent: Agent, chatId: string, name: string, args: Record<string, unknown>) {
      const tool = engine.settings
        .tools(agent.id, { chatId, taskId: null, external: false })
        .find((one) => one.name === name);
      const answer = await tool?.handler(args, { signal: new AbortController().signal });
      const { id = '', card } = cards(chatId).at(-1) ?? {};
      return { answer, id, card };
    },
    /** Decides a card and returns its new state. */
    decide(messageId: string, person: string, decision: Partial<SettingDecision> = {}): SettingCard {
      const message = decideSettingCard(engine, messageId, { decision: 'apply', ...decision }, person);
      const card = 'card' in message ? message.card : null;
      if (card?.type !== 'setting') throw new Error('No card was decided at once');
      return card;
    },
  };
}
