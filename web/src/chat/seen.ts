import type { Chat } from '@norv/shared/records/chat';
import { chatUnread, markSeenPatch, type SeenMarkers } from '../client/chats.ts';
import { sharedValue, useSharedValue } from '../ui/shared-value.ts';
import { readStorage, readStoredJson, writeStorage } from '../ui/storage.ts';

// What the person has seen is kept in this browser, and all its tabs share it.
const KEY = 'norv.seen';
const SINCE_KEY = 'norv.seen.since';

const markers = sharedValue(readMarkers());
/** In a fresh browser the chats of the past aren't new. */
const since = readStorage(SINCE_KEY) ?? firstRun();

if (typeof window !== 'undefined') {
  window.addEventListener('storage', ({ key }) => {
    if (key === KEY) share(markers.get());
  });
}

/** Whether something in a chat is new to the person. */
export function hasUnread(chat: Chat, seen: SeenMarkers = markers.get(), myId?: string): boolean {
  return chatUnread(chat, seen, since, myId);
}

export function useSeenState(): SeenMarkers {
  return useSharedValue(markers);
}

/** The person has seen a chat up to a message of that time. */
export function markChatSeen(chatId: string, time: string | null | undefined): void {
  const seen = markSeenPatch(markers.get(), chatId, time);
  if (seen) share(seen);
}

/** The chat that the person has just written to from the start screen or a project, or made: it opens for the answer that they wait for. */
export const awaitedChat: { id?: string | undefined } = {};

/** Until when the person has seen a chat. */
export function seenMarker(chatId: string): string {
  return markers.get()[chatId] ?? since;
}

/**
 * Joins the markers of this tab with the stored ones, the later time of each. Two tabs that write at the same moment
 * overwrite each other; the one whose marker got lost hears of it and puts it back.
 */
function share(own: SeenMarkers): void {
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
