import type { Losses } from '@norv/shared/api/chats';
import type { Chat } from '@norv/shared/records/chat';
import type { LiveSummary } from '@norv/shared/records/live';
import type { Task } from '@norv/shared/records/task';
import { isUnfinished } from '@norv/shared/tasks';
import { counted, joinNames } from '@norv/shared/text';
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

/** The routines, promises and orders that end, such as "2 Routinen und 1 Zusage". Empty if there are none. */
export function promisesText(losses: Losses | undefined): string {
  // Until the daemon has answered, there may be some.
  if (!losses) return 'Routinen und Zusagen';
  const { routines, promises, orders } = losses;
  return joinNames([
    ...(routines > 0 ? [counted(routines, 'Routine', 'Routinen')] : []),
    ...(promises > 0 ? [counted(promises, 'Zusage', 'Zusagen')] : []),
    ...(orders > 0 ? [counted(orders, 'wartender Anstoß', 'wartende Anstöße')] : []),
  ]);
}

/** The same as a sentence for the question before a chat is deleted. */
export function endingPromisesText(losses: Losses | undefined): string {
  const what = promisesText(losses);
  const isOne = losses && losses.routines + losses.promises + losses.orders === 1;
  return what && `${what} aus diesem Chat ${isOne ? 'endet' : 'enden'}.`;
}
