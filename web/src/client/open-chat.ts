import type { ServerEvent } from '@norv/shared/events';
import type { Chat } from '@norv/shared/records/chat';
import { applyServerEvent } from './events/reduce.ts';
import { noteEvent } from './loads.ts';
import { currentRoute, navigate, routeHash } from './router.ts';
import { selectChat } from './selectors.ts';
import { getAppState, setAppState, subscribeAppState } from './store.ts';

/**
 * Goes to a chat, also to one that was made a moment ago: the answer that names it can come before its event,
 * and without its record the page would show another screen in between. Given only an id it goes as soon as
 * the chat is known, unless the person has gone elsewhere by then.
 */
export function openChat(chat: Chat | string): void {
  const id = typeof chat === 'string' ? chat : chat.id;
  // What the store has came by an event, which is never older than this answer.
  if (typeof chat !== 'string' && !selectChat(getAppState(), id)) applyAnswer({ type: 'chat.updated', chat });
  if (selectChat(getAppState(), id)) {
    navigate({ section: 'chats', id });
    return;
  }
  const start = routeHash(currentRoute());
  const stop = subscribeAppState(() => {
    const stayed = routeHash(currentRoute()) === start;
    if (stayed && !selectChat(getAppState(), id)) return;
    stop();
    if (stayed) navigate({ section: 'chats', id });
  });
}

/**
 * Puts a record that an answer has brought into the store, before its event arrives. Only for records that are not there
 * yet: an event can be newer than the answer.
 */
export function applyAnswer(event: ServerEvent): void {
  noteEvent(event);
  setAppState((state) => applyServerEvent(state, event) ?? {});
}
