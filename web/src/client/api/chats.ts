import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { buildQuery } from '../http.ts';
import { type Done, get, patch, post, remove } from './untyped-requests.ts';

/** Selects a page of a chat's messages: the `last` newest ones, or those right before the message `before`. */
export interface MessagePage {
  last?: number;
  before?: string;
}

export interface CeoChatHit {
  chatId: string;
  snippet: string;
  created: string;
}

export const chats = {
  /** Returns messages, oldest first. Without a page these are the first 500 of the chat. */
  messages: (chatId: string, page: MessagePage = {}) =>
    get<Message[]>(`/api/chats/${chatId}/messages${buildQuery({ ...page })}`),
  send: (chatId: string, text: string, attachments?: string[], threadId?: string) =>
    post<Message>(`/api/chats/${chatId}/messages`, {
      text,
      attachments,
      ...(threadId && { threadId }),
    }),
  typing: (chatId: string, on: boolean) => post<Done>(`/api/chats/${chatId}/typing`, { on }),
  stop: (chatId: string) => post<{ stopped: boolean }>(`/api/chats/${chatId}/stop`),
  deleteChat: (chatId: string) => remove<{ ok: true; replacement: Chat | null }>(`/api/chats/${chatId}`),
  updateCeoChat: (chatId: string, changes: { topic?: string; pinned?: boolean; archived?: boolean }) =>
    patch<Chat>(`/api/chats/${chatId}`, changes),
  /** Starts a round from a chat with one agent, with `agentId` as a further member. */
  roundFromChat: (chatId: string, agentId: string) => post<Chat>(`/api/chats/${chatId}/round`, { agentId }),
  newCeoChat: () => post<Chat>('/api/ceo/chats'),
  searchCeoChats: (text: string) => get<CeoChatHit[]>(`/api/ceo/chats/search?q=${encodeURIComponent(text)}`),
};
