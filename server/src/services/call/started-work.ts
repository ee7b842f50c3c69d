/** Finds the unfinished work that an agent has started in a call. A "Stopp" ends it, and other words may, too. */

import type { Card } from '@norv/shared/records/cards';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUnfinished } from '@norv/shared/tasks';
import { oneLineShort } from '../text.ts';
import type { CallServices, CallSession } from './index.ts';
import type { Turn } from './turn.ts';

interface StartedWork {
  title: string;
  stop: () => void;
}

/**
 * The work that the agent has started in this turn: its own tasks, those of colleagues, and requests that it has handed
 * over. Each of them has a card in the chat of the call.
 */
export function startedWork({ engine, chat }: CallSession, turn: Turn | null): StartedWork[] {
  const { store, tasks } = engine;
  const since = turn?.actedAt;
  if (!since) return [];
  return store.cardMessagesSince(chat.id, since).flatMap((messageId) => {
    const card = store.message(messageId)?.card;
    if (card?.type === 'handoff' && card.direction === 'outgoing') {
      return handedOver(engine, card.chatId, since);
    }
    const task = unfinishedTask(engine, card);
    return task ? [{ title: task.title, stop: () => tasks.cancel(task.id, 'Im Anruf gestoppt.') }] : [];
  });
}

/** The unfinished tasks that the agent has started in this call. */
export function tasksOfCall({ engine, chat, startTime }: CallSession): Task[] {
  const { store } = engine;
  const messageIds = store.cardMessagesSince(chat.id, startTime);
  return messageIds.flatMap((messageId) => unfinishedTask(engine, store.message(messageId)?.card) ?? []);
}

function unfinishedTask({ store }: CallServices, card: Card | null | undefined): Task | null {
  const task = card?.type === 'task' ? store.task(card.taskId) : null;
  return task && isUnfinished(task) ? task : null;
}

/** The requests that have reached a colleague's chat since a time, and that the colleague answers now or next. */
function handedOver(engine: CallServices, chatId: string, since: Timestamp): StartedWork[] {
  const { store, starting, waiting } = engine;
  const running = store.message(starting.get(chatId)?.messageId ?? '');
  if (running && running.created >= since) {
    return [{ title: oneLineShort(running.text), stop: () => engine.stop(chatId) }];
  }
  const queued = waiting.of({ cause: 'message', chatId }).filter(({ created }) => created >= since);
  return queued.map((entry) => ({
    title: oneLineShort(store.message(entry.ref)?.text ?? ''),
    stop: () => waiting.drop([entry]),
  }));
}
