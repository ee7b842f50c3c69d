import type { Message } from '@norv/shared/records/message';

/** The replies of each thread, by the message they answer. */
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

/** Remarks of the moderator and what failed don't count as replies. */
export function isReply({ card, status }: Message): boolean {
  return card?.type !== 'group-note' && status !== 'error';
}

/** What the main list of a round shows. */
export function mainMessages(messages: readonly Message[], moderatorLines: boolean): readonly Message[] {
  return messages.filter(
    ({ threadId, card }) => !threadId && (moderatorLines || card?.type !== 'group-note'),
  );
}

/** Leaves out the messages that are nothing but the card of one of these tasks. */
export function withoutTaskCards(
  messages: readonly Message[],
  taskIds: readonly string[],
): readonly Message[] {
  return messages.filter(({ card, text }) => card?.type !== 'task' || text || !taskIds.includes(card.taskId));
}
