import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';

/** Names what stays of a deleted chat. People delete it to get rid of data that its tasks and files have, too. */
export function workStays({ type }: Chat): string {
  // The people of a deleted round still open its tasks, with the files in them, and its pages. Removing either from the
  // memory or the files area doesn't change that. What people have sent to a round lies outside the files area.
  return type === 'group'
    ? 'Aufträge daraus, auch abgebrochene, und Artefakte sehen alle weiter, die jetzt dabei sind, samt den Dateien darin. Soll das jemand nicht, nimm ihn vorher aus der Runde. Dateien der Agenten bleiben unter „Dateien“. Was ihr sonst geschickt habt, findet danach niemand mehr: Lade es vorher herunter.'
    : 'Fertige Aufträge und Artefakte daraus bleiben für dich und deine Agenten auffindbar, bis du sie unter „Gedächtnis“ entfernst. Geschickte und erstellte Dateien bleiben unter „Dateien“, bis du sie dort löschst.';
}

/** The sentence about colleagues that work for the chat's agent. Empty if there are none. */
export function colleaguesText({ id, agentId }: Chat, tasks: readonly Task[]): string {
  const isHandedOn = (task: Task) =>
    agentId !== null && task.delegatedBy === agentId && task.chatId !== id && isUnfinished(task);
  return tasks.some(isHandedOn) ? 'Was Kollegen übernommen haben, läuft in deren Chats weiter.' : '';
}
