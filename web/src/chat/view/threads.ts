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

/**
 * What the main list of a round shows. `missingTasks` are the tasks whose cards are left out, since they would be empty.
 */
export function mainMessages(
  messages: readonly Message[],
  moderatorLines: boolean,
  missingTasks: readonly string[] = [],
): readonly Message[] {
  return messages.filter(
    ({ threadId, card, text }) =>
      !threadId &&
      (moderatorLines || card?.type !== 'group-note') &&
      !(card?.type === 'task' && !text && missingTasks.includes(card.taskId)),
  );
}
