import { valueStatement } from '../statements.ts';
import { chatIdsOf } from './chats.ts';
import type { Store } from './index.ts';
import { IN_ROUNDS } from './people.ts';
import { memberCosts } from './rounds.ts';
import { taskIdsOf } from './tasks.ts';

/** Rows of one step: a few milliseconds, even when each comes from the disk. */
const AT_ONCE = 50;

/**
 * Reads what the store doesn't have at hand of a person's chats and tasks, a little at each step, so that their lists
 * then come at once. After a start that is all of them; later there is mostly no step at all.
 */
export function* readAhead(store: Store, person: string): Generator<void> {
  for (const [kept, ids] of [
    [store.chatRows, chatIdsOf],
    [store.taskRows, taskIdsOf],
  ] as const) {
    const missing = kept.missing(ids(store, person));
    for (let from = 0; from < missing.length; from += AT_ONCE) {
      kept.of(missing.slice(from, from + AT_ONCE));
      yield;
    }
  }
  // The first time, these are added up over all years, and those of the month for everybody.
  for (const round of roundsOf(store, person)) {
    if (store.roundCosts.perRound.has(round)) continue;
    memberCosts(store, [round]);
    yield;
  }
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
