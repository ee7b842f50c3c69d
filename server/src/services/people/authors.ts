import type { HistoryEntry } from '@norv/shared/records/agent';
import { isOwner } from '@norv/shared/team/people';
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

function nameOf(store: Store, person: string): string {
  return isOwner(person) ? (userName(store, person) ?? 'der Besitzer') : userLabel(store, person);
}
