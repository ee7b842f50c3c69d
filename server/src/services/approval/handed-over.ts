/** Requests that a person has made in one chat and that an agent there has handed over to a colleague. */

import { parseTexts } from '@norv/shared/json';
import type { Timestamp } from '@norv/shared/records/timestamp';
import type { Engine } from '#engine/index.ts';

type StoreEngine = Pick<Engine, 'store'>;
type PartsEngine = Pick<Engine, 'store' | 'memory'>;

/** The prefix of the setting that stores the chats from which a request came. The id of the request's copy follows. */
const COPY_KEY = 'msg:handoff-copy:';

/** How many of the person's last messages can be about one request, with all questions and changes until it goes out. */
const REQUEST_MESSAGES = 20;

/** How long after its end a task of a round can still be what people have sent from the agent's own chat. */
const ROUND_RESULT_MS = 7 * 24 * 60 * 60_000;

/** Marks a message as the copy of a request that the person has made in another chat. */
export function markCopy({ store }: StoreEngine, copyId: string, chats: readonly string[]): void {
  store.writeSetting(COPY_KEY + copyId, JSON.stringify(chats));
}

/** Whether the message is a copy of a request that the person wrote in another chat and an agent handed over. */
export function isHandOffCopy({ store }: StoreEngine, messageId: string): boolean {
  return store.readSetting(COPY_KEY + messageId) !== null;
}

/** The other chats in which the person may take a request back. Empty if version 0.40 has handed the request over. */
export function chatsBefore({ store }: StoreEngine, messageId: string | null | undefined): string[] {
  return messageId ? parseTexts(store.readSetting(COPY_KEY + messageId)?.value) : [];
}

/**
 * The other chats in which people may correct what the agent of this chat does for a message, or for the newest one:
 * those from which the request was passed on, those of colleagues who were asked for a part of it, and the rounds where
 * the agent has made what goes out. People also write to such a colleague outside the project.
 */
export function correctedIn(engine: PartsEngine, chatId: string, messageId: string | null): string[] {
  const { store } = engine;
  const asked = store.humanMessageTimes(chatId, REQUEST_MESSAGES, messageId);
  const parts = asked[0] ? partChats(engine, chatId, asked[0].created) : [];
  const rounds = resultRounds({ store }, chatId, asked.at(-1)?.created);
  const colleagues = [...asked.flatMap(({ id }) => chatsBefore({ store }, id)), ...parts];
  const chats = new Set([...colleagues.flatMap((id) => [id, ...chatOutside({ store }, id)]), ...rounds]);
  chats.delete(chatId);
  return [...chats];
}

/**
 * The chats of colleagues who were asked for a part since then. Leaves out those who are incognito or were meanwhile,
 * because people's words to them reach nobody else.
 */
function partChats({ store, memory }: PartsEngine, chatId: string, since: Timestamp): string[] {
  const wasIncognito = (id: string) => memory.wasIncognito(store.chat(id)?.agentId ?? null, since);
  return store.partChats(chatId, since).filter((id) => !wasIncognito(id));
}

/** The person's chat with the same agent outside projects. None if the chat itself belongs to no project. */
function chatOutside({ store }: StoreEngine, chatId: string): string[] {
  const { agentId, projectId, userId } = store.chat(chatId) ?? {};
  const outside = projectId && agentId && userId ? store.chatForAgent(agentId, userId) : null;
  return outside ? [outside.id] : [];
}

/**
 * The rounds with several people in which the agent of this chat has done its last tasks. It has nobody's own apps there,
 * so people have the result sent from here, but correct it in the round.
 */
function resultRounds({ store }: StoreEngine, chatId: string, asked: Timestamp | undefined): string[] {
  const agentId = store.chat(chatId)?.agentId;
  if (!agentId || !asked) return [];
  const since = new Date(Date.parse(asked) - ROUND_RESULT_MS).toISOString();
  const ended = store.tasksEndedSince(agentId, store.principalOf(chatId), since);
  return ended.flatMap((task) => (task.chatId && store.sharedRound(task.chatId) ? task.chatId : []));
}
