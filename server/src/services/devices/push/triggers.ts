import { isOpenCard } from '@norv/shared/messages/needs-you';
import type { Message } from '@norv/shared/records/message';
import type { Store } from '#db/store/index.ts';
import { cardEntry, type Entry, messageEntry } from './entries.ts';

/**
 * Returns a function that creates the entry for a new message, or null if phones are not notified. Call the function
 * only if there is a phone to notify, because it reads the chat, the agent and the addressees.
 */
export function entryForNew(store: Store, message: Message): (() => Entry) | null {
  const { author, card, chatId, status, taskId } = message;
  const hasText = message.text.trim() !== '';
  // Unlike in the list of files, voice memos count: people send them when they are on their way.
  const hasContent = hasText || (message.attachments ?? []).length > 0;
  const tell = () => messageEntry(store, message, 'message');
  if (author === 'human') return hasContent && store.sharedRound(chatId) ? tell : null;
  if (card) return isOpenCard(message) ? () => cardEntry(store, message, card) : null;
  if (author === 'agent') {
    if (!hasContent || status !== 'done') return null;
    // In a round, only the last words of a task ring.
    return taskId || !store.isRound(chatId) ? tell : null;
  }
  return hasText && taskId ? () => ({ ...tell(), isNotice: true }) : null;
}

/**
 * Like `entryForNew`, for a message that has just stopped streaming. A reply that has failed is announced as well, because
 * its person may have put the phone away. One that a person has stopped is not.
 */
export function entryForReply(store: Store, message: Message): (() => Entry) | null {
  const { author, chatId, status, text } = message;
  const hasEnded = status === 'done' || status === 'error';
  const isReply = author === 'agent' && hasEnded && text.trim() !== '' && !store.isRound(chatId);
  return isReply ? () => messageEntry(store, message, 'reply') : null;
}
