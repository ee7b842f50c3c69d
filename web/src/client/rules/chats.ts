import { noticeMarker, type SeenMarkers, seenUntil } from '@norv/shared/messages/seen';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat, ChatNotice } from '@norv/shared/records/chat';
import type { Message } from '@norv/shared/records/message';
import type { Project } from '@norv/shared/records/project';
import type { Task } from '@norv/shared/records/task';
import { waitsForPerson } from '@norv/shared/tasks';
import { formerName, isCeo, OWNER_ID } from '@norv/shared/team/people';
import { RECEPTION_NAME } from '@norv/shared/team/reception';
import { startOfDay } from '../format.ts';
import { byId, groupBy, newestFirst } from '../lookup.ts';

/** Reactions offered on messages. */
export const REACTION_EMOJI = ['👍', '❤️', '😂', '🎉', '👀', '🙏', '✅', '🔥'] as const;

/** In chats with several people, consecutive messages of one author are joined only within this time. */
export const MESSAGE_MERGE_WINDOW_MS = 4 * 60 * 1000;

/** A conversation with the CEO. */
export function isCeoChat(chat: Chat): boolean {
  return chat.type === 'norv' && chat.agentId !== null;
}

/** The main chat, in which the reception answers. */
export function isMainChat(chat: Chat): boolean {
  return chat.type === 'norv' && chat.agentId === null;
}

/** A conversation between two people. */
export function isDirectMessage(chat: Chat): boolean {
  return chat.purpose === 'dm';
}

export function isMultiPersonChat(chat: Chat): boolean {
  return (chat.group?.people.length ?? 0) > 1;
}

function chatLastActivity(chat: Chat): string {
  return chat.lastMessage?.created ?? chat.created;
}

/** A comparison function that sorts chats by their last activity, the latest first. */
export function byLatestActivity(a: Chat, b: Chat): number {
  return newestFirst(chatLastActivity(a), chatLastActivity(b));
}

/** The title of a chat: its topic or, without one, its date. */
export function chatTitle(chat: Chat): string {
  if (chat.topic) return chat.topic;
  if (!chat.lastMessage) return 'Neuer Chat';
  const created = new Date(chat.created);
  return `Chat vom ${created.getDate()}.${created.getMonth() + 1}.`;
}

/** The title of a conversation with the CEO. One in which nobody has written may still have notices. */
export function chatTopic({ topic, purpose, lastMessage }: Chat): string {
  if (topic?.trim()) return topic.trim();
  if (purpose === 'weekly') return 'Wochencheck';
  return lastMessage?.author === 'system' ? 'Hinweise' : 'Neues Gespräch';
}

/** The name of a chat in lists and headers. */
export function chatDisplayName(chat: Chat, myId: string): string {
  if (isMainChat(chat)) return RECEPTION_NAME;
  if (isDirectMessage(chat)) {
    const partner = dmPartner(chat, myId);
    const [, former] = Object.entries(chat.group?.former ?? {}).find(([id]) => id !== myId) ?? [];
    return (!partner && former) || personLabel(partner);
  }
  return chat.title;
}

/** The name that is shown for a person of a chat. `undefined` stands for somebody who has left it. */
export function personLabel(person: { name: string | null } | undefined): string {
  return person ? person.name || 'Ohne Namen' : formerName(null);
}

/** The other person of a direct message, while they belong to the team. */
export function dmPartner(chat: Chat, myId: string): { userId: string; name: string | null } | undefined {
  if (!isDirectMessage(chat)) return undefined;
  const partner = chat.group?.people.find(({ userId }) => userId !== myId);
  return partner && { userId: partner.userId, name: partner.name };
}

/** Returns the conversations with the CEO that contain messages: pinned ones first, then the newest. */
export function ceoChats(chats: readonly Chat[], archived = false): Chat[] {
  return chats
    .filter((chat) => isCeoChat(chat) && chat.lastMessage && Boolean(chat.archived) === archived)
    .sort((a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false) || byLatestActivity(a, b));
}

