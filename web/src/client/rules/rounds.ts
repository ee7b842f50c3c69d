import { OWNER_MENTION_ID } from '@norv/shared/messages/mentions';
import { roundWaitsFor } from '@norv/shared/messages/needs-you';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import { GROUP_MAX_MEMBERS, type GroupPerson } from '@norv/shared/records/round';
import { isCeo } from '@norv/shared/team/people';
import type { ChatPeople } from '@norv/shared/team/readers';
import { byId } from '../lookup.ts';
import { chatUserId, personLabel } from './chats.ts';

/** The agents of a round, in the order of its members. */
export function groupAgents(chat: Chat, agents: readonly Agent[]): Agent[] {
  return known(chat.group?.members.map(({ agentId }) => agentId) ?? [], agents);
}

/** The people who read a chat. */
export function chatPeople(chat: Chat): ChatPeople {
  const others = (chat.group?.people ?? []).map(({ userId }) => userId);
  const owner = chatUserId(chat);
  return { owner, others: new Set(others.filter((id) => id !== owner)) };
}

/** The people of a round that can be addressed. */
export function namedGroupPeople(chat: Chat): { id: string; name: string }[] {
  return (chat.group?.people ?? []).flatMap(({ userId, name }) => (name ? [{ id: userId, name }] : []));
}

/** The name shown with a person's messages, even after they have left the round. */
export function speakerLabel(chat: Chat, id: string): string {
  const person = personOf(chat, id);
  return (!person && formerInRound(chat, id)) || personLabel(person);
}

/** The name of a person or an agent who is no longer in the round. */
export function formerInRound(chat: Chat, id: string | null): string | undefined {
  return id === null ? undefined : chat.group?.former?.[id];
}

/** A person who takes part in a chat. */
export function personOf(chat: Chat, id: string): GroupPerson | undefined {
  const userId = id === OWNER_MENTION_ID ? chatUserId(chat) : id;
  return chat.group?.people.find((person) => person.userId === userId);
}

/** Returns the id of the person who wrote a message. */
export function messageUserId(message: Message, chat: Chat): string {
  return message.userId ?? chatUserId(chat);
}

/** Returns the ids of the people whom a message mentions, without duplicates. */
export function mentionedPeople(message: Message, chat: Chat): string[] {
  const people = (message.mentions ?? [])
    .filter((id) => id === OWNER_MENTION_ID || id.startsWith('usr_'))
    .map((id) => (id === OWNER_MENTION_ID ? chatUserId(chat) : id));
  return [...new Set(people)];
}

const characters = new Intl.Segmenter('de');

/** Returns the initials of a name, such as "AB" for "Anna Berg". */
export function personInitials(name: string | null | undefined): string {
  const words = (name ?? '')
    .split(/\s+/)
    .filter((word) => word && !word.startsWith('('))
    .slice(0, 2);
  const first = words.map((word) => characters.segment(word).containing(0)?.segment ?? '');
  return first.join('').toLocaleUpperCase('de') || '?';
}

/**
 * Returns the people whom a round waits for. Rounds of older daemons don't name them; these are then the people whom an
 * agent last mentioned.
 */
function roundWaitingFor(chat: Chat, messages: readonly Message[] = []): string[] {
  if (chat.group?.waitingFor) return chat.group.waitingFor;
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index];
    if (message?.author !== 'agent') continue;
    const people = mentionedPeople(message, chat);
    if (people.length > 0) return people;
  }
  return [];
}

/** Returns the people whom a round waits for, as the end of a sentence such as "Wartet auf …". */
export function waitingForText(chat: Chat, myId: string, messages?: readonly Message[]): string {
  const people = roundWaitingFor(chat, messages);
  if (people.includes(myId)) return 'dich';
  if (people.length > 0) return people.map((id) => personOf(chat, id)?.name ?? 'jemanden').join(' und ');
  return (chat.group?.people.length ?? 0) <= 1 ? 'dich' : 'Antwort';
}

export function roundWaitsForMe(chat: Chat, myId: string, messages?: readonly Message[]): boolean {
  return roundWaitsFor(chat, myId, roundWaitingFor(chat, messages));
}

/** Returns the agents of a new round in a project: its lead and members, up to the maximum size of a round. */
export function projectRoundAgents(project: Project, agents: readonly Agent[]): Agent[] {
  const ids = [...new Set([project.lead, ...project.members])].filter((id) => !isCeo(id));
  return known(ids, agents).slice(0, GROUP_MAX_MEMBERS);
}

function known(ids: readonly (string | null)[], agents: readonly Agent[]): Agent[] {
  return ids.flatMap((id) => byId(agents, id) ?? []);
}
