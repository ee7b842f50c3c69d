import type { Engine } from '../index.ts';
import type { Answer, Turn } from './turn.ts';

/**
 * Streams the rest of a call's answer into the chat, because the person has hung up. The run then belongs to the new
 * message, which begins with what the agent has said so far. Call in the transaction that stores the call.
 */
export function continueInChat(engine: Engine, turn: Turn, answer: Answer): void {
  const { store } = engine;
  const { agent, chat, runId } = turn;
  const message = store.addMessage({
    chatId: chat.id,
    author: 'agent',
    agentId: agent.id,
    text: answer.shownText,
    status: 'streaming',
    runId,
  });
  store.afterCommit(() => {
    turn.bubble = { messageId: message.id, chatId: chat.id };
    engine.liveTexts.set(message.id, answer);
    engine.emitMessage(message, true);
  });
}
