import { HARNESSES, tierOf } from '@norv/shared/harness';
import { type Agent, HARNESS_IDS } from '@norv/shared/records/agent';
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
 * The name of the harness or model that an agent uses in place of its own, such as "Codex" or "Sonnet"; null if it uses
 * its own.
 */
export function replacementName(
  own: Pick<Agent, 'harness' | 'model'>,
  used: Pick<Agent, 'harness' | 'model'>,
): string | null {
  if (used.harness !== own.harness) return HARNESSES[used.harness].name;
  return used.model === own.model ? null : modelName(used);
}

function modelName({ harness, model }: Pick<Agent, 'harness' | 'model'>): string {
  return HARNESSES[harness].models[tierOf(harness, model)]?.label ?? model;
}

const ofChat = ({ harness, chatModel, model }: Agent) => ({ harness, model: chatModel || model });

/**
 * The line that tells a chat about a change of an agent's harness or model: once when another one takes over, and once
 * when its own is back. Null if the chat already has it.
 */
export function switchNote(
  store: Store,
  { chatId, stored, running, forOwner, reason }: Switch,
): string | null {
  const switched = storedObject(store, KEY);
  const key = `${chatId}:${stored.id}`;
  const own = ofChat(stored);
  const used = ofChat(running);
  const name = replacementName(own, used);

  if (name === null) {
    const replacement = switched.get(key);
    if (!switched.delete(key)) return null;
    storeObject(store, KEY, switched);
    const back = HARNESS_IDS.some((harness) => harness === replacement)
      ? HARNESSES[own.harness].name
      : modelName(own);
    return `${theAgent(stored.name, 'start')} arbeitet wieder mit ${back}.`;
  }

  // For members, the CEO never runs on these harnesses, so the line would appear in every conversation.
  if (!forOwner && isCeo(stored.id) && OWNER_ONLY_HARNESSES.includes(stored.harness)) return null;
  const replacement = used.harness === own.harness ? used.model : used.harness;
  if (switched.get(key) === replacement) return null;
  switched.set(key, replacement);
  storeObject(store, KEY, switched);
  const why = reason() ?? `${HARNESSES[stored.harness].name} ist gerade nicht verfügbar`;
  const without =
    stored.harness === 'claude' && running.harness !== 'claude' && stored.connectors.length
      ? ` Diesmal ohne ${stored.connectors.join(', ')}.`
      : '';
  return `${why} — ${theAgent(stored.name)} antwortet über ${name}.${without}`;
}
