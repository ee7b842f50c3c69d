import type { Chat } from '@norv/shared/records/chat';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { SearchOptions } from './types.ts';

/** An engine whose memory takes in turns and answers searches. */
export function memoryScene(options: TestEngineOptions = {}) {
  const test = testEngine(options);
  const { engine } = test;
  const { store, memory } = engine;
  return {
    ...test,
    store,
    memory,
    /** A finished turn, as the engine stores it and hands it over. */
    turn(chat: Chat, question: string | null, answer: string, agentId = chat.agentId) {
      const asked =
        question === null ? null : store.addMessage({ chatId: chat.id, author: 'human', text: question });
      const answered = store.addMessage({ chatId: chat.id, author: 'agent', agentId, text: answer });
      memory.indexPass(chat, asked, answered);
      return answered;
    },
    /** The texts that a search by a person finds by their words. */
    async find(question: string, userId: string, more: SearchOptions = {}): Promise<string[]> {
      const hits = await memory.search(question, { userId, k: 20, mode: 'keyword', ...more });
      return hits.map(({ text }) => text);
    },
  };
}
