import type { Message } from '@norv/shared/records/message';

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

/** Whether a message counts as a reply. The moderator's remarks and failed messages don't. */
export function isReply({ card, status }: Message): boolean {
  return card?.type !== 'group-note' && status !== 'error';
}

/** The messages of a round's main list: all that belong to no thread. */
export function mainMessages(messages: readonly Message[], moderatorLines: boolean): readonly Message[] {
  return messages.filter(
    ({ threadId, card }) => !threadId && (moderatorLines || card?.type !== 'group-note'),
  );
}

/** Removes messages that consist only of the card of one of these tasks. */
export function withoutTaskCards(
  messages: readonly Message[],
  taskIds: readonly string[],
): readonly Message[] {
  return messages.filter(({ card, text }) => card?.type !== 'task' || text || !taskIds.includes(card.taskId));
}
