import { type CardBucket, cardBucket, isOpenCard } from '@norv/shared/messages/needs-you';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { byId, memoizePerList, newestFirst } from '../lookup.ts';
import { chatUserId } from './chats.ts';
import { roundWaitsForMe } from './rounds.ts';

/** The kinds of cards, in the order of the inbox. */
export const CARD_BUCKET_LABELS: Record<CardBucket, string> = {
  decide: 'Entscheiden',
  proposal: 'Vorschläge',
  result: 'Ergebnisse',
};

/** Sorts the inbox: decisions, then proposals, then results, each with the newest first. */
export function sortNeedsYou(messages: readonly Message[]): Message[] {
  const order = Object.keys(CARD_BUCKET_LABELS) as CardBucket[];
  return messages
    .map((message) => ({ message, place: order.indexOf(cardBucket(message)) }))
    .sort((a, b) => a.place - b.place || newestFirst(a.message.created, b.message.created))
    .map(({ message }) => message);
}

/**
 * Returns the inbox items that belong to chats, without results. Chats show these while the inbox has no section of its
 * own.
 */
export function chatNeedsYouItems(messages: readonly Message[]): Message[] {
  return messages.filter((message) => message.chatId && cardBucket(message) !== 'result');
}

const blocked = memoizePerList((tasks: readonly Task[]) =>
  tasks.filter(({ status }) => status === 'blocked'),
);
const waiting = memoizePerList((chats: readonly Chat[]) =>
  chats.filter(({ group }) => group?.status === 'waiting'),
);

/**
 * Returns the tasks that continue only after the person has acted, although no card asks for it. In a round, only the
 * person who gave the task and the round's creator can act.
 */
export function blockedTasks(tasks: readonly Task[], chats: readonly Chat[], myId: string): Task[] {
  return blocked(tasks).filter(({ chatId, requestedBy }) => {
    const chat = byId(chats, chatId);
    return chat?.type !== 'group' || requestedBy === myId || chatUserId(chat) === myId;
  });
}

/** Returns the rounds that wait for an answer of the person. */
export function roundsWaitingFor(chats: readonly Chat[], myId: string): Chat[] {
  return waiting(chats).filter((chat) => roundWaitsForMe(chat, myId));
}

/** Returns the id of the project to which the item's chat belongs. */
export function projectOfItem(message: Message, chats: readonly Chat[]): string | undefined {
  return byId(chats, message.chatId)?.projectId ?? undefined;
}

/** Returns the name of an item's sender: the round or the agent. */
export function needsYouSender(message: Message, chats: readonly Chat[], agents: readonly Agent[]): string {
  const chat = byId(chats, message.chatId);
  if (!message.agentId && chat?.type === 'group') return chat.title;
  return byId(agents, message.agentId ?? chat?.agentId)?.name ?? RECEPTION_NAME;
}

/**
 * Returns the inbox after a message has changed. The message moves to the front while its card is open and addressed to
 * the person, and is removed otherwise. Returns the same list if nothing changes.
 */
export function updateNeedsYou(
  items: readonly Message[],
  message: Message,
  myId?: string,
): readonly Message[] {
  const belongs = isOpenCard(message) && (!message.to || !myId || message.to.includes(myId));
  const others = items.filter(({ id }) => id !== message.id);
  if (belongs) return [message, ...others];
  return others.length === items.length ? items : others;
}
