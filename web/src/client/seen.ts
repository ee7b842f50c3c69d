import type { Chat, ChatNotice } from '@norv/shared/records/chat';
import { chatUnread, markSeenPatch, type SeenMarkers, unreadNotices } from './rules/chats.ts';
import { sharedValue, useSharedValue } from './shared-value.ts';
import { readStorage, readStoredJson, writeStorage } from './storage.ts';

// Seen markers are kept in this browser's storage, which all its tabs share.
const KEY = 'norv.seen';
const SINCE_KEY = 'norv.seen.since';

const markers = sharedValue(readMarkers());
/** The first use of this browser. Chats without a marker count as seen up to this time, so old ones are not unread. */
const seenBefore = readStorage(SINCE_KEY) ?? firstRun();

if (typeof window !== 'undefined') {
  window.addEventListener('storage', ({ key }) => {
    if (key === KEY) mergeMarkers(markers.get());
  });
}

/** Whether a chat has messages that the person has not seen. */
export function hasUnread(chat: Chat, seen: SeenMarkers = markers.get(), myId?: string): boolean {
  return chatUnread(chat, seen, seenBefore, myId);
}

/** Returns the chat's notices that the person has not seen, the latest first. */
export function newNotices(chat: Chat, seen: SeenMarkers, myId: string | undefined): ChatNotice[] {
  return unreadNotices(chat, seen, seenBefore, myId);
}

export function useSeenState(): SeenMarkers {
  return useSharedValue(markers);
}

/**
 * Marks a chat or a thread as seen up to the time of a message. `unreadThreads` are the threads of the chat with answers
 * that the person has not seen. They keep the old marker.
 */
export function markChatSeen(
  id: string,
  time: string | null | undefined,
  unreadThreads: readonly string[] = [],
): void {
  const seen = markSeenPatch(markers.get(), id, time);
  if (!seen) return;
  const before = seenMarker(id);
  mergeMarkers({ ...Object.fromEntries(unreadThreads.map((thread) => [thread, before])), ...seen });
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
export function seenMarker(chatId: string, thread?: string): string {
  const seen = markers.get();
  return (thread && seen[thread]) ?? seen[chatId] ?? seenBefore;
}

/**
 * Merges the markers of this tab with the stored ones, keeping the later time of each. When two tabs write at the
 * same moment, one overwrites the other; the overwritten tab gets a storage event and writes its marker again.
 */
function mergeMarkers(own: SeenMarkers): void {
  const stored = readMarkers();
  const all: Record<string, string> = { ...stored };
  let ahead = false;
  for (const [id, time] of Object.entries(own)) {
    if ((stored[id] ?? '') >= time) continue;
    all[id] = time;
    ahead = true;
  }
  if (ahead) writeStorage(KEY, JSON.stringify(all));
  markers.set(all);
}

function readMarkers(): SeenMarkers {
  const stored = readStoredJson(KEY);
  if (typeof stored !== 'object' || stored === null) return {};
  return Object.fromEntries(Object.entries(stored).filter(([, time]) => typeof time === 'string'));
}

function firstRun(): string {
  const now = new Date().toISOString();
  writeStorage(SINCE_KEY, now);
  return now;
}
