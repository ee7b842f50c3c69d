import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { api } from '../../client/api/index.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { type ClientState, emptyList } from '../../client/store.ts';

/** What an agent is doing for the person right now. */
export interface AgentWork {
  /** Running or waiting, in the order of the snapshot. */
  tasks: readonly Task[];
  /** Chats in which it is answering. A round isn't one: others talk there as well. */
  chats: readonly Chat[];
}

const NO_WORK: AgentWork = { tasks: emptyList, chats: emptyList };

export function workOf(agentId: string, state: ClientState): AgentWork {
  const { app } = state;
  if (!app) return NO_WORK;
  const me = selectMyUserId(state);
  return {
    tasks: app.tasks.filter(
      ({ agentId: worker, status, requestedBy }) =>
        worker === agentId &&
        (status === 'running' || status === 'waiting') &&
        // A task from a shared round may belong to somebody else, and runs on their computer.
        (!requestedBy || requestedBy === me),
    ),
    chats: app.chats.filter(
      ({ agentId: worker, running, type }) => worker === agentId && running && type !== 'group',
    ),
  };
}

/** Pauses the tasks and ends the answers. All are tried; then the first failure is thrown. */
export async function stopWork({ tasks, chats }: AgentWork): Promise<void> {
  const outcomes = await Promise.allSettled([
    ...tasks.map(({ id }) => api.pause(id)),
    ...chats.map(({ id }) => api.stop(id)),
  ]);
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
}
