import { noticeMarker } from '@norv/shared/messages/seen';
import type { Chat } from '@norv/shared/records/chat';
import { useEffect } from 'react';
import { onLook } from '../../client/presence.ts';
import { canMarkSeen, joinedAt, later } from '../../client/rules/chats.ts';
import { markSeen } from '../../client/seen.ts';
import { selectHasLoaded, selectMyUserId, useMyUserId } from '../../client/selectors.ts';
import { emptyList, getAppState, useAppStore } from '../../client/store.ts';
import { unreadAnswers } from './threads.ts';

/**
 * Marks the open chat as seen up to its last message while the page is visible and focused. In a round, answers in
 * threads stay unread until the thread is opened.
 */
export function useMarkSeen(chat: Chat): void {
  const joined = joinedAt(chat, useMyUserId());
  const last = chat.lastMessage?.created ?? '';
  // With a new connection, the effect runs again and sends the markers that could not be sent without one.
  const reconnects = useAppStore((state) => state.reconnects);
  // A chat counts as read only once it shows its messages, which takes a while on a slow line.
  const isLoaded = useAppStore(
    (state) => selectHasLoaded(state, chat.id) && (state.messages[chat.id]?.at(-1)?.created ?? '') >= last,
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: of the chat only these matter
  useEffect(() => {
    return onLook((looking) => {
      if (!isLoaded) return;
      if (looking && chat.running) markSeen(noticeMarker(chat.id), chat.notices?.[0]?.created);
      if (!canMarkSeen(chat, looking)) return;
      markSeen(chat.id, later(joined, last), unreadThreads(chat));
    });
  }, [chat.id, last, joined, chat.running, isLoaded, reconnects]);
}

function unreadThreads(chat: Chat): string[] {
  if (chat.type !== 'group') return [];
  const state = getAppState();
  const answers = unreadAnswers(chat, state.messages[chat.id] ?? emptyList, selectMyUserId(state));
  return answers.flatMap(({ threadId }) => threadId ?? []);
}
