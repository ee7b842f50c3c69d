import { statement, valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

/** People, and what each of them may see. */
export const people = {
  /** The person a chat belongs to; null when there is no such chat. */
  chatOwner(this: Store, chat: string | null): string | null {
    return chatKey(this, chat)?.person ?? null;
  },

  isRound(this: Store, chat: string | null): boolean {
    return chatKey(this, chat)?.round ?? false;
  },

  /** A round that somebody besides its owner takes part in. */
  sharedRound(this: Store, chat: string | null): boolean {
    return chat !== null && this.isRound(chat) && this.roundPeople(chat).size > 0;
  },

  /** The people of a round besides its owner. */
  roundPeople(this: Store, chat: string): ReadonlySet<string> {
    const known = this.roundPeopleOf.get(chat);
    if (known) return known;
    const people = new Set(
      valueStatement<string>(
        this.db,
        'SELECT user_id FROM group_people WHERE chat_id = ? AND removed IS NULL',
      ).all(chat),
    );
    // Inside a transaction this may be a membership that is rolled back.
    if (!this.db.inTransaction) this.roundPeopleOf.set(chat, people);
    return people;
  },
};

function chatKey(store: Store, chat: string | null): { person: string; round: boolean } | null {
  if (!chat) return null;
  const known = store.chatKeys.get(chat);
  if (known) return known;
  const row = statement<{ user_id: string; type: string }>(
    store.db,
    'SELECT user_id, type FROM chats WHERE id = ?',
  ).get(chat);
  if (!row) return null;
  const key = { person: row.user_id, round: row.type === 'group' };
  if (!store.db.inTransaction) store.chatKeys.set(chat, key);
  return key;
}
