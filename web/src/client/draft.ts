import { useCallback } from 'react';
import { sharedMap, useSharedEntry } from './shared-value.ts';

// Unsent texts by `queueKey`. They live outside the composer, because a refused message returns here also after the
// person has left the chat.
const drafts = sharedMap('');

/** The key under which the unsent text and files of a chat or thread are stored. */
export function queueKey(chatId: string, threadId?: string): string {
  return threadId ? `${chatId}#${threadId}` : chatId;
}

export const draftOf = drafts.get;
export const setDraft = drafts.set;

/** The unsent text of a chat or thread, with its setter. */
export function useComposerDraft(chatId: string, threadId?: string): [string, (text: string) => void] {
  const key = queueKey(chatId, threadId);
  const set = useCallback((text: string) => setDraft(key, text), [key]);
  return [useSharedEntry(drafts, key), set];
}
