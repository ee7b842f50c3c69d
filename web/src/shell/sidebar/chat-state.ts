import { showInNeedsYou } from '@norv/shared/messages/needs-you';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { memoizePerList, newestFirst } from '../../client/lookup.ts';
import { type ChatActivity, chatActivity, chatLastActivity } from '../../client/rules/chats.ts';
import { hasUnread, useSeenState } from '../../client/seen.ts';
import { selectDirectChat, useMyUserId } from '../../client/selectors.ts';
import type { ClientState } from '../../client/store.ts';

const withoutResults = memoizePerList((items: readonly Message[]) =>
  items.filter((message) => showInNeedsYou(message, false)),
);

/** The inbox items that this person's interface shows. */
export function selectNeedsYou({ app, needsYou }: ClientState): readonly Message[] {
  return app?.view?.tasks ? needsYou : withoutResults(needsYou);
}

export function selectActivity(state: ClientState, chat: Chat | undefined): ChatActivity | undefined {
  const { app } = state;
  return app ? chatActivity(chat, app.tasks, selectNeedsYou(state), app.view?.tasks === true) : undefined;
}

/** The number of these agents that wait for the person in their direct chat. */
export function selectWaiting(state: ClientState, agentIds: readonly string[]): number {
  return agentIds.filter((id) => selectActivity(state, selectDirectChat(state, id)) === 'waiting').length;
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