/**
 * Returns the rounds that the lists show outside projects. A round of an archived project stands there while it
 * `hasNews`, because the list of projects no longer leads to it.
 */
export function listedRounds(
  chats: readonly Chat[],
  projects: readonly Project[],
  hasNews: (round: Chat) => boolean,
): Chat[] {
  return chats
    .filter((chat) => chat.type === 'group' && !isDirectMessage(chat))
    .filter((round) => !round.projectId || (!byId(projects, round.projectId) && hasNews(round)))
    .sort(byLatestActivity);
}

type ChatGroupKey = 'pinned' | 'today' | 'week' | 'older';

export interface ChatGroup {
  key: ChatGroupKey;
  label: string;
  chats: Chat[];
}

const CHAT_GROUPS: readonly { key: ChatGroupKey; label: string }[] = [
  { key: 'pinned', label: 'Angeheftet' },
  { key: 'today', label: 'Heute' },
  { key: 'week', label: 'Letzte 7 Tage' },
  { key: 'older', label: 'Älter' },
];

/**
 * Groups chats by the local calendar day of their last activity. Chats keep their order, and empty groups are left out.
 */
export function groupChatsByDate(chats: readonly Chat[], now = Date.now()): ChatGroup[] {
  const today = startOfDay(now).getTime();
  const week = startOfDay(now, 6).getTime();
  const keyOf = (chat: Chat): ChatGroupKey => {
    if (chat.pinned) return 'pinned';
    const active = Date.parse(chatLastActivity(chat));
    if (active >= today) return 'today';
    return active >= week ? 'week' : 'older';
  };
  const members: Record<ChatGroupKey, Chat[]> = { pinned: [], today: [], week: [], older: [] };
  for (const chat of chats) members[keyOf(chat)].push(chat);
  return CHAT_GROUPS.map((group) => ({ ...group, chats: members[group.key] })).filter(
    (group) => group.chats.length > 0,
  );
}

export type ChatActivity = 'working' | 'waiting';

const tasksByChat = groupBy((task: Task) => task.chatId);
const itemsByChat = groupBy((message: Message) => message.chatId);

/** Whether somebody is working in a chat, or something in it is waiting for the person. */
export function chatActivity(
  chat: Chat | undefined,
  tasks: readonly Task[],
  needsYou: readonly Message[],
  ignoreNeedsYou = false,
): ChatActivity | undefined {
  if (!chat) return undefined;
  const own = tasksByChat(tasks).get(chat.id);
  const stands = waitsForApproval(chat, needsYou);
  if ((chat.running && !stands) || own?.some(({ status }) => status === 'running')) return 'working';
  const waits = stands || own?.some(waitsForPerson);
  return waits || (!ignoreNeedsYou && itemsByChat(needsYou).has(chat.id)) ? 'waiting' : undefined;
}

/**
 * Returns the activity of each agent in its chats with the person. Waiting for the person comes first. Rounds are left
 * out, because there the other members can continue.
 */
export function agentActivities(
  chats: readonly Chat[],
  tasks: readonly Task[],
  needsYou: readonly Message[],
): ReadonlyMap<string, ChatActivity> {
  const activities = new Map<string, ChatActivity>();
  for (const chat of chats) {
    if (!chat.agentId || chat.type === 'group' || activities.get(chat.agentId) === 'waiting') continue;
    const activity = chatActivity(chat, tasks, needsYou);
    if (activity) activities.set(chat.agentId, activity);
  }
  return activities;
}

/** Whether the running answer of a chat is blocked until the person decides its approval card. */
export function waitsForApproval(chat: Chat, needsYou: readonly Message[]): boolean {
  // In a round, the other members can continue.
  if (!chat.running || chat.type === 'group') return false;
  // A card that is older than the last message belongs to an earlier answer. A notice ends no answer.
  const said = chat.lastMessage?.author === 'system' ? '' : (chat.lastMessage?.created ?? '');
  return (itemsByChat(needsYou).get(chat.id) ?? []).some(
    ({ card, created }) => card?.type === 'approval' && !card.taskId && created >= said,
  );
}

