import type { Card } from '@norv/shared/records/cards';
import { testAgent } from '#db/store/testing.ts';
import { type TestEngineOptions, testEngine } from '#engine/testing.ts';
import { MockAdapter } from '#runtime/mock/index.ts';

/** Creates an engine with learning switched on and the agent Ada. Retrospectives wait for a message or for `flush`. */
export function learningScene({ daemonOptions, ...options }: TestEngineOptions = {}) {
  const runtime = new MockAdapter(0);
  const test = testEngine({
    runtime,
    ...options,
    daemonOptions: { learning: { enabled: true, quietMs: 0 }, ...daemonOptions },
  });
  const { engine, clock } = test;
  const { store, learning } = engine;
  // The store uses the real time, so the test clock has to start there.
  clock.now = new Date();
  const { agent, chat } = testAgent(store);

  const begin = (title = 'Angebot schreiben', description = '', chatId = chat.id) => {
    return store.createTask({
      workspaceId: engine.workspaceId,
      agentId: agent.id,
      chatId,
      title,
      description,
    });
  };
  return {
    ...test,
    store,
    learning,
    agent,
    chat,
    /** All runs of the model. Set `runtime.structured` to replace its answers. */
    runs: runtime.runs,
    runtime,
    begin,
    /** Creates a task with a result, whose retrospective is then waiting. */
    finish(
      title?: string,
      { content = 'Steht im Anhang.', description = '', chatId = chat.id } = {},
    ): string {
      const { id } = begin(title, description, chatId);
      const card: Card = {
        type: 'result',
        taskId: id,
        title: 'Fertig',
        content,
        files: [],
        links: [],
        status: 'new',
      };
      store.addMessage({ chatId, author: 'agent', agentId: agent.id, taskId: id, card });
      store.updateTask(id, { status: 'done' });
      learning.taskDone(id);
      return id;
    },
    /** Adds a person's message, and waits for the retrospectives that it triggers. */
    async say(text: string, chatId = chat.id): Promise<void> {
      learning.humanMessage(chatId, store.addMessage({ chatId, author: 'human', text }));
      await learning.idle();
    },
    /** Returns the cards of this type in a chat, oldest first. */
    cards<T extends Card['type']>(type: T, chatId = chat.id) {
      return store.messages(chatId).flatMap(({ id, card }) => {
        return card?.type === type ? [{ id, card: card as Extract<Card, { type: T }> }] : [];
      });
    },
  };
}
