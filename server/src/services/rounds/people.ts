/** Lists the people and agents of a round, with their names for texts and mentions. */

import { type MentionPerson, OWNER_MENTION_ID } from '@norv/shared/messages/mentions';
import type { Message } from '@norv/shared/records/message';
import type { GroupPerson } from '@norv/shared/records/round';
import { isUserId, OWNER_ID } from '@norv/shared/team/people';
import { joinNames } from '@norv/shared/text';
import { agentLabel, userLabel } from '#services/people/profile.ts';
import { outsideMark } from '#services/routines/posted.ts';
import type { RoundAgent } from './mentions.ts';
import type { RoundsEngine } from './types.ts';

type WithStore = Pick<RoundsEngine, 'store'>;

/** The number of people's messages in which `writers` looks for those who wrote. */
const RECENT_WRITERS = 50;

export function agentName({ store }: WithStore, agentId: string): string {
  return store.agent(agentId)?.name ?? 'Agent';
}

/** The agents of a round, the lead first. */
export function roundAgents(engine: WithStore, chatId: string): RoundAgent[] {
  return engine.store
    .groupMembers(chatId)
    .map(({ agentId, muted }) => ({ agentId, muted, name: agentName(engine, agentId) }));
}

function peopleOf({ store }: WithStore, chatId: string): GroupPerson[] {
  return store.groupPeople(chatId, store.chatOwner(chatId) ?? OWNER_ID);
}

/** The people who can be mentioned: those with a name, the owner first. */
export function humans(engine: WithStore, chatId: string): MentionPerson[] {
  return peopleOf(engine, chatId).flatMap(({ userId, name }) => (name ? { id: userId, name } : []));
}

export function humanNames(engine: WithStore, chatId: string): string {
  if (engine.store.chatOwner(chatId) === null) return 'Nutzer';
  return joinNames(peopleOf(engine, chatId).map(({ name }) => name ?? 'Nutzer'));
}

/**
 * Returns the ids that belong to people, without duplicates. The older id of the round's owner is replaced by the
 * current one.
 */
export function humanIds({ store }: WithStore, chatId: string, ids: readonly string[]): string[] {
  const owner = store.chatOwner(chatId) ?? OWNER_ID;
  return [...new Set(ids.map((id) => (id === OWNER_MENTION_ID ? owner : id)))].filter(isUserId);
}

/**
 * Returns the person to whom a question without a name goes: the last writer who is still in the round, or else its
 * owner.
 */
export function addressee(engine: WithStore, chatId: string): string {
  return writers(engine, chatId)[0] ?? engine.store.chatOwner(chatId) ?? OWNER_ID;
}

/** The ids of the people who wrote in the round lately and are still in it, the newest writer first. */
export function writers({ store }: WithStore, chatId: string): string[] {
  const owner = store.chatOwner(chatId) ?? OWNER_ID;
  const others = store.roundPeople(chatId);
  const ids = store.humanMessages(chatId, RECENT_WRITERS, null).map(({ userId }) => userId ?? owner);
  return [...new Set(ids.reverse())].filter((writer) => writer === owner || others.has(writer));
}

/** The name of a message's author in transcripts. `readerId` is the agent that reads the transcript. */
export function speakerName(engine: WithStore, message: Message, readerId?: string): string {
  const { id, author, agentId, userId, chatId } = message;
  switch (author) {
    case 'human':
      return userLabel(engine.store, userId ?? engine.store.chatOwner(chatId));
    case 'agent': {
      const reader = agentId !== null && agentId === readerId ? ' (du)' : '';
      return agentLabel(engine.store, agentId) + reader + outsideMark(engine.store, chatId, id);
    }
    case 'system':
      return 'System';
  }
}
