/*
 * Loads and sends messages, reports what was seen or is being typed, and manages chats with the
 * CEO. Most calls go through the shared request helpers; sending and stopping differ because one
 * must be abortable and the other must be repeated until it arrives.
 */
import type { CeoChatChanges, MessagePage, NewMessage } from '@norv/shared/api/chats';
import { buildPath } from '@norv/shared/api/path';
import type { SeenMarkers } from '@norv/shared/messages/seen';
import type { Message } from '@norv/shared/records/message';
import { apiRequest } from '../http.ts';
import { stopKey, takeBackApprovals, wish } from '../wishes/index.ts';
import { get, patch, post, remove } from './requests.ts';

export const chats = {
  messages: (id: string, page: MessagePage = {}) => get('/api/chats/:id/messages', { id, ...page }),
  // Uses `apiRequest` directly to pass the caller's `signal`, and names the answer type itself for
  // that reason.
  send: (id: string, message: NewMessage, signal: AbortSignal) =>
    apiRequest<Message>('POST', buildPath('/api/chats/:id/messages', { id }), message, signal),
  reportSeen: (seen: SeenMarkers) => post('/api/seen', { seen }),
  typing: (id: string, on: boolean) => post('/api/chats/:id/typing', { id }, { on }),
  stop: (id: string) => {
    // Must come before the stop: an approval that is still being repeated could otherwise arrive
    // afterwards.
    takeBackApprovals(id);
    return wish(stopKey(id), 'Stopp')('/api/chats/:id/stop', { id });
  },
  chatLosses: (id: string) => get('/api/chats/:id/losses', { id }),
  deleteChat: (id: string) => remove('/api/chats/:id', { id }),
  updateCeoChat: (id: string, changes: CeoChatChanges) => patch('/api/chats/:id', { id }, changes),
  roundFromChat: (id: string, agentId: string) => post('/api/chats/:id/round', { id }, { agentId }),
  newCeoChat: () => post('/api/ceo/chats'),
  searchCeoChats: (q: string) => get('/api/ceo/chats/search', { q }),
};