/** The chats in which somebody works, the latest first. */
export function runningChats(chats: readonly Chat[], tasks: readonly Task[], limit = 5): Chat[] {
  const latest = (chat: Chat): string => {
    const running = (tasksByChat(tasks).get(chat.id) ?? []).filter(({ status }) => status === 'running');
    return [chatLastActivity(chat), chat.updated, ...running.map(({ updated }) => updated)].reduce(later);
  };
  return chats
    .filter((chat) => !chat.archived && chatActivity(chat, tasks, [], true) === 'working')
    .map((chat) => ({ chat, time: latest(chat) }))
    .sort((a, b) => newestFirst(a.time, b.time))
    .slice(0, limit)
    .map(({ chat }) => chat);
}

/** Groups tasks by agent. The result is cached for each list. */
export const tasksByAgent = groupBy((task: Task) => task.agentId);

/** Returns the agent's most recent task in a project that is running or waiting. */
export function activeProjectTask(
  agentId: string,
  tasks: readonly Task[],
  projects: readonly Project[],
): { task: Task; project: Project } | undefined {
  const active = (tasksByAgent(tasks).get(agentId) ?? []).filter(
    (task) => task.projectId && (task.status === 'running' || waitsForPerson(task)),
  );
  const task = active.sort((a, b) => newestFirst(a.updated, b.updated))[0];
  const project = byId(projects, task?.projectId);
  return task && project && { task, project };
}

/** Returns the agents that can be added to a chat with one agent, which then becomes a round. */
export function addableAgents(chat: Chat, agents: readonly Agent[]): Agent[] {
  if (chat.type !== 'direct' || !chat.agentId) return [];
  return agents.filter(({ id }) => id !== chat.agentId && !isCeo(id));
}

/**
 * Whether the last message is by somebody else and newer than the seen marker, or the person was added to the round
 * since then, or has not seen a notice.
 */
export function chatUnread(chat: Chat, seen: SeenMarkers, myId: string): boolean {
  const last = chat.lastMessage;
  const until = seenUntil(seen, chat.id);
  if (joinedAt(chat, myId) > until || unreadNotices(chat, seen, myId).length > 0) return true;
  if (!last) return false;
  if (chat.running && last.author === 'system' && last.created <= (seen[noticeMarker(chat.id)] ?? '')) {
    return false;
  }
  const own = last.author === 'human' && (!last.userId || last.userId === myId);
  return !own && last.created > until;
}

/**
 * Returns the chat's notices that the person has not seen. In a round, notices from before the person was added are not
 * for them.
 */
export function unreadNotices(chat: Chat, seen: SeenMarkers, myId: string): ChatNotice[] {
  const { id, notices = [] } = chat;
  const known = [seenUntil(seen, id), seen[noticeMarker(id)] ?? '', joinedAt(chat, myId)].reduce(later);
  return notices.filter(({ created }) => created > known);
}

/** When the person was added to a round. Empty for its owner, and in direct messages, which begin with a message. */
export function joinedAt(chat: Chat, myId: string): string {
  if (isDirectMessage(chat)) return '';
  return chat.group?.people.find(({ userId }) => userId === myId)?.joined ?? '';
}

/** Whether a chat can be marked as seen: the person is looking at the page and no answer is being written. */
export function canMarkSeen(chat: Chat | undefined, pageVisibleAndFocused: boolean): boolean {
  return chat !== undefined && pageVisibleAndFocused && !chat.running;
}

/** The person a chat belongs to. */
export function chatUserId(chat: Chat): string {
  return chat.userId ?? OWNER_ID;
}

/** Returns the later of two times. */
export function later(a: string, b: string): string {
  return a > b ? a : b;
}
