import { isCeo } from '@norv/shared/people';
import { api } from '../../client/api/index.ts';
import { isMainChat } from '../../client/chats.ts';
import { openChat } from '../../client/open-chat.ts';
import { currentRoute } from '../../client/router.ts';
import { getAppState } from '../../client/store.ts';
import { isAtLeast } from '../../client/viewport.ts';
import { goTo } from '../../widgets/go-to.ts';
import { toastError } from '../../widgets/toast-error.ts';

/**
 * Begins a new conversation with the CEO. Beside the list of chats that is the start screen; on a phone, where the list
 * would take its place, it is an empty conversation. Without a CEO the reception answers, in the main chat.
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
