import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { api } from '../../client/api/index.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { type ClientState, emptyList } from '../../client/store.ts';

/** The agent's current work for this person. */
export interface AgentWork {
  /** Running and waiting tasks, in the order of the state snapshot. */
  tasks: readonly Task[];
  /** Chats in which the agent is answering. Rounds are excluded, because others take part in them. */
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
        // A task from a shared round may have been requested by another person, and then runs on that person's
        // computer.
        (!requestedBy || requestedBy === me),
    ),
    chats: app.chats.filter(
      ({ agentId: worker, running, type }) => worker === agentId && running && type !== 'group',
    ),
  };
}

/** Pauses all tasks and stops all answers. Tries each one, and then throws the first error. */
export async function stopWork({ tasks, chats }: AgentWork): Promise<void> {
  const outcomes = await Promise.allSettled([
    ...tasks.map(({ id }) => api.pause(id)),
    ...chats.map(({ id }) => api.stop(id)),
  ]);
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
}
