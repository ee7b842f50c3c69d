import type { Chat } from '@norv/shared/records/chat';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';

export const AGENT_DELETED = 'Dieser Agent wurde gelöscht.';

/** Returns a chat that can still take messages and uploads. Throws 410 if the chat or its agent was deleted. */
export function requireOpenChat({ store }: Pick<Engine, 'store'>, chatId: string): Chat {
  const chat = store.chat(chatId);
  if (!chat) throw new HttpError(404, 'Chat nicht gefunden');
  if (chat.agentId && store.archived(chat.agentId)) throw new HttpError(410, AGENT_DELETED);
  if (store.chatDeleted(chatId)) throw new HttpError(410, 'Dieser Chat wurde gelöscht.');
  return chat;
}
