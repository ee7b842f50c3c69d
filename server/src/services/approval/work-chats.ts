/**
 * The chats that belong to a piece of work. People correct it, or call it off, with whichever agent they are talking to,
 * so its agent has to know their words from all of these chats:
 *
 * - its own chat, and those in which the work was ordered,
 * - those of colleagues who do another part of the same request,
 * - for a mission's step, those with all agents of the mission,
 * - for a promise, all chats of its person with the agent, because it is kept much later,
 * - the rounds where the person meets the agent, unless the work itself belongs to a round.
 *
 * What people say to a colleague who is or was incognito reaches nobody else, unless the request came from there. The
 * words count since the work began, or since its agent has last read them (`unread-words.ts`). All functions return the
 * chat of the work first.
 */

import type { Mission } from '@norv/shared/records/mission';
import type { Commitment } from '@norv/shared/records/routine';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { CEO_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';
import { readCeoReads } from '#services/ceo/reading/permission.ts';
import { readMission, stepOfTask } from '#services/missions/rows.ts';
import { chatsBefore } from './handed-over.ts';

type StoreEngine = Pick<Engine, 'store'>;
type ChatsEngine = Pick<Engine, 'store' | 'memory'>;

/** The number of a person's last messages that can be about one request, with all questions and changes. */
const REQUEST_MESSAGES = 20;
/** Tasks that an agent gives within this time count as parts of one request. */
const REQUEST_MS = 60 * 60_000;

/**
 * The chats for what an agent does in a chat because of a message, or of the newest one. Parts that colleagues got after
 * `partsUntil` belong to other requests.
 */
export function chatsOfRequest(
  engine: ChatsEngine,
  chatId: string,
  messageId: string | null,
  partsUntil: Timestamp | null = null,
): string[] {
  const { store } = engine;
  const asked = store.humanMessageTimes(chatId, REQUEST_MESSAGES, messageId);
  const first = asked[0]?.created;
  if (!first) return distinct(chatId, roundsWithAgent(engine, chatId));
  // The CEO gives away whole tasks, and no parts of its own work.
  const parts = store.partChats(chatId, first, partsUntil, CEO_ID);
  const colleagues = [
    ...asked.flatMap(({ id }) => chatsBefore(engine, id)),
    ...withoutIncognito(engine, parts, first),
  ];
  // People also write to such a colleague outside the project.
  const all = colleagues.flatMap((id) => [id, ...chatOutside(engine, id)]);
  return distinct(chatId, all, roundsWithAgent(engine, chatId));
}

/** The chats in which a task was ordered. */
export function chatsOfOrder({ store }: StoreEngine, { id, chatId, createdFromMessage }: Task): string[] {
  const givenIn = missionOf({ store }, id)?.chatId ?? store.taskGivenIn(id);
  return distinct(chatId, givenIn, chatsBefore({ store }, createdFromMessage));
}

/** The chats for a task. One from outside has only those in which it was ordered, because it must not learn more. */
export function chatsOfTask(engine: ChatsEngine & Pick<Engine, 'tasks'>, task: Task): string[] {
  const { store, tasks } = engine;
  const { id, agentId, chatId, created, createdFromMessage, delegatedBy } = task;
  if (!chatId || tasks.externalOrigin(id)) return chatsOfOrder(engine, task);
  const mission = missionOf(engine, id);
  const givenIn = mission ? chatsOfMission(engine, mission, agentId) : distinct(store.taskGivenIn(id));
  const inMs = (ms: number) => new Date(Date.parse(created) + ms).toISOString();
  const since = inMs(-REQUEST_MS);
  const askedIn = chatsBefore(engine, createdFromMessage);
  const own = [chatId, ...chatOutside(engine, chatId), ...(delegatedBy ? givenIn : askedIn)];
  const others = delegatedBy
    ? [...askedIn, ...store.partChats(givenIn[0] ?? chatId, since, inMs(REQUEST_MS))]
    : chatsOfRequest(engine, chatId, createdFromMessage, inMs(REQUEST_MS));
  return distinct(own, roundsWithAgent(engine, chatId), withoutIncognito(engine, others, since));
}

/**
 * The chats for a mission and all its steps. People tell the CEO or any of its agents of a change, at any time. `reader` is
 * the agent that reads them. The CEO, which also plans, needs the person's permission for their chats with others.
 */
export function chatsOfMission(
  engine: ChatsEngine,
  mission: Mission,
  reader: string | null = CEO_ID,
): string[] {
  const { store, memory } = engine;
  const { chatId, created, requestedBy, steps } = mission;
  const agentIds = steps.flatMap(({ agentId }) => agentId ?? []);
  const permitted = reader === CEO_ID ? readCeoReads(store, requestedBy) : agentIds;
  const told = agentIds.filter((id) => permitted.includes(id) && !memory.wasIncognito(id, created));
  return distinct(chatId, store.chatIdsWith([CEO_ID, ...told], requestedBy));
}

/** The tasks with the results on which a step of a mission builds. */
export function resultTasks({ steps }: Mission, stepId: string | null): string[] {
  const before = steps.find(({ id }) => id === stepId)?.dependsOn ?? [];
  return steps.flatMap(({ id, taskId }) => (taskId && before.includes(id) ? taskId : []));
}

/** The chats for a promise. One from a round is kept there, where everybody reads it, so it has no private ones. */
export function chatsOfPromise(engine: ChatsEngine, { agentId, chatId, messageId }: Commitment): string[] {
  const { store } = engine;
  const person = store.isRound(chatId) ? null : store.chat(chatId)?.userId;
  const requests = [messageId, null].flatMap((until) => chatsOfRequest(engine, chatId, until));
  return distinct(requests, person && store.chatIdsWith([agentId], person));
}

function missionOf({ store }: StoreEngine, taskId: string): Mission | null {
  const step = stepOfTask(store, taskId);
  return step && readMission(store, step.missionId);
}

function distinct(...chats: (string | readonly string[] | null | undefined)[]): string[] {
  return [...new Set(chats.flatMap((one) => one ?? []))];
}

/** Leaves out the chats with agents that are incognito or were so after this time. */
function withoutIncognito(
  { store, memory }: ChatsEngine,
  chats: readonly string[],
  since: Timestamp,
): string[] {
  return chats.filter((id) => !memory.wasIncognito(store.chat(id)?.agentId ?? null, since));
}

/** The person's chat with the same agent outside projects. None if the chat itself belongs to no project. */
function chatOutside({ store }: StoreEngine, chatId: string): string[] {
  const { agentId, projectId, userId } = store.chat(chatId) ?? {};
  const outside = projectId && agentId && userId ? store.chatForAgent(agentId, userId) : null;
  return outside ? [outside.id] : [];
}

/** The rounds where the person of this chat meets its agent. People correct there what it does here. */
function roundsWithAgent({ store }: StoreEngine, chatId: string): string[] {
  const { agentId, userId } = store.chat(chatId) ?? {};
  if (!agentId || !userId) return [];
  const rounds = [...store.ownRounds(userId), ...store.roundsOf(userId)];
  return store.groupIdsForAgent(agentId).filter((id) => rounds.includes(id));
}
