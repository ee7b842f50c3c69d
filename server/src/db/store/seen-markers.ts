/*
 * Keeps, for each person, the time up to which each place has been seen, and tells from it whether
 * a message is seen. Reading turns the stored pairs of place and time into an object; moving takes
 * such an object and writes it in one statement.
 */
import { OTHERWISE, type SeenMarkers, seenUntil } from '@norv/shared/messages/seen';
import type { Message } from '@norv/shared/records/message';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { arrayStatement } from '../statements.ts';
import type { Store } from './index.ts';

type Marker = [place: string, until: Timestamp];

/**
 * The markers of what people have seen (`shared/src/messages/seen.ts`). To move them, call `markSeen` in
 * `services/people/seen.ts`.
 */
export const seenMarkers = {
  seenMarkers(this: Store, person: string): SeenMarkers {
    const sql = 'SELECT place, until FROM seen_markers WHERE user_id = ?';
    return Object.fromEntries(arrayStatement<Marker>(this.db, sql).all(person));
  },

  hasSeen(
    this: Store,
    person: string,
    { chatId, threadId, created }: Pick<Message, 'chatId' | 'threadId' | 'created'>,
  ): boolean {
    const sql = 'SELECT place, until FROM seen_markers WHERE user_id = ? AND place IN (?, ?, ?)';
    // A message without a thread passes its chat twice, which fills the third parameter and finds
    // no extra row.
    const markers = arrayStatement<Marker>(this.db, sql).all(person, chatId, threadId ?? chatId, OTHERWISE);
    return created <= seenUntil(Object.fromEntries(markers), chatId, threadId);
  },

  /** Moves markers forward, and returns those that have moved. Leaves out places that don't exist. */
  moveSeenMarkers(this: Store, person: string, markers: SeenMarkers): SeenMarkers {
    // With 12:00 stored, an incoming 11:00 fails the last `WHERE`, so the row stays and
    // `RETURNING` leaves it out. A key counts as a chat with or without `notice:`.
    const moved = arrayStatement<Marker>(
      this.db,
      `INSERT INTO seen_markers (user_id, place, until)
       SELECT ?, key, value FROM json_each(?)
       WHERE EXISTS (SELECT 1 FROM chats WHERE id = replace(key, 'notice:', ''))
         OR EXISTS (SELECT 1 FROM messages WHERE id = key)
       ON CONFLICT (user_id, place) DO UPDATE SET until = excluded.until WHERE excluded.until > until
       RETURNING place, until`,
    ).all(person, JSON.stringify(markers));
    return Object.fromEntries(moved);
  },
};
