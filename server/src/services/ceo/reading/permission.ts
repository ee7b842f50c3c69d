/**
 * The permission for the CEO to read chats with other agents. Each person sets it per agent, and only for their own
 * chats. Chats with an incognito agent are never readable, whatever is stored.
 */

import { parseJson, textOf } from '@norv/shared/json';
import { isCeo, isOwner } from '@norv/shared/team/people';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';

/** The agents whose chats with this person the CEO may read, in the order in which they were allowed. */
export function readCeoReads(store: Store, userId: string): string[] {
  const stored = parseJson(store.readSetting(keyOf(userId))?.value);
  if (!Array.isArray(stored)) return [];
  const ids = new Set(stored.filter((id): id is string => typeof id === 'string'));
  return [...ids].filter((id) => !isCeo(id) && store.seesAgent(id, userId));
}

/** Sets the permission for one agent, and returns the new list. Throws `HttpError` if that is refused. */
export function updateCeoReads(
  store: Store,
  userId: string,
  { agentId, on }: { agentId?: unknown; on?: unknown },
): string[] {
  const id = textOf(agentId);
  if (!id || !store.seesAgent(id, userId)) throw new HttpError(404, 'Agent nicht gefunden');
  if (isCeo(id)) {
    throw new HttpError(400, 'Den CEO selbst gibt es hier nicht — er liest seine eigenen Gespräche ohnehin.');
  }
  if (typeof on !== 'boolean') throw new HttpError(400, 'on muss true oder false sein');
  if (on && store.agent(id)?.incognito) {
    throw new HttpError(409, 'Dieser Agent ist inkognito — seine Chats sind nie zum Mitlesen offen.');
  }
  const others = readCeoReads(store, userId).filter((other) => other !== id);
  const list = on ? [...others, id] : others;
  store.writeSetting(keyOf(userId), JSON.stringify(list));
  return list;
}

function keyOf(userId: string): string {
  return isOwner(userId) ? 'ceo:reads' : `ceo:reads:${userId}`;
}
