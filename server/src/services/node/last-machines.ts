/**
 * Remembers on which person's machine an agent has worked last, for each task and for each chat. Its newest files, its
 * session and its logins are there, so its next run names this machine (`LocationWish.machine`).
 */

import type { Store } from '#db/store/index.ts';

/**
 * The prefix of the settings' keys, before the id of the work. It names tasks because chats had no entries at first.
 */
const LAST = 'task:node:';

/** The value of tasks from version 0.40 or before, which did not store which machine it was. */
export const UNKNOWN_MACHINE = '1';

/** The value of a task that its person has moved to the server. Its next run stays there, also if a machine is back. */
export const ON_SERVER = 'server';

/** The id under which an agent's part of a chat is remembered. A task has its own id. */
export function chatWork(chatId: string, agentId: string): string {
  return `${chatId}:${agentId}`;
}

/** The device id of the machine, one of the values above, or null if the last run was on the server. */
export function lastMachine(store: Store, workId: string): string | null {
  return store.readSetting(LAST + workId)?.value ?? null;
}

/** Call when a run has its place. */
export function noteMachine(store: Store, workId: string, deviceId: string | null): void {
  if (deviceId === lastMachine(store, workId)) return;
  if (deviceId === null) store.deleteSetting(LAST + workId);
  else store.writeSetting(LAST + workId, deviceId);
}

/** Call when a machine was paired again. What was done on the machine then belongs to its new device id. */
export function moveLastMachines(store: Store, formerId: string, deviceId: string): void {
  for (const key of store.heartbeatKeys(LAST)) {
    if (store.readSetting(key)?.value === formerId) store.writeSetting(key, deviceId);
  }
}
