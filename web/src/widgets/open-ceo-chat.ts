import { isCeo } from '@norv/shared/team/people';
import { api } from '../client/api/index.ts';
import { openChat } from '../client/open-chat.ts';
import { currentRoute } from '../client/router.ts';
import { isMainChat } from '../client/rules/chats.ts';
import { getAppState } from '../client/store.ts';
import { isAtLeast } from '../client/viewport.ts';
import { goTo } from './go-to.ts';
import { toastError } from './toast-error.ts';

/**
 * Begins a new conversation with the CEO. On wide windows this opens the start screen beside the chat list. Narrow
 * windows show the list there, so they open an empty conversation. Without a CEO it opens the main chat, where the
 * reception answers.
 */
export async function openCeoChat(): Promise<void> {
  if (isAtLeast('tablet')) {
    goTo({ section: 'chats' });
    return;
  }
  const { app } = getAppState();
  const main = app?.agents.some(({ id }) => isCeo(id)) ? undefined : app?.chats.find(isMainChat);
  try {
    const chat = main ?? (await api.newCeoChat());
    if (currentRoute().id === chat.id) goTo({ section: 'chats', id: chat.id });
    else openChat(chat);
  } catch (error) {
    toastError(error);
  }
}
