/**
 * A person's name (this file, with its rules in `names.ts`) and display preferences (`view-settings.ts`,
 * `card-display.ts`).
 *
 * An update validates the request and then stores the fields that it contains; other fields keep their values.
 * Preferences are stored per person, and missing or unreadable ones fall back to the defaults.
 */

import type { OwnerProfile } from '@norv/shared/records/state';
import { isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { agentLabel, ownerName, PROFILE_KEY, userLabel, userName } from '#db/store/user-names.ts';
import { tx } from '#db/tx.ts';
import { validUserName } from './names.ts';

export { agentLabel, ownerName, userLabel, userName };

/** A person's own profile. */
export function readUserProfile(store: Store, person: string): OwnerProfile {
  return { name: userName(store, person) };
}

/**
 * Stores the fields that the body contains. Null or an empty name removes the stored one, and texts then address the
 * person without a name.
 */
export function updateUserProfile(store: Store, person: string, body: { name?: unknown }): OwnerProfile {
  return tx(store.db, () => {
    if (isOwner(person)) {
      const name = body.name === undefined ? ownerName(store) : validUserName(store, body.name);
      store.writeSetting(PROFILE_KEY, JSON.stringify({ name }));
      store.audit('human', 'owner.profile', null, { name });
      return { name };
    }
    if (!store.user(person)) throw new HttpError(404, 'Mensch nicht gefunden');
    if (body.name !== undefined) {
      const name = validUserName(store, body.name);
      store.renameUser(person, name);
      store.audit('human', 'user.profile', person, { name });
    }
    return readUserProfile(store, person);
  });
}

/** The person who did something, for texts with "von": "dir" in their own chat, and their name in a round. */
export function byPerson(store: Store, chatId: string | null, person: string): string {
  return store.sharedRound(chatId) ? userLabel(store, person) : 'dir';
}

/**
 * The reason why a reminder or routine was stopped. Several people read it in a round, so "von dir" would be wrong
 * there.
 */
export function stoppedText(store: Store, chatId: string | null): string {
  return store.sharedRound(chatId) ? 'gestoppt' : 'von dir gestoppt';
}
