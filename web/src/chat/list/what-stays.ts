import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';

/** Names what stays of a deleted chat. People delete it to get rid of data that its tasks and files have, too. */
export function workStays({ type }: Chat): string {
  // The people of a deleted round still open its pages, and find its tasks.
  const isRound = type === 'group';
  const finders = isRound ? 'alle in der Runde und ihre Agenten' : 'dich und deine Agenten';
  // Cancelled tasks also stay in the lists of everybody who is in the round when it is deleted.
  const cancelled = isRound
    ? ' Auch abgebrochene Aufträge sehen alle weiter. Soll das jemand nicht, nimm ihn vorher aus der Runde.'
    : '';
  // What people send to a round lies outside the files area.
  const files = isRound
    ? 'Dateien von Agenten und aus Aufträgen bleiben unter „Dateien“, bis du sie dort löschst. Was ihr sonst geschickt habt, findet danach niemand mehr: Lade es vorher herunter.'
    : 'Geschickte und erstellte Dateien bleiben unter „Dateien“, bis du sie dort löschst.';
  return `Fertige Aufträge und Artefakte daraus bleiben für ${finders} auffindbar, bis du sie unter „Gedächtnis“ entfernst.${cancelled} ${files}`;
}

/** The sentence about colleagues that work for the chat's agent. Empty if there are none. */
export function colleaguesText({ id, agentId }: Chat, tasks: readonly Task[]): string {
  const isHandedOn = (task: Task) =>
    agentId !== null && task.delegatedBy === agentId && task.chatId !== id && isUnfinished(task);
  return tasks.some(isHandedOn) ? 'Was Kollegen übernommen haben, läuft in deren Chats weiter.' : '';
}
