/**
 * Markers of what a person has seen. The daemon keeps one for each chat, thread and chat's notices that the person has
 * looked at, and sends them to all of the person's devices. Everything that asks whether something is new asks here.
 */

import type { Timestamp } from '../records/timestamp.ts';

/**
 * The times up to which a person has seen things: by the id of a chat, by the id of the message that a thread answers,
 * and by `noticeMarker`. The time under `OTHERWISE` counts for chats without a marker of their own.
 */
export type SeenMarkers = Readonly<Record<string, Timestamp>>;

/** The key of the marker for all other chats. Only people who used Norvd before the daemon kept markers have it. */
export const OTHERWISE = '';

/**
 * The key under which a chat's notices are marked as seen while an answer is being written there. The answer stays
 * unread until the person looks at it.
 */
export function noticeMarker(chatId: string): string {
  return `notice:${chatId}`;
}

/** The time up to which the person has seen a chat or one of its threads; empty if they never have. */
export function seenUntil(seen: SeenMarkers, chatId: string, thread?: string | null): Timestamp {
  return seen[thread ?? chatId] ?? seen[chatId] ?? seen[OTHERWISE] ?? '';
}
