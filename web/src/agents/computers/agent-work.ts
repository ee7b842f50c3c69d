import type { Chat } from '@norv/shared/records/chat';
import type { Task } from '@norv/shared/records/task';
import { useMemo } from 'react';
import { api } from '../../client/api/index.ts';
import { selectMyUserId } from '../../client/selectors.ts';
import { type ClientState, emptyList, getAppState, useAppStore } from '../../client/store.ts';

/** The agent's current work for this person. */
export interface AgentWork {
  /** Running and waiting tasks, in the order of the state snapshot. */
  tasks: readonly Task[];
  /** Chats in which the agent is answering. Rounds are excluded, because others take part in them. */
  chats: readonly Chat[];
}

const NO_WORK: AgentWork = { tasks: emptyList, chats: emptyList };

function workOf(agentId: string, state: ClientState): AgentWork {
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

export function useAgentWork(agentId: string): AgentWork {
  const app = useAppStore((state) => state.app);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the work is part of the snapshot
  return useMemo(() => workOf(agentId, getAppState()), [agentId, app]);
}

/** Whether there is work that would end with the agent's computer, because agents run in there. */
export function hasWork({ tasks, chats }: AgentWork): boolean {
  return tasks.length > 0 || chats.length > 0;
}

/** Pauses all tasks and stops all answers. Tries each one, and then throws the first error. */
export async function stopWork({ tasks, chats }: AgentWork): Promise<void> {
  const outcomes = await Promise.allSettled([
    ...tasks.map(({ id }) => api.pause(id)),
    ...chats.map(({ id }) => api.stop(id)),
  ]);
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
}
