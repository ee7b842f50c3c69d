import type { MentionPerson } from '@norv/shared/messages/mentions';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { createContext, use, useMemo } from 'react';
import { byId } from '../../client/lookup.ts';
import { formerInRound, messageUserId, namedGroupPeople, speakerLabel } from '../../client/rules/rounds.ts';
import { useCostsVisible, useMyUserId, useOwnerName } from '../../client/selectors.ts';

/** Data about the chat that all messages of a list share. */
export interface Conversation {
  chat: Chat;
  agent: Agent | undefined;
  isNorv: boolean;
  members: readonly Agent[] | undefined;
  /** The id of the message that the thread answers. Undefined in the chat's main list. */
  threadId: string | undefined;
  /** The people who can be mentioned. */
  people: readonly MentionPerson[];
  myId: string;
  ownerName: string | null;
  costs: boolean;
}

export const ConversationContext = createContext<Conversation | null>(null);

export function useConversation(): Conversation {
  const conversation = use(ConversationContext);
  if (!conversation) throw new Error('A message stands outside its list');
  return conversation;
}

type Shown = Pick<Conversation, 'chat' | 'isNorv'> &
  Partial<Pick<Conversation, 'agent' | 'members' | 'threadId'>>;

/**
 * Builds the shared data of a message list. The result stays the same object until something changes that messages
 * display. The store replaces chat and agent records with every message and status change, which must not render
 * thousands of messages again.
 */
export function useConversationOf({ chat, agent, isNorv, members, threadId }: Shown): Conversation {
  const myId = useMyUserId();
  const ownerName = useOwnerName();
  const costs = useCostsVisible();
  const { id, type, userId, purpose, group } = chat;
  const ofChat = JSON.stringify([id, type, userId, purpose, group?.people, group?.members, group?.former]);
  const ofAgent = agent && lookOf(agent);
  const ofMembers = useMemo(() => members && JSON.stringify(members.map(lookOf)), [members]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the three texts stand for the records
  return useMemo(
    () => ({
      chat,
      agent,
      isNorv,
      members,
      threadId,
      people: namedGroupPeople(chat),
      myId,
      ownerName,
      costs,
    }),
    [ofChat, ofAgent, ofMembers, isNorv, threadId, myId, ownerName, costs],
  );
}

function lookOf({ id, name, role, color, mascot }: Agent): string {
  return JSON.stringify([id, name, role, color, mascot]);
}

/** The agent who wrote a message. */
export function authorAgent({ chat, agent, members }: Conversation, message: Message): Agent | undefined {
  return chat.type === 'group' ? byId(members, message.agentId) : agent;
}

/** The name of the agent who wrote a message, even after it has left the round or the team. */
export function agentAuthorName(conversation: Conversation, message: Message): string {
  const agent = authorAgent(conversation, message);
  return agent?.name ?? formerInRound(conversation.chat, message.agentId) ?? 'Agent';
}

/** The name of the person who wrote a message. */
export function authorName({ chat }: Conversation, message: Message): string {
  return speakerLabel(chat, messageUserId(message, chat));
}

/** The author of any message, as a screen reader announces it. */
export function speakerName(conversation: Conversation, message: Message): string {
  if (isOwn(conversation, message)) return 'Du';
  if (message.author === 'human') return authorName(conversation, message);
  if (message.author === 'system' && !message.runId) return RECEPTION_NAME;
  const isReception = conversation.isNorv && !authorAgent(conversation, message);
  return isReception ? RECEPTION_NAME : agentAuthorName(conversation, message);
}

/** Whether the person reading this wrote it. */
export function isOwn({ myId }: Conversation, { author, userId }: Message): boolean {
  return author === 'human' && (!userId || userId === myId);
}

/** Whether a thread can begin at this message. */
export function threadEligible({ author, card, status, threadId }: Message): boolean {
  return (author === 'human' || (author === 'agent' && !card)) && status !== 'streaming' && !threadId;
}
