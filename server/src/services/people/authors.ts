import type { HistoryEntry } from '@norv/shared/records/agent';
import { isOwner, OWNER_ID } from '@norv/shared/team/people';
import { valueStatement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import { userLabel, userName } from '#db/store/user-names.ts';

/**
 * Names the people in a history as they are called now, or were called when they left. Commits hold only their ids, and
 * those from before people were told apart not even that.
 */
export function withPeopleNames<Entry extends HistoryEntry>(
  store: Store,
  entries: readonly Entry[],
): Entry[] {
  return entries.map((entry) => {
    const { human, userId } = entry;
    if (userId) return { ...entry, author: nameOf(store, userId) };
    return human ? { ...entry, author: 'ein Mensch' } : entry;
  });
}

/**
 * The names of the members besides the reader who have changed an agent's instructions or settings, the latest first.
 * Pages show them to a person who is about to give the agent a login of their own. The owner is left out, because the
 * owner can change every shared agent at any time.
 */
export function otherEditors(store: Store, agentId: string, reader: string): string[] {
  return valueStatement<string>(
    store.db,
    `SELECT actor FROM audit WHERE action = 'config.changed' AND object = ? AND actor GLOB 'usr_*' AND actor NOT IN (?, ?)
     GROUP BY actor ORDER BY max(rowid) DESC`,
  )
    .all(agentId, reader, OWNER_ID)
    .map((person) => nameOf(store, person));
}

function nameOf(store: Store, person: string): string {
  return isOwner(person) ? (userName(store, person) ?? 'der Besitzer') : userLabel(store, person);
}
