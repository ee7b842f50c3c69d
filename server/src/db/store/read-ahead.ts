import { valueStatement } from '../statements.ts';
import { chatIdsOf } from './chats.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS } from './people.ts';
import { memberCosts } from './rounds.ts';
import { taskIdsOf } from './tasks.ts';

/** The number of rows per step. Reading them takes a few milliseconds, even from the disk. */
const AT_ONCE = 50;

/**
 * Fills the caches for a person's chat and task lists in small steps, so that the first request for the lists is fast
 * and other requests can run in between. After a start this reads all rows, and later mostly none.
 */
export function* readAhead(store: Store, person: string): Generator<void> {
  // The first call for a round sums the bookings of all years. The rows of its chat need that sum.
  for (const round of roundsOf(store, person)) {
    if (store.roundCosts.perRound.has(round)) continue;
    memberCosts(store, [round]);
    yield;
  }
  for (const [kept, ids] of [
    [store.chatRows, chatIdsOf],
    [store.taskRows, taskIdsOf],
  ] as const) {
    const missing = kept.missing(ids(store, person));
    for (let from = 0; from < missing.length; from += AT_ONCE) {
      kept.get(missing.slice(from, from + AT_ONCE));
      yield;
    }
  }
  // `costs` sums the bookings of the month for all people.
  if (store.monthCosts) return;
  store.costs(person);
  yield;
}

function roundsOf(store: Store, person: string): string[] {
  return valueStatement<string>(
    store.db,
    `SELECT id FROM chats WHERE type = 'group' AND deleted IS NULL AND (user_id = ? OR id IN ${IN_ROUNDS})`,
  ).all(person, person);
}
