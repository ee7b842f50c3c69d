import type { CeoChatChanges, MessagePage } from '@norv/shared/api/chats';
import { get, patch, post, remove } from './requests.ts';

export const chats = {
  messages: (id: string, page: MessagePage = {}) => get('/api/chats/:id/messages', { id, ...page }),
  send: (id: string, text: string, attachments?: string[], threadId?: string) =>
    post('/api/chats/:id/messages', { id }, { text, attachments, threadId }),
  typing: (id: string, on: boolean) => post('/api/chats/:id/typing', { id }, { on }),
  stop: (id: string) => post('/api/chats/:id/stop', { id }),
  deleteChat: (id: string) => remove('/api/chats/:id', { id }),
  updateCeoChat: (id: string, changes: CeoChatChanges) => patch('/api/chats/:id', { id }, changes),
  roundFromChat: (id: string, agentId: string) => post('/api/chats/:id/round', { id }, { agentId }),
  newCeoChat: () => post('/api/ceo/chats'),
  searchCeoChats: (q: string) => get('/api/ceo/chats/search', { q }),
};
