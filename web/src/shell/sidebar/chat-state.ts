import { showInNeedsYou } from '@norv/shared/needs-you';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { hasUnread, useSeenState } from '../../chat/seen.ts';
import { type ChatActivity, chatActivity, chatLastActivity, newestFirst } from '../../client/chats.ts';
import { perList } from '../../client/lookup.ts';
import { selectDirectChat, useMyUserId } from '../../client/selectors.ts';
import type { ClientState } from '../../client/store.ts';

const withoutResults = perList((items: readonly Message[]) =>
  items.filter((message) => showInNeedsYou(message, false)),
);

/** What waits for the person, as far as it is shown to them. */
export function selectNeedsYou({ app, needsYou }: ClientState): readonly Message[] {
  return app?.view?.tasks ? needsYou : withoutResults(needsYou);
}

export function selectActivity(state: ClientState, chat: Chat | undefined): ChatActivity | undefined {
  const { app } = state;
  return app ? chatActivity(chat, app.tasks, selectNeedsYou(state), app.view?.tasks === true) : undefined;
}

/** Of some agents, how many wait for the person in their own chat. */
export function selectWaiting(state: ClientState, agentIds: readonly string[]): number {
  return agentIds.filter((id) => selectActivity(state, selectDirectChat(state, id)) === 'waiting').length;
}

/** Tells whether a chat holds something new. What is open is being read and never new. */
export function useIsNew(openChatId: string | undefined): (chat: Chat | undefined) => boolean {
  const seen = useSeenState();
  const myId = useMyUserId();
  return (chat) => chat !== undefined && chat.id !== openChatId && hasUnread(chat, seen, myId);
}

/** For sorting: the chat in which something was said last comes first. */
export function byLatestActivity(a: Chat, b: Chat): number {
  return newestFirst(chatLastActivity(a), chatLastActivity(b));
}
