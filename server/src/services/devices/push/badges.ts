import { showInNeedsYou } from '@norv/shared/messages/needs-you';
import type { Store } from '#db/store/index.ts';
import { readViewSettings } from '#services/people/view-settings.ts';

/** The number of cards that wait for a person. It is the same as in their inbox. */
export function badgeNumber(store: Store, userId: string): number {
  const { tasks } = readViewSettings(store, userId);
  return store
    .openCards(userId)
    .filter((message) => showInNeedsYou(message, tasks) && store.addressees(message).includes(userId)).length;
}
