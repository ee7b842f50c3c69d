import { OWNER_ID } from '@norv/shared/people';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

/** To whom and where things belong. */
export const ownership = {
  /** The person a task runs for: who asked for it, else the person of its chat, else the owner. */
  taskOwner(this: Store, task: string | null): string {
    const person = valueStatement<string | null>(
      this.db,
      `SELECT coalesce(t.requested_by, c.user_id) FROM tasks t LEFT JOIN chats c ON c.id = t.chat_id
       WHERE t.id = ?`,
    ).get(task);
    return person ?? OWNER_ID;
  },

  /** The chat of a task; null also for no task. */
  taskChat(this: Store, task: string | null): string | null {
    return valueStatement<string | null>(this.db, 'SELECT chat_id FROM tasks WHERE id = ?').get(task) ?? null;
  },

  /** The open cards, newest first, that have kept an agent waiting for somebody since before this time. */
  waitingCardsBefore(this: Store, time: Timestamp): Message[] {
    return this.openCards(null).filter(({ card, created }) => {
      const waits = card?.type === 'approval' || card?.type === 'question' || card?.type === 'takeover';
      return waits && card.status === 'open' && created < time;
    });
  },
};
