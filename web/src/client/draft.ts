import { useCallback, useEffect, useMemo } from 'react';
import { sharedMap, useSharedEntry } from './shared-value.ts';
import { onFocus, unsentValues } from './wishes/unsent.ts';

// Unsent texts by `queueKey`. They live outside the composer, because a refused message returns here also after the
// person has left the chat. The window keeps them also while it shows another server. Servers can share one address, so
// every key has to contain an id.
const drafts = sharedMap('');
const unsent = unsentValues('draft');
for (const [key, text] of unsent.restored()) drafts.set(key, text);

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
  unsent.keep(key, text);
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

/** Hands a text over to the window that shows the chat next. */
export function handOverDraft(chatId: string, text: string): void {
  if (text) unsent.handOver(chatId, text);
}

function takeLeftText(given: string): void {
  const key = currentKey(given);
  const text = unsent.takeLeft(key, draftOf(key) !== '');
  if (text) prependToDraft(key, text);
}

/** The unsent text of a chat or thread, with its setter. */
export function useComposerDraft(chatId: string, threadId?: string): [string, (text: string) => void] {
  return useDraft(queueKey(chatId, threadId));
}

/** The key under which a person's unsent edit of a card is stored. */
export function draftKey(messageId: string): string {
  return `card:${messageId}`;
}

/**
 * The key under which a person's unsent reason for rejecting a card is stored. Show its field only after a click on
 * "Ablehnen": it takes the focus, and the Enter key of somebody who writes to the chat would reject the card.
 */
export function reasonKey(messageId: string): string {
  return `${draftKey(messageId)}/reason`;
}

/**
 * The unsent text of anything that has an id, with its setter. A text that a closed window has left comes back here.
 */
export function useDraft(key: string): [string, (text: string) => void] {
  // Cards look at their text in their first render, and open its field.
  useMemo(() => takeLeftText(key), [key]);
  useEffect(() => onFocus(() => takeLeftText(key)), [key]);
  const set = useCallback((text: string) => setDraft(key, text), [key]);
  return [useSharedEntry(drafts, currentKey(key)), set];
}
