/** Reads the app requests, and has the rules of scopes that requests and decisions share. */

import type { AccessScope } from '@norv/shared/records/apps';
import type { AppRequestCard } from '@norv/shared/records/cards';
import type { Message } from '@norv/shared/records/message';
import { OWNER_ID } from '@norv/shared/team/people';
import type { Engine } from '#engine/index.ts';

export type RequestsEngine = Pick<
  Engine,
  'store' | 'apps' | 'tasks' | 'chatRun' | 'emit' | 'emitMessage' | 'push' | 'waiting'
>;

export interface RequestMessage {
  message: Message;
  card: AppRequestCard;
}

export const REASON_MAX = 300;

export const SCOPE_TEXT: Readonly<Record<AccessScope, string>> = {
  read: 'nur lesen',
  all: 'lesen & schreiben',
};

export function suffices(granted: AccessScope | null, wanted: AccessScope): granted is AccessScope {
  return granted === 'all' || granted === wanted;
}

/** The open app requests of all people, newest first; with an agent, only that agent's. */
export function openRequests({ store }: RequestsEngine, agentId?: string): RequestMessage[] {
  return store.openCards(null, 'app-request').flatMap((message) => {
    const { card } = message;
    if (card?.type !== 'app-request' || card.status !== 'open') return [];
    return agentId === undefined || card.agentId === agentId ? [{ message, card }] : [];
  });
}

/** The person for whom an agent asks, and the principal whose connections count there. */
export function requester(
  { store }: RequestsEngine,
  chatId: string,
  taskId: string | null,
): { person: string; principal: string } {
  const person = taskId ? store.taskOwner(taskId) : (store.chatOwner(chatId) ?? OWNER_ID);
  return { person, principal: store.appsPrincipal(chatId, person) };
}

export function principalOf(engine: RequestsEngine, { message, card }: RequestMessage): string {
  return requester(engine, message.chatId, card.taskId).principal;
}
