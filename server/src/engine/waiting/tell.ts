import type { Engine } from '../index.ts';

/** Stores a line for the people of a chat, emits it after the commit and notifies their phones. */
export function tellPeople(
  engine: Pick<Engine, 'store' | 'emitMessage' | 'push'>,
  chatId: string,
  text: string,
): void {
  const { store } = engine;
  if (store.chatDeleted(chatId) || !store.chat(chatId)) return;
  const line = store.addMessage({ chatId, author: 'system', text });
  store.afterCommit(() => {
    engine.emitMessage(line, true);
    engine.push?.notice(line);
  });
}
