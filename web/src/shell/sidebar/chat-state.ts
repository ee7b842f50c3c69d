import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { newestFirst } from '../../client/lookup.ts';
import { type ChatActivity, chatActivity, chatLastActivity } from '../../client/rules/chats.ts';
import { hasUnread, useSeenState } from '../../client/seen.ts';
import { selectAgentStatus, selectNeedsYou, useMyUserId } from '../../client/selectors.ts';
import type { ClientState } from '../../client/store.ts';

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
  const seen = useSeenState();
  const myId = useMyUserId();
  return (chat) => chat !== undefined && chat.id !== openChatId && hasUnread(chat, seen, myId);
}

/** A comparison function that sorts chats by their last activity, the latest first. */
export function byLatestActivity(a: Chat, b: Chat): number {
  return newestFirst(chatLastActivity(a), chatLastActivity(b));
}
