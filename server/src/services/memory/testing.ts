import type { Artifact } from '@norv/shared/records/artifact';
import type { Chat } from '@norv/shared/records/chat';
import { singleLine } from '@norv/shared/text';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import type { SearchOptions } from './types.ts';

/** A test engine with helpers to archive turns and to search. */
export function memoryScene(options: TestEngineOptions = {}) {
  const test = testEngine(options);
  const { engine } = test;
  const { store, memory } = engine;
  return {
    ...test,
    store,
    memory,
    /** Stores a finished turn and archives it, as the engine does. */
    turn(chat: Chat, question: string | null, answer: string, agentId = chat.agentId) {
      const asked =
        question === null ? null : store.addMessage({ chatId: chat.id, author: 'human', text: question });
      const answered = store.addMessage({ chatId: chat.id, author: 'agent', agentId, text: answer });
      memory.indexPass(chat, asked, answered);
      return answered;
    },
    /** Archives an artifact with the id `art_1` and these contents, as the engine does after each save. */
    save(chat: Chat, content: string, values: Partial<Artifact> = {}): void {
      const artifact = {
        ...{ id: 'art_1', agentId: chat.agentId, chatId: chat.id, title: 'Seite', kind: 'markdown' },
        ...{ updated: '2026-09-01T10:00:00Z', ...values },
      };
      engine.artifacts.read = () => ({ artifact, content }) as never;
      memory.indexArtifact('art_1');
    },
    /** Returns the texts that a person finds with a search by words, each on one line. */
    async find(question: string, userId: string, more: SearchOptions = {}): Promise<string[]> {
      const hits = await memory.search(question, { userId, k: 20, mode: 'keyword', ...more });
      return hits.map(({ text }) => singleLine(text));
    },
  };
}
