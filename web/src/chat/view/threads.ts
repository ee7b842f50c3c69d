import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { newestFirst } from '../../client/lookup.ts';
import { joinedAt } from '../../client/rules/chats.ts';
import { messageUserId } from '../../client/rules/rounds.ts';
import { seenMarker } from '../../client/seen.ts';

/** Groups the replies of a round by the message that their thread answers. */
export function threadReplies(messages: readonly Message[]): ReadonlyMap<string, readonly Message[]> {
  const replies = new Map<string, Message[]>();
  for (const message of messages) {
    if (!message.threadId || !isReply(message)) continue;
    const thread = replies.get(message.threadId);
    if (thread) thread.push(message);
    else replies.set(message.threadId, [message]);
  }
  return replies;
}

/** The last unread answer of each thread in a round, the newest first. */
export function unreadAnswers(chat: Chat, messages: readonly Message[], myId: string): Message[] {
  const joined = joinedAt(chat, myId);
  const last = new Map<string, Message>();
  for (const message of messages) {
    const { threadId, author, status, created } = message;
    if (!threadId || !isReply(message) || author === 'system' || status === 'streaming') continue;
    // A person who answers has read the thread.
    if (author === 'human' && messageUserId(message, chat) === myId) last.delete(threadId);
    else if (created > joined && created > seenMarker(chat.id, threadId)) last.set(threadId, message);
  }
  return [...last.values()].sort((a, b) => newestFirst(a.created, b.created));
}

/** Whether a message counts as a reply. The moderator's remarks and failed messages don't. */
export function isReply({ card, status }: Message): boolean {
  return card?.type !== 'group-note' && status !== 'error';
}

/**
 * The messages of a round's main list: all that belong to no thread. The moderator's remarks can be hidden, but not the
 * notes that say who reads the round.
 */
export function mainMessages(messages: readonly Message[], moderatorLines: boolean): readonly Message[] {
  return messages.filter(
    ({ threadId, card }) =>
      !threadId && (moderatorLines || card?.type !== 'group-note' || card.kind === 'people'),
  );
}

/** Removes messages that consist only of the card of one of these tasks. */
export function withoutTaskCards(
  messages: readonly Message[],
  taskIds: readonly string[],
): readonly Message[] {
  return messages.filter(({ card, text }) => card?.type !== 'task' || text || !taskIds.includes(card.taskId));
}

/**
 * Removes answers without any content that stand before a card of the same agent. A restart leaves one behind if the agent
 * had asked for an approval at once.
 */
export function withoutEmptyAnswers(messages: readonly Message[]): readonly Message[] {
  return messages.filter(({ agentId, text, card, attachments, status, costEur }, index) => {
    const next = messages[index + 1];
    const isEmpty = !text && !card && !attachments && status === 'done' && costEur === null;
    return !isEmpty || !agentId || !next?.card || next.agentId !== agentId;
  });
}
