import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';

/** Names what stays of a deleted chat. People delete it to get rid of data that its tasks and files have, too. */
export function workStays({ type }: Chat): string {
  // The people of a deleted round still open its pages, and find its tasks.
  const finders = type === 'group' ? 'alle in der Runde und ihre Agenten' : 'dich und deine Agenten';
  return `Fertige Aufträge und Artefakte daraus bleiben für ${finders} auffindbar, bis du sie unter „Gedächtnis“ entfernst. Geschickte und erstellte Dateien bleiben unter „Dateien“, bis du sie dort löschst.`;
}

/** The sentence about colleagues that work for the chat's agent. Empty if there are none. */
export function colleaguesText({ id, agentId }: Chat, tasks: readonly Task[]): string {
  const isHandedOn = (task: Task) =>
    agentId !== null && task.delegatedBy === agentId && task.chatId !== id && isUnfinished(task);
  return tasks.some(isHandedOn) ? 'Was Kollegen übernommen haben, läuft in deren Chats weiter.' : '';
}
