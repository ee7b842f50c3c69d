/** Deletes a chat: ends its running and planned work and hides it. Messages, tasks and costs stay in the database. */

import type { DeletedChat } from '@norv/shared/api/chats';
import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import { attempt } from '#db/attempt.ts';
import { roundComputerKey } from '#services/computers/keys.ts';
import type { Engine } from '../index.ts';
import { closeWarm } from '../warm/warm-close.ts';
import {
  endingWithChats,
  endWork,
  lossesByPerson,
  tasksByPerson,
  tellOfLosses,
  unreadByPerson,
  withoutSecrets,
} from './losses.ts';
import { afterStoppedTurns } from './queue.ts';

/**
 * Deletes a chat. `replacement` is the agent's new chat with the person, if one was created. The others in a round read
 * in their conversation with the CEO what they lose; `by` is the person who deletes it.
 */
export function deleteChat(engine: Engine, chatId: string, by = OWNER_ID): DeletedChat {
  const { store, groups, memory, publicLinks } = engine;
  const chat = store.chatDeleted(chatId) ? null : store.chat(chatId);
  if (!chat) throw new HttpError(404, 'Chat nicht gefunden');
  if (chat.type === 'norv' && !chat.agentId) {
    throw new HttpError(400, 'Den Norvd-Chat kann man nicht löschen.');
  }
  const person = store.chatOwner(chatId) ?? OWNER_ID;
  const isMain = chat.agentId !== null && store.chatForAgent(chat.agentId, person)?.id === chatId;

  const ending = endingWithChats(engine, [chatId]);
  const named = withoutSecrets(engine, ending);
  const lost = lossesByPerson(engine, named);
  const cancelled = tasksByPerson(engine, named);
  const unread = unreadByPerson(engine, [chatId]);
  endWork(engine, ending, 'Chat wurde gelöscht.');
  engine.stop(chatId);
  const isRound = store.isRound(chatId);
  if (isRound) attempt('Runde beenden', () => groups.forget(chatId));
  void closeWarm(engine, chatId);
  // From here on, queued jobs of this chat find it deleted and end without a message. A kill must not leave the person
  // without any chat with the agent.
  const replacement = store.transaction(() => {
    store.deleteChat(chatId);
    return isMain || chat.type === 'norv' ? replace(engine, chat, person) : null;
  });
  if (isRound) attempt('Computer der Runde entfernen', () => removeRoundComputers(engine, chatId));

  const tasks = new Set(store.tasksForChat(chatId).map(({ id }) => id));
  attempt('Chat aus dem Gedächtnis nehmen', () => memory.forgetChat(chatId));
  attempt('Öffentliche Links löschen', () => publicLinks.forgetTasks((taskId) => tasks.has(taskId)));
  store.audit('human', 'chat.deleted', chatId, { agent: chat.agentId, project: chat.projectId });

  if (isRound) {
    const what = `Die Runde „${chat.title}“ wurde gelöscht.`;
    attempt('Verlorenes melden', () => tellOfLosses(engine, what, by, { lost, tasks: cancelled, unread }));
  }

  if (replacement) engine.emit({ type: 'chat.updated', chat: replacement });
  engine.emit({ type: 'chat.removed', chatId, replacement: replacement?.id ?? null });
  return { ok: true, replacement };
}

/** Creates a successor if the person would otherwise have no chat with this agent, or no conversation with the CEO. */
function replace({ store }: Engine, { type, agentId }: Chat, person: string): Chat | null {
  if (!agentId || store.archived(agentId)) return null;
  if (type !== 'norv') return store.newChat(agentId, null, person);
  return store.norvChatCount(agentId, person) === 0 ? store.newNorvChat(agentId, person).chat : null;
}

/** Removes the round's computers and then its private folders. The other files of the round are kept. */
function removeRoundComputers(engine: Engine, chatId: string): void {
  const { store, computer, config } = engine;
  const removals = store.roundAgentIds(chatId).map((agentId) =>
    afterStoppedTurns(engine, [chatId], () =>
      computer?.remove(roundComputerKey(agentId, chatId)).catch((error) => {
        console.warn('[norvd] Computer der Runde entfernen', error);
      }),
    ),
  );
  afterAll(removals, () => config.removeRoundPrivate(chatId), 'Private Ordner der Runde löschen');
}

/**
 * Runs `step` in the background once all removals have settled, even if some failed. Use it to delete folders that a
 * container may be writing to until it is removed.
 */
export function afterAll(
  removals: readonly (Promise<unknown> | undefined)[],
  step: () => void,
  label: string,
): void {
  const pending = removals.filter((removal) => removal !== undefined);
  if (pending.length === 0) attempt(label, step);
  else void Promise.allSettled(pending).then(() => attempt(label, step));
}
