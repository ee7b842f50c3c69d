import type { Agent } from '@norv/shared/records/agent';
import type { Chat, ChatNotice } from '@norv/shared/records/chat';
import { useMemo } from 'react';
import { previewText } from '../../client/format.ts';
import { newestFirst } from '../../client/lookup.ts';
import { type ChatActivity, chatActivity, listedRounds, unreadNotices } from '../../client/rules/chats.ts';
import { useHasUnread, useSeen } from '../../client/seen.ts';
import { selectAgentStatus, selectNeedsYou, useMyUserId } from '../../client/selectors.ts';
import { type ClientState, emptyList, useAppStore } from '../../client/store.ts';

export function selectActivity(state: ClientState, chat: Chat | undefined): ChatActivity | undefined {
  const { app } = state;
  return app ? chatActivity(chat, app.tasks, selectNeedsYou(state), app.view?.tasks === true) : undefined;
}

/** The number of these agents that wait for the person. */
export function selectWaiting(state: ClientState, agents: readonly Agent[]): number {
  return agents.filter((agent) => selectAgentStatus(state, agent) === 'waiting').length;
}

/** Returns a function that says whether a chat has unread messages. The open chat never has any. */
export function useIsNew(openChatId: string | undefined): (chat: Chat | undefined) => boolean {
  const hasUnread = useHasUnread();
  return (chat) => chat !== undefined && chat.id !== openChatId && hasUnread(chat);
}

/** The rounds outside projects, the latest first, and open or unread ones of archived projects. */
export function useRounds(openChatId: string | undefined): Chat[] {
  const hasUnread = useHasUnread();
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  const projects = useAppStore(({ app }) => app?.projects ?? emptyList);
  return useMemo(
    () => listedRounds(chats, projects, (round) => round.id === openChatId || hasUnread(round)),
    [chats, projects, openChatId, hasUnread],
  );
}

/** Something that went wrong or won't come in time, and that the person has not read. */
export interface NewNotice extends ChatNotice {
  chat: Chat;
}

/** The unread notices of all chats but the open one, the latest first. */
export function useNewNotices(openChatId: string | undefined): NewNotice[] {
  const seen = useSeen();
  const myId = useMyUserId();
  const chats = useAppStore(({ app }) => app?.chats ?? emptyList);
  return chats
    .filter(({ id }) => id !== openChatId)
    .flatMap((chat) =>
      unreadNotices(chat, seen, myId).map((notice) => ({ chat, ...notice, text: previewText(notice.text) })),
    )
    .sort((a, b) => newestFirst(a.created, b.created));
}
