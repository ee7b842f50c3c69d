import { fields } from '@norv/shared/json';
import { type SeenMarkers, seenUntil } from '@norv/shared/messages/seen';
import type { Chat } from '@norv/shared/records/chat';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { useCallback, useMemo } from 'react';
import { api } from './api/index.ts';
import { chatUnread } from './rules/chats.ts';
import { useMyUserId } from './selectors.ts';
import { sharedValue, useSharedValue } from './shared-value.ts';
import { readStorage, readStoredJson, removeStorage } from './storage.ts';
import { emptyMap, getAppState, useAppStore } from './store.ts';

const NEVER = new Date(0).toISOString();
const OWN_MARKERS = 'norv.seen';
const FIRST_USE = 'norv.seen.since';

/** Markers that the daemon hasn't confirmed yet. They go with the next request if the connection was lost. */
const unconfirmed = sharedValue<SeenMarkers>(emptyMap);

/** The markers of what the person has seen, on all of their devices. */
export function useSeen(): SeenMarkers {
  const known = useAppStore(({ app }) => app?.seen ?? emptyMap);
  const own = useSharedValue(unconfirmed);
  return useMemo(() => merge(known, own), [known, own]);
}

/** Returns a function that says whether a chat has something that the person has not seen. */
export function useHasUnread(): (chat: Chat) => boolean {
  const seen = useSeen();
  const myId = useMyUserId();
  return useCallback((chat) => chatUnread(chat, seen, myId), [seen, myId]);
}

let chatWithoutNewMarker: string | undefined;

/**
 * Opens the given chat without the "Neu" marker. Call this before opening a chat that the person has just created, or
 * written to from another screen, because they are waiting for the answer. Undefined ends the exception.
 */
export function skipNewMarker(chatId: string | undefined): void {
  chatWithoutNewMarker = chatId;
}

export function skipsNewMarker(chatId: string): boolean {
  return chatWithoutNewMarker === chatId;
}

/** The time up to which the person has seen a chat or one of its threads. */
export function seenMarker(chatId: string, thread?: string): Timestamp {
  return seenUntil(currentMarkers(), chatId, thread);
}

/**
 * Marks a chat or a thread as seen up to the time of a message. `unreadThreads` are the threads of the chat with
 * answers that the person has not seen. They keep the old marker.
 */
export function markSeen(
  id: string,
  time: Timestamp | null | undefined,
  unreadThreads: readonly string[] = [],
): void {
  const seen = currentMarkers();
  if (time && time > (seen[id] ?? '')) {
    const before = seenMarker(id) || NEVER;
    const threads = unreadThreads.filter((thread) => !seen[thread]).map((thread) => [thread, before]);
    unconfirmed.set({ ...unconfirmed.get(), ...Object.fromEntries(threads), [id]: time });
  }
  void report();
}

/**
 * Passes on the markers that this browser has kept itself, before the daemon did. Call this function when the snapshot
 * is there.
 */
export async function handOverMarkers(): Promise<void> {
  const firstUse = readStorage(FIRST_USE);
  const { app } = getAppState();
  if (!firstUse || !app) return;
  // Chats that were never opened in this browser count as seen up to its first use.
  const unopened = Object.fromEntries(app.chats.map(({ id }) => [id, firstUse]));
  unconfirmed.set({
    ...unopened,
    ...(fields(readStoredJson(OWN_MARKERS)) as SeenMarkers),
    ...unconfirmed.get(),
  });
  if (await report()) for (const key of [FIRST_USE, OWN_MARKERS]) removeStorage(key);
}

/** Returns false if the daemon doesn't have the markers. */
async function report(): Promise<boolean> {
  const seen = unconfirmed.get();
  if (Object.keys(seen).length === 0) return true;
  try {
    await api.reportSeen(seen);
  } catch {
    return false;
  }
  const moved = Object.entries(unconfirmed.get()).filter(([place, time]) => seen[place] !== time);
  unconfirmed.set(Object.fromEntries(moved));
  return true;
}

function currentMarkers(): SeenMarkers {
  return merge(getAppState().app?.seen ?? emptyMap, unconfirmed.get());
}

function merge(known: SeenMarkers, own: SeenMarkers): SeenMarkers {
  const ahead = Object.entries(own).filter(([place, time]) => time > (known[place] ?? ''));
  return ahead.length === 0 ? known : { ...known, ...Object.fromEntries(ahead) };
}
