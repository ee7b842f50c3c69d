/** Notifies a person, in their conversation with the CEO, that a task delegated by the CEO is waiting for them. */

import { CEO_ID, isCeo } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';

/**
 * Posts a notice that points to an open question or approval card. Call it after each such card of a task, and again
 * whenever it is certain that the card stays with the person: each card is announced once. Steps of missions and
 * incognito agents announce nothing. Never throws.
 */
export function announceTaskNews(
  engine: Pick<Engine, 'store' | 'emit' | 'missions'>,
  taskId: string,
  event: 'question' | 'approval',
  messageId: string,
): void {
  try {
    announce(engine, taskId, event, messageId);
  } catch (error) {
    console.warn('[norvd] CEO-Meldung', error);
  }
}

function announce(
  engine: Pick<Engine, 'store' | 'emit' | 'missions'>,
  taskId: string,
  event: 'question' | 'approval',
  messageId: string,
): void {
  const { store } = engine;
  const delegatedBy = store.taskDelegator(taskId);
  if (!delegatedBy || !isCeo(delegatedBy) || engine.missions.stepOfTask(taskId)) return;
  const agentId = store.taskHead(taskId)?.agentId;
  if (agentId && store.agent(agentId)?.incognito) return;
  const card = store.message(messageId)?.card;
  if (card?.type !== event || card.status !== 'open') return;
  const chat = store.norvChat(null, store.taskOwner(taskId));
  if (!chat || chat.archived) return;

  const key = `task-news:${messageId}`;
  if (store.readSetting(key)) return;
  // Store the key and the message together. If only the key were stored before a crash, the notice would never be
  // posted.
  store.transaction(() => {
    store.writeSetting(key, '1');
    const message = store.addMessage({
      chatId: chat.id,
      author: 'agent',
      agentId: CEO_ID,
      card: { type: 'task-news', forTask: taskId, event, refMessageId: messageId },
    });
    store.afterCommit(() => engine.emit({ type: 'message.new', message }));
  });
}
