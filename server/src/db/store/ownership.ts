import type { CardOf } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { isUserId, OWNER_ID, type Principal } from '@norv/shared/team/people';
import { statement, valueStatement } from '../statements.ts';
import { CARD_TASK, cardField } from './card-sql.ts';
import type { Store } from './index.ts';
import { TASK_SEES } from './people.ts';

/** Finds the person and the chat to which records belong. */
export const ownership = {
  /**
   * The person for whom a task runs: the one who requested it, or else the person of its chat, or else the owner. A
   * person who has left the round counts no longer, so that a task there never uses their apps, device or permissions.
   */
  taskOwner(this: Store, task: string | null): string {
    const chat = this.taskChat(task);
    const requester = this.taskRequester(task);
    return requester && (!this.isRound(chat) || this.canSee(chat, requester))
      ? requester
      : (this.chatOwner(chat) ?? OWNER_ID);
  },

  /**
   * The person who requests everything in a chat that nobody else is in. Null in a round of several people: there, the
   * turn that creates a task, a promise or a routine says who has asked for it (`TaskFlags`).
   */
  requesterIn(this: Store, chat: string | null): string | null {
    return this.sharedRound(chat) ? null : (this.chatOwner(chat) ?? OWNER_ID);
  },

  /** The person who requested the task, even if they have left its round. Null if that is not known. */
  taskRequester(this: Store, task: string | null): string | null {
    return (
      valueStatement<string | null>(this.db, 'SELECT requested_by FROM tasks WHERE id = ?').get(task) ?? null
    );
  },

  /** The chat of a task. Null if it has none, or if `task` is null. */
  taskChat(this: Store, task: string | null): string | null {
    return valueStatement<string | null>(this.db, 'SELECT chat_id FROM tasks WHERE id = ?').get(task) ?? null;
  },

  /**
   * The principal whose skills a task loads. In a round it is the round, which has no skills of its own: everybody
   * there sees the result, so only the skills of the whole workforce may be used.
   */
  taskSkillUser(this: Store, task: string): Principal {
    const chat = this.taskChat(task);
    return chat && this.isRound(chat) ? chat : this.taskOwner(task);
  },

  /**
   * The tasks that an agent stopped working on since a time and that the principal may read, in the order in which they
   * ended.
   */
  tasksEndedSince(
    this: Store,
    agent: string,
    principal: Principal,
    since: Timestamp | null,
    limit = 5,
  ): Task[] {
    const person = isUserId(principal);
    // SQLite sorts before it applies the limit. Sorting only ids keeps it from reading costs and results of all tasks.
    const ids = valueStatement<string>(
      this.db,
      `SELECT t.id FROM tasks t
       WHERE t.agent_id = ? AND t.status IN ('done', 'blocked', 'cancelled') AND t.updated > ?
         AND ${person ? TASK_SEES : 't.chat_id = ?'}
       ORDER BY t.updated DESC, t.rowid DESC LIMIT ${limit}`,
    ).all(agent, since ?? '', ...(person ? [principal, principal] : [principal]));
    return this.tasksById(ids).reverse();
  },

  /** The newest result of a task. */
  resultCard(this: Store, task: string): CardOf<'result'> | null {
    return this.resultCards([task]).get(task) ?? null;
  },

  /** The newest result of each of these tasks that has one. */
  resultCards(this: Store, tasks: readonly string[]): Map<string, CardOf<'result'>> {
    const rows = statement<{ task: string; card: string }>(
      this.db,
      `SELECT wanted.value AS task, card FROM json_each(?) AS wanted CROSS JOIN messages
       WHERE ${CARD_TASK} = wanted.value AND ${cardField('type')} = 'result'
       ORDER BY created, messages.rowid`,
    ).all(JSON.stringify(tasks));
    return new Map(rows.map(({ task, card }) => [task, JSON.parse(card)]));
  },

  /** The open cards, newest first, that have kept an agent waiting for a person since before this time. */
  waitingCardsBefore(this: Store, time: Timestamp): Message[] {
    return this.openCards(null).filter(({ card, created }) => {
      const waits = card?.type === 'approval' || card?.type === 'question' || card?.type === 'takeover';
      return waits && card.status === 'open' && created < time;
    });
  },
};
