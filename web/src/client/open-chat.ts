import type { ServerEvent } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import { applyServerEvent } from './events/reduce.ts';
import { recordEvent } from './loading/pending-requests.ts';
import { navigate, watchPage } from './router.ts';
import { selectChat } from './selectors.ts';
import { getAppState, setAppState, subscribeAppState } from './store.ts';

/**
 * Opens a chat. Pass the record of a chat that was just created: its event may arrive later than the answer, and
 * without the record the page would briefly show another screen. With only an id, the chat opens as soon as it is
 * known, unless the person has begun something else by then (`watchPage`).
 */
export function openChat(chat: Chat | string): void {
  const id = typeof chat === 'string' ? chat : chat.id;
  // A chat in the store came with an event, which is never older than this answer.
  if (typeof chat !== 'string' && !selectChat(getAppState(), id)) applyAnswer({ type: 'chat.updated', chat });
  if (selectChat(getAppState(), id)) {
    navigate({ section: 'chats', id });
    return;
  }
  const stayed = watchPage();
  const stop = subscribeAppState(() => {
    if (stayed() && !selectChat(getAppState(), id)) return;
    stop();
    if (stayed()) navigate({ section: 'chats', id });
  });
}

/** Opens the chat that a request creates, unless the person has begun something else meanwhile (`watchPage`). */
export async function openNewChat(request: Promise<Chat>): Promise<void> {
  const stayed = watchPage();
  const chat = await request;
  if (stayed()) openChat(chat);
}

/**
 * Adds a record from an answer to the store before its event arrives. Use it only for records that are not in the store
 * yet, because an event can be newer than the answer.
 */
export function applyAnswer(event: ServerEvent): void {
  recordEvent(event);
  setAppState((state) => applyServerEvent(state, event) ?? {});
}
