import type { Chat } from '@norv/shared/records/chat';
import type { LiveSummary } from '@norv/shared/records/live';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { joinNames } from '@norv/shared/text';
import type { ById } from '../../client/store.ts';

/** People delete a chat to get rid of a customer's documents, which lie in the agent's folder. */
export const FILES_STAY =
  'Geschickte und erstellte Dateien bleiben unter „Dateien“, bis du sie dort löschst.';

/** The sentence about the live pages of a chat for the question before it is deleted. Empty without such pages. */
export function livePagesText({ id }: Chat, liveArtifacts: ById<LiveSummary> | null): string {
  const titles = Object.values(liveArtifacts ?? {}).flatMap(({ chatId, title }) =>
    chatId === id ? `„${title}“` : [],
  );
  if (titles.length === 0) return '';
  const pages =
    titles.length === 1
      ? `Die Live-Seite ${titles[0]} wird eine gewöhnliche Seite`
      : `Die Live-Seiten ${joinNames(titles)} werden gewöhnliche Seiten`;
  return `${pages}: Zeitpläne und Nur-lesen-Links enden, die Einträge bleiben gespeichert.`;
}

/** The sentence about colleagues that work for the chat's agent. Empty if there are none. */
export function colleaguesText({ id, agentId }: Chat, tasks: readonly Task[]): string {
  const isHandedOn = (task: Task) =>
    agentId !== null && task.delegatedBy === agentId && task.chatId !== id && isUnfinished(task);
  return tasks.some(isHandedOn) ? 'Was Kollegen übernommen haben, läuft in deren Chats weiter.' : '';
}
