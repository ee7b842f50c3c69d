import { useCallback, useSyncExternalStore } from 'react';
import { queueKey } from '../attachments/queue.ts';

// By the key of the conversation. It outlives the composer: whatever ends after the person has left writes here.
const drafts = new Map<string, string>();
const listeners = new Set<() => void>();

export function draftOf(key: string): string {
  return drafts.get(key) ?? '';
}

export function setDraft(key: string, text: string): void {
  if (text) drafts.set(key, text);
  else drafts.delete(key);
  for (const notify of [...listeners]) notify();
}

/** What the person has written in a chat or thread and not sent yet. */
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
