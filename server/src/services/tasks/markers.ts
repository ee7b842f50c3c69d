/** Key-value entries that record how a task was created. An entry counts if it exists, whatever its value. */

import { isRecord, parseJson, textsOf } from '@norv/shared/json';
import type { Store } from '#db/store/index.ts';
import type { TaskFlags, TaskOrigin } from './types.ts';

const originKey = (taskId: string): string => `task:origin:${taskId}`;
export const externalKey = (taskId: string): string => `task:external:${taskId}`;
/**
 * Older versions stored an external task's cost limit here. The entry still marks the task as external; the amount is
 * unused.
 */
const legacyCapKey = (taskId: string): string => `task:cap:${taskId}`;
export const callKey = (taskId: string): string => `task:call:${taskId}`;
const handBackKey = (taskId: string): string => `task:handback:${taskId}`;
const severalKey = (taskId: string): string => `task:several:${taskId}`;
/** Unlike the other markers, this one has a value: the ids of the agents that handed the request on. */
const chainKey = (taskId: string): string => `task:chain:${taskId}`;

/**
 * Stores the markers of a new task. Call in the transaction that creates the task, so that it never exists without
 * them.
 */
export function writeMarkers(
  store: Store,
  taskId: string,
  flags: TaskFlags,
  origin: TaskOrigin | undefined,
): void {
  if (origin) store.writeSetting(originKey(taskId), JSON.stringify(origin));
  if (flags.external) store.writeSetting(externalKey(taskId), '1');
  if (flags.call) store.writeSetting(callKey(taskId), '1');
  if (flags.handBack) store.writeSetting(handBackKey(taskId), '1');
  if (flags.bySeveral) store.writeSetting(severalKey(taskId), '1');
  if (flags.chain?.length) store.writeSetting(chainKey(taskId), JSON.stringify(flags.chain));
}

export function taskFlags(store: Store, taskId: string): TaskFlags {
  return {
    requestedBy: store.taskRequester(taskId),
    bySeveral: hasMarker(store, severalKey(taskId)),
    external: externalOrigin(store, taskId),
    call: callOrigin(store, taskId),
    handBack: handBackCapped(store, taskId),
    chain: taskChain(store, taskId),
  };
}

type JoinedFlags = Required<Omit<TaskFlags, 'requestedBy'>> &
  Pick<TaskFlags, 'requestedBy'> & { chain: string[] };

/**
 * The flags of work that has several causes: each limit of one of them holds. The work belongs to the person of the
 * first cause that has one.
 */
export function joinFlags(...causes: readonly TaskFlags[]): JoinedFlags {
  const people = new Set(
    causes.flatMap(({ requestedBy }) => (requestedBy === undefined ? [] : [requestedBy])),
  );
  const [requestedBy] = people;
  return {
    requestedBy,
    bySeveral: people.size > 1 || causes.some(({ bySeveral }) => bySeveral),
    external: causes.some(({ external }) => external),
    call: causes.some(({ call }) => call),
    handBack: causes.some(({ handBack }) => handBack),
    chain: [...new Set(causes.flatMap(({ chain = [] }) => chain))],
  };
}

/** The flags of what a colleague does because this agent, which acts with `flags`, asked for it. */
export function handedOn(agentId: string | null | undefined, flags: TaskFlags = {}): JoinedFlags {
  return joinFlags(flags, { chain: agentId ? [agentId] : [] });
}

/** The agents that handed the task's request on. */
export function taskChain(store: Store, taskId: string): string[] {
  return textsOf(parseJson(store.readSetting(chainKey(taskId))?.value));
}

export function externalOrigin(store: Store, taskId: string): boolean {
  return hasMarker(store, externalKey(taskId)) || hasMarker(store, legacyCapKey(taskId));
}

/** Whether the task was created in a voice call, or spoken words were added to it later. */
export function callOrigin(store: Store, taskId: string): boolean {
  return hasMarker(store, callKey(taskId));
}

/** Whether the task was created in the wake-up that follows a colleague's finished sub-task (a "hand-back"). */
export function handBackCapped(store: Store, taskId: string): boolean {
  return hasMarker(store, handBackKey(taskId));
}

export function foreignOrigin(store: Store, taskId: string): boolean {
  return externalOrigin(store, taskId) || callOrigin(store, taskId) || handBackCapped(store, taskId);
}

/** Unlike the other markers, this one counts only if its value is readable. */
export function taskOrigin(store: Store, taskId: string): TaskOrigin | null {
  const stored = parseJson(store.readSetting(originKey(taskId))?.value);
  if (!isRecord(stored)) return null;
  const { chatId, messageId, text } = stored;
  const isComplete = typeof chatId === 'string' && typeof messageId === 'string' && typeof text === 'string';
  return isComplete ? { chatId, messageId, text } : null;
}

function hasMarker(store: Store, key: string): boolean {
  return store.readSetting(key) !== null;
}
