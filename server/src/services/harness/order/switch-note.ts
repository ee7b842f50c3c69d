import { HARNESSES } from '@norv/shared/harness';
import type { Agent } from '@norv/shared/records/agent';
import { isCeo } from '@norv/shared/team/people';
import { theAgent } from '@norv/shared/text';
import type { Store } from '#db/store/index.ts';
import { OWNER_ONLY_HARNESSES } from './settings.ts';
import { storedObject, storeObject } from './stored.ts';

const KEY = 'harness:switched';

export interface Switch {
  chatId: string;
  /** The agent as it is stored, with its first choice. */
  stored: Agent;
  /** The same agent with the harness and the models that it uses now. */
  running: Agent;
  forOwner: boolean;
  /** Why the first choice can't run now. */
  reason(): string | null;
}

/**
 * The line that tells a chat about a change of an agent's harness: once when another one takes over, and once when
 * its own is back. Null if the chat already has it.
 */
export function switchNote(
  store: Store,
  { chatId, stored, running, forOwner, reason }: Switch,
): string | null {
  const switched = storedObject(store, KEY);
  const key = `${chatId}:${stored.id}`;
  const { name } = HARNESSES[running.harness];

  if (running.harness === stored.harness) {
    if (!switched.delete(key)) return null;
    storeObject(store, KEY, switched);
    return `${theAgent(stored.name, 'start')} arbeitet wieder mit ${name}.`;
  }

  // For members, the CEO never runs on these harnesses, so the line would appear in every conversation.
  if (!forOwner && isCeo(stored.id) && OWNER_ONLY_HARNESSES.includes(stored.harness)) return null;
  if (switched.get(key) === running.harness) return null;
  switched.set(key, running.harness);
  storeObject(store, KEY, switched);
  const why = reason() ?? `${HARNESSES[stored.harness].name} ist gerade nicht verfügbar`;
  const without =
    stored.harness === 'claude' && stored.connectors.length
      ? ` Diesmal ohne ${stored.connectors.join(', ')}.`
      : '';
  return `${why} — ${theAgent(stored.name)} antwortet über ${name}.${without}`;
}
