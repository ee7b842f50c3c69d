import { useCallback, useSyncExternalStore } from 'react';

// Unsent texts by `queueKey`. They live outside the composer, because a refused message returns here also after the
// person has left the chat.
const drafts = new Map<string, string>();
const listeners = new Set<() => void>();

/** The key under which the unsent text and files of a chat or thread are stored. */
export function queueKey(chatId: string, threadId?: string): string {
  return threadId ? `${chatId}#${threadId}` : chatId;
}

export function draftOf(key: string): string {
  return drafts.get(key) ?? '';
}

export function setDraft(key: string, text: string): void {
  if (text) drafts.set(key, text);
  else drafts.delete(key);
  for (const notify of [...listeners]) notify();
}

/** The unsent text of a chat or thread, with its setter. */
export function useComposerDraft(chatId: string, threadId?: string): [string, (text: string) => void] {
  const key = queueKey(chatId, threadId);
  const read = () => draftOf(key);
  const set = useCallback((text: string) => setDraft(key, text), [key]);
  return [useSyncExternalStore(subscribe, read, read), set];
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}
