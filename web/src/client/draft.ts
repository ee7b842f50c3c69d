import { useCallback } from 'react';
import { sharedMap, useSharedEntry } from './shared-value.ts';

// Unsent texts by `queueKey`. They live outside the composer, because a refused message returns here also after the
// person has left the chat. The browser keeps them for this window, also while it shows another server. Servers can share
// one address, so every key has to contain an id.
const drafts = sharedMap('');
const STORED = 'norv.draft.';
for (const [name, text] of storedTexts()) drafts.set(name.slice(STORED.length), text);

/** The key under which the unsent text and files of a chat or thread are stored. */
export function queueKey(chatId: string, threadId?: string): string {
  return threadId ? `${chatId}#${threadId}` : chatId;
}

/** The chats that took the place of deleted ones, by the id of the deleted one. */
const replacements = new Map<string, string>();

export function draftOf(key: string): string {
  return drafts.get(currentKey(key));
}

export function setDraft(given: string, text: string): void {
  const key = currentKey(given);
  drafts.set(key, text);
  try {
    if (text) sessionStorage.setItem(STORED + key, text);
    else sessionStorage.removeItem(STORED + key);
  } catch {
    // Without storage, the text only lasts until the page is closed.
  }
}

/** Returns texts that were not sent to their field, before anything that was typed meanwhile. */
export function prependToDraft(key: string, ...texts: string[]): void {
  setDraft(key, [...texts, draftOf(key)].filter(Boolean).join('\n'));
}

/** Moves the unsent text of a deleted chat to the one that replaces it. Text that comes back later follows. */
export function moveDraft(chatId: string, replacement: string): void {
  const text = draftOf(chatId);
  setDraft(chatId, '');
  replacements.set(chatId, replacement);
  if (text) prependToDraft(replacement, text);
}

/** Whether the chat was deleted, and its unsent text belongs to another one. */
export function hasMoved(chatId: string): boolean {
  return replacements.has(chatId);
}

function currentKey(key: string): string {
  const next = replacements.get(key);
  return next === undefined ? key : currentKey(next);
}

function storedTexts(): [name: string, text: string][] {
  try {
    return Object.entries({ ...sessionStorage }).filter(([name]) => name.startsWith(STORED));
  } catch {
    return [];
  }
}

/** The unsent text of a chat or thread, with its setter. */
export function useComposerDraft(chatId: string, threadId?: string): [string, (text: string) => void] {
  return useDraft(queueKey(chatId, threadId));
}

/** The key under which a person's unsent edit of a card is stored. */
export function draftKey(messageId: string): string {
  return `card:${messageId}`;
}

/** The unsent text of anything that has an id, with its setter. */
export function useDraft(key: string): [string, (text: string) => void] {
  const set = useCallback((text: string) => setDraft(key, text), [key]);
  return [useSharedEntry(drafts, currentKey(key)), set];
}
