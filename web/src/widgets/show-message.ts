import type { Message } from '@norv/shared/records/message';
import { loadOlderMessages } from '../client/loading/loaders.ts';
import { byId } from '../client/lookup.ts';
import { getAppState } from '../client/store.ts';

/**
 * Scrolls to a message if the list contains it, even if it isn't rendered yet. Returns whether the list contains it.
 */
type Show = (messageId: string) => boolean;

const lists = new Set<Show>();
let wanted: { id: string; chatId: string; until: number } | undefined;

/** How long `showMessage` waits for a message whose chat is still being opened. */
const WAIT_MS = 60_000;

/** Returns the id of the element that contains a message. */
export function messageElementId(messageId: string): string {
  return `m-${messageId}`;
}

/**
 * Scrolls to a message and highlights it for a moment. If it has to be loaded first, or its chat is still being
 * opened, this happens when the message appears.
 */
export function showMessage({ id, chatId }: Pick<Message, 'id' | 'chatId'>): void {
  wanted = { id, chatId, until: Date.now() + WAIT_MS };
  showRequestedMessage();
}

/**
 * Shows the requested message if it is there now, and loads older messages if it lies before the loaded ones. Message
 * lists call this whenever messages are added.
 */
export function showRequestedMessage(): void {
  if (!wanted) return;
  const { id, chatId, until } = wanted;
  if (Date.now() > until || [...lists].some((show) => show(id))) {
    wanted = undefined;
    return;
  }
  const { messages, hasOlder } = getAppState();
  if (!hasOlder[chatId] || byId(messages[chatId], id)) return;
  // Continue even if the list shows none of the loaded messages, because all of them are replies in threads.
  loadOlderMessages(chatId).then(showRequestedMessage, () => {});
}

export function registerMessageList(show: Show): () => void {
  lists.add(show);
  return () => lists.delete(show);
}
