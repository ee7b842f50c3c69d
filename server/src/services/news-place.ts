import type { Chat } from '@norv/shared/records/chat';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Store } from '#db/store/index.ts';

export interface NewsPlace {
  chat: Chat;
  /** The name of the archived project to which the conversation belongs; null if the news stay in their chat. */
  project: string | null;
}

/**
 * The chat in which people find news of a conversation that they have not asked for. Null if the chat was deleted.
 *
 * The lists show no chats of archived projects and none of deleted agents. News of an archived project go to the
 * agent's main chat with the person, and those of a deleted agent to the person's conversation with the CEO.
 */
export function newsPlace(store: Store, chatId: string): NewsPlace | null {
  const chat = store.chatDeleted(chatId) ? null : store.chat(chatId);
  if (!chat) return null;
  const { type, agentId, projectId, userId = OWNER_ID } = chat;
  const isAgentGone = type === 'direct' && agentId !== null && store.archived(agentId) !== null;
  const ceoChat = isAgentGone ? store.norvChat(null, userId) : null;
  if (ceoChat) return { chat: ceoChat, project: null };
  const isHidden = type === 'direct' && projectId && store.projectArchived(projectId);
  const main = isHidden && agentId ? store.chatForAgent(agentId, userId) : null;
  return main ? { chat: main, project: store.project(projectId ?? '')?.name ?? '' } : { chat, project: null };
}

/** Brings an archived conversation with the CEO back to the lists. Call it in the transaction that stores the news. */
export function bringBack(store: Store, { id, archived }: Chat): void {
  if (archived) store.updateNorvChat(id, { archived: false });
}
