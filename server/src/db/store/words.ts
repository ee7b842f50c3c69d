import { fields, parseJson, textOf } from '@norv/shared/json';
import type { CardOf } from '@norv/shared/records/cards';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { statement, valueStatement } from '../statements.ts';
import { attachmentsOf } from './attachments.ts';
import { cardField } from './card-sql.ts';
import type { Store } from './index.ts';
import type { RecentMessage } from './messages.ts';

/**
 * A point in the order of the messages: the time of a message and its row. With `Infinity` as the row, the point comes
 * after all messages of that time.
 */
export type Place = readonly [created: Timestamp, rowid: number];

/** Words that a person has written in a message or said in a call. */
export interface Said extends Pick<RecentMessage, 'text' | 'attachments' | 'created'> {
  /** The message's id; null for spoken words. */
  id: string | null;
  /** The person who has written the message. */
  userId?: string | null;
  /** The name of the agent to whom the words were said, if another agent reads them. */
  saidTo?: string;
  /** What somebody else has written or said directly before, for agents that haven't read it. */
  after?: string;
}

/** The words of people in messages and calls, and the order of messages. */
export const words = {
  /** Returns the message's place. Null if the message does not exist, or is not in the given chat. */
  placeOf(this: Store, messageId: string, chat: string | null = null): Place | null {
    const row = statement<{ created: Timestamp; rowid: number }>(
      this.db,
      'SELECT created, rowid FROM messages WHERE id = ? AND chat_id = coalesce(?, chat_id)',
    ).get(messageId, chat);
    return row ? [row.created, row.rowid] : null;
  },

  /** The ids and times of the messages that `humanMessages` would return, in the same order. Each turn asks for them. */
  humanMessageTimes(
    this: Store,
    chat: string,
    limit: number,
    untilId: string | null,
  ): { id: string; created: Timestamp }[] {
    const until = (untilId && this.placeOf(untilId, chat)) || null;
    return statement<{ id: string; created: Timestamp }>(
      this.db,
      `SELECT id, created FROM messages
       WHERE chat_id = ? AND author = 'human' ${until ? 'AND (created, rowid) <= (?, ?)' : ''}
       ORDER BY created DESC, rowid DESC LIMIT ?`,
    )
      .all(chat, ...(until ?? []), limit)
      .reverse();
  },

  /** Returns the chats that have messages from this time or later. */
  chatsUsedSince(this: Store, chats: readonly string[], time: Timestamp): string[] {
    return valueStatement<string>(
      this.db,
      `SELECT value FROM json_each(?)
       WHERE EXISTS (SELECT 1 FROM messages WHERE chat_id = value AND created >= ?)`,
    ).all(JSON.stringify(chats), time);
  },

  /**
   * The newest words of people in a chat after a place, oldest first: their messages, and their words in calls that are
   * over. Of the messages to tasks, only those to `taskIds` and to the tasks that the agent `delegator` has given away,
   * without those that an agent has passed on there.
   */
  saidAfter(
    this: Store,
    chat: string,
    after: Place,
    limit: number,
    { taskIds = [], delegator = null }: { taskIds?: readonly string[]; delegator?: string | null } = {},
  ): Said[] {
    const rows = statement<{
      id: string;
      userId: string | null;
      text: string;
      card: string | null;
      created: Timestamp;
    }>(
      this.db,
      `SELECT id, user_id AS userId, text, card, created FROM messages
       WHERE chat_id = ? AND (created, rowid) > (?, ?)
         AND (author = 'human' AND (task_id IS NULL OR task_id IN (SELECT value FROM json_each(?))
             OR agent_id IS NULL AND EXISTS (SELECT 1 FROM tasks t WHERE t.id = task_id AND t.delegated_by = ?))
           OR ${cardField('type')} = 'call')
       ORDER BY created DESC, rowid DESC LIMIT ?`,
    ).all(chat, ...after, JSON.stringify(taskIds), delegator, limit);
    const attachments = attachmentsOf(
      this,
      rows.map(({ id }) => id),
    );
    return rows
      .reverse()
      .flatMap(({ card, ...said }) =>
        card ? spokenAfter(card, after[0]) : [{ ...said, attachments: attachments.get(said.id) }],
      )
      .slice(-limit);
  },
};

function spokenAfter(card: string, time: Timestamp): Said[] {
  const { transcript } = fields(parseJson(card)) as Partial<CardOf<'call'>>;
  return spokenToAgent(transcript ?? []).filter(({ created }) => created > time);
}

/** The words in a transcript that were meant for the agent. */
export function spokenToAgent(transcript: CardOf<'call'>['transcript']): Said[] {
  return transcript.flatMap(({ role, settled, text, time }, nr) => {
    const before = transcript[nr - 1];
    const after = before?.role === 'agent' ? { after: textOf(before.text) } : {};
    return role === 'human' && !settled ? [{ id: null, text: textOf(text), created: time, ...after }] : [];
  });
}
