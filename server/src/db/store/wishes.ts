import type { Timestamp } from '@norv/shared/records/timestamp';
import { actingWish } from '#base/acting-person.ts';
import { statement, valueStatement } from '../statements.ts';
import type { Store } from './index.ts';

/**
 * Wishes count in the order in which people had them. If less than this time lies between two wishes, they count in the
 * order in which they arrive. A wish that has waited for longer says nothing by its arrival: a page without a connection
 * sends a stop before the words that were written just before it.
 */
const APART_MS = 10_000;

/**
 * People's wishes about cards, tasks, rounds, chats, missions, promises and live pages (`http/wishes.ts`), each stored
 * with what it has changed. `about` is the id of that record. Rows are never removed, because a page may ask after any
 * time.
 */
export const wishes = {
  /**
   * Stores that the wish of the acting person has changed this record. Call it in the transaction of the change. Does
   * nothing while no request is being answered.
   */
  noteWish(this: Store, about: string): void {
    const wish = actingWish();
    if (!wish) return;
    statement(this.db, 'INSERT OR REPLACE INTO wishes (about, id, wanted) VALUES (?, ?, ?)').run(
      about,
      wish.id,
      wish.wanted,
    );
  },

  /** Whether an earlier attempt of this wish has changed the record. */
  hasArrived(this: Store, about: string, wishId: string): boolean {
    const sql = 'SELECT EXISTS (SELECT 1 FROM wishes WHERE about = ? AND id = ?)';
    return valueStatement<number>(this.db, sql).get(about, wishId) === 1;
  },

  /**
   * Whether somebody has decided anew about this since the acting person wanted what they ask for. `begun` is the time
   * at which the work began that is under way now.
   */
  isOvertaken(this: Store, about: string, begun?: Timestamp): boolean {
    const wish = actingWish();
    if (!wish) return false;
    // Times in the future don't count: they were stored while the computer's clock was ahead.
    const now = Date.now();
    const begunMs = Date.parse(begun ?? '');
    if (begunMs > wish.wanted && begunMs <= now) return true;
    const hasWaited = now - wish.wanted > APART_MS;
    const after = hasWaited ? wish.wanted : wish.wanted + APART_MS;
    const sql = 'SELECT EXISTS (SELECT 1 FROM wishes WHERE about = ? AND wanted > ? AND wanted <= ?)';
    return valueStatement<number>(this.db, sql).get(about, after, now) === 1;
  },
};
