import { showInNeedsYou } from '@norv/shared/messages/needs-you';
import type { Store } from '#db/store/index.ts';
import { readViewSettings } from '#services/people/view-settings.ts';

/** The number of cards that wait for a person. It is the same as in their inbox, where the tasks view adds results. */
export function badgeNumber(
  store: Store,
  userId: string,
  withResults = readViewSettings(store, userId).tasks,
): number {
  return store
    .openCards(userId)
    .filter((message) => showInNeedsYou(message, withResults) && store.addressees(message).includes(userId))
    .length;
}
