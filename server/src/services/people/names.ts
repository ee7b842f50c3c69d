/**
 * The rules for the names of people and agents.
 *
 * Names are validated because they appear verbatim in system prompts. People and agents must not share a name:
 * transcripts, prompts and the history of files identify who spoke or changed something by the name alone.
 */

import { isCeo, OWNER_ID, USER_NAME_MAX } from '@norv/shared/team/people';
import { isReceptionName, RECEPTION_NAME } from '@norv/shared/team/reception';
import { isFixedAuthor } from '#base/git/authors.ts';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { displayName, INVISIBLE, userName } from '#db/store/user-names.ts';

/** Names that the system itself uses in transcripts and in the history of files. */
const RESERVED = new Set(['norv', 'norvd', 'editor', 'system', 'agent', 'nutzer']);

/** Validates a name and returns the form to store; null for an empty one. Two people may have the same name. */
export function validUserName(store: Store, raw: unknown): string | null {
  if (raw !== null && typeof raw !== 'string') throw new HttpError(400, 'name muss Text oder null sein');
  if (raw !== null && raw.trim().length > USER_NAME_MAX) {
    throw new HttpError(400, `name darf höchstens ${USER_NAME_MAX} Zeichen haben`);
  }
  const name = displayName(raw);
  if (name === null) return null;
  const key = nameCompareKey(name);
  if (RESERVED.has(key)) {
    throw new HttpError(400, `„${name}“ ist für Norvd reserviert — nimm deinen Vornamen`);
  }
  // This includes agents that the person does not see, because transcripts and histories are shared.
  const agent = store.agents().find((other) => nameCompareKey(other.name) === key);
  if (agent) {
    throw new HttpError(
      400,
      `So heißt schon dein Agent ${agent.name} — wähle einen anderen Namen, sonst sind Gespräche doppeldeutig`,
    );
  }
  return name;
}

/**
 * Refuses an agent's name that belongs to a person, to the reception or to the system. `agentId` is missing for a new
 * agent.
 */
export function assertNotOwner(store: Store, agentName: string, agentId?: string | null): string {
  const name = agentName.trim();
  if (isReservedAgentName(name, agentId)) {
    throw new HttpError(
      400,
      `„${name}“ ist der Name des Empfangs (${RECEPTION_NAME}) — gib dem Agenten einen anderen, sonst landen Übergaben an ihn beim Empfang`,
    );
  }
  if (isFixedAuthor(name) && !isCeo(agentId)) {
    throw new HttpError(400, `„${name}“ ist für Norvd reserviert — gib dem Agenten einen anderen Namen`);
  }
  const key = nameCompareKey(name);
  const person = store.users().find(({ id }) => {
    const taken = userName(store, id);
    return taken !== null && nameCompareKey(taken) === key;
  });
  if (person) {
    const whose = person.id === OWNER_ID ? 'dein eigener Name' : 'der Name eines Menschen im Team';
    throw new HttpError(
      400,
      `${name} ist ${whose} — gib dem Agenten einen anderen, sonst sind Gespräche doppeldeutig`,
    );
  }
  return agentName;
}

/**
 * Whether the name is reserved for the reception. Messages handed over to that name go to the reception or to the
 * CEO, so only the CEO may have it.
 */
export function isReservedAgentName(name: string, agentId?: string | null): boolean {
  return !isCeo(agentId) && (isReceptionName(name) || isReceptionName(nameCompareKey(name)));
}

/** The form in which names are compared. Two names count as the same if it is equal. */
export function nameCompareKey(name: string): string {
  return (displayName(name) ?? '')
    .replace(INVISIBLE, '')
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
}
