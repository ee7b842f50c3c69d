import { OWNER_ID } from '@norv/shared/people';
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
};
