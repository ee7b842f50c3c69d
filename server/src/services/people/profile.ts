/**
 * A person's name (this file) and display preferences (`view-settings.ts`, `card-display.ts`).
 *
 * An update validates the request and then stores the fields that it contains; other fields keep their values.
 * Preferences are stored per person, and missing or unreadable ones fall back to the defaults. Names are validated
 * because they appear verbatim in system prompts.
 */

import { isCeo, isOwner, OWNER_ID, OWNER_NAME_MAX } from '@norv/shared/people';
import { isReceptionName, RECEPTION_NAME } from '@norv/shared/reception';
import type { OwnerProfile } from '@norv/shared/records/state';
import { isFixedAuthor } from '#base/git/authors.ts';
import { HttpError } from '#base/http-error.ts';
import type { Store } from '#db/store/index.ts';
import { displayName, INVISIBLE, ownerName, PROFILE_KEY, userName } from '#db/store/user-names.ts';
import { tx } from '#db/tx.ts';

export { ownerName, userName };

/*
 * Names of people, and how they and the names of agents stay apart: transcripts, prompts and the history of files
 * tell who spoke or changed something by the name alone.
 */

/** Speakers in transcripts and in the history of files. */
const RESERVED = new Set(['norv', 'norvd', 'editor', 'system', 'agent', 'nutzer']);

/** The profile that a person sees and changes as their own. */
export function readUserProfile(store: Store, person: string): OwnerProfile {
  return { name: userName(store, person) };
}

/** Changes what the body carries; null or an empty name brings back the neutral address. */
export function updateUserProfile(store: Store, person: string, body: { name?: unknown }): OwnerProfile {
  return tx(store.db, () => {
    if (isOwner(person)) {
      const name = body.name === undefined ? ownerName(store) : validUserName(store, body.name);
      store.writeHeartbeat(PROFILE_KEY, JSON.stringify({ name }));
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

/** The person as a speaker in transcripts. */
export function userLabel(store: Store, person: string | null): string {
  return userName(store, person) ?? 'Nutzer';
}

/** A typed name in the form to store; null when it is empty. Two people may share a name. */
export function validUserName(store: Store, raw: unknown): string | null {
  if (raw !== null && typeof raw !== 'string') throw new HttpError(400, 'name muss Text oder null sein');
  if (raw !== null && raw.trim().length > OWNER_NAME_MAX) {
    throw new HttpError(400, `name darf höchstens ${OWNER_NAME_MAX} Zeichen haben`);
  }
  const name = displayName(raw);
  if (name === null) return null;
  const key = compareKey(name);
  if (RESERVED.has(key)) {
    throw new HttpError(400, `„${name}“ ist für Norvd reserviert — nimm deinen Vornamen`);
  }
  // Also agents that this person doesn't see: names are the same for everybody.
  const agent = store.agents().find((other) => compareKey(other.name) === key);
  if (agent) {
    throw new HttpError(
      400,
      `So heißt schon dein Agent ${agent.name} — wähle einen anderen Namen, sonst sind Gespräche doppeldeutig`,
    );
  }
  return name;
}

/** Refuses an agent's name that stands for somebody else; `agentId` is missing for a new agent. */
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
  const key = compareKey(name);
  const person = store.users().find(({ id }) => {
    const taken = userName(store, id);
    return taken !== null && compareKey(taken) === key;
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

/** Hand-overs to the reception's name go to the reception, or to the CEO, who may therefore carry it. */
export function isReservedAgentName(name: string, agentId?: string | null): boolean {
  return !isCeo(agentId) && (isReceptionName(name) || isReceptionName(compareKey(name)));
}

/** Two names are the same when they are equal in this form, however they are written. */
export function compareKey(name: string): string {
  return (displayName(name) ?? '')
    .replace(INVISIBLE, '')
    .normalize('NFKC')
    .replace(/\s+/g, ' ')
    .trim()
    .toLowerCase();
}
