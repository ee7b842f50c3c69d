import { isCeo } from '@norv/shared/people';
import { api } from '../../client/api/index.ts';
import { isMainChat } from '../../client/chats.ts';
import { openChat } from '../../client/open-chat.ts';
import { navigate } from '../../client/router.ts';
import { getAppState } from '../../client/store.ts';
import { isAtLeast } from '../../client/viewport.ts';
import { toastError } from '../../widgets/toast-error.ts';

/**
 * Begins a new conversation with the CEO. Beside the list of chats that is the start screen; on a phone, where the list
 * would take its place, it is an empty conversation. Without a CEO the reception answers, in the main chat.
 */
export async function openCeoChat(): Promise<void> {
  if (isAtLeast('tablet')) {
    navigate({ section: 'chats' });
    return;
  }
  const { app } = getAppState();
  const main = app?.agents.some(({ id }) => isCeo(id)) ? undefined : app?.chats.find(isMainChat);
  try {
    openChat(main ?? (await api.newCeoChat()));
  } catch (error) {
    toastError(error);
  }
}
