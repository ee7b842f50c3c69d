import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import type { Store } from '#db/store/index.ts';
import { inertLine } from '#prompts/result-block.ts';

/**
 * Names tasks for the CEO without revealing anything about incognito agents, or agents that the person does not see.
 */
export interface TaskNames {
  /** Whether the task's agent works incognito, so that neither its title nor its hint may be shown. */
  isHidden(task: Pick<Task, 'agentId'>): boolean;
  /** The title in quotation marks, or a neutral name for the task of an incognito agent. */
  title(task: Pick<Task, 'agentId' | 'title'>): string;
  /** The agent's name, or "?" for an agent that the person does not see. */
  agent(task: Pick<Task, 'agentId'>): string;
}

export function taskNames(store: Store, agents: readonly Agent[]): TaskNames {
  const known = new Map(agents.map((agent) => [agent.id, agent]));
  const agent = ({ agentId }: Pick<Task, 'agentId'>) => known.get(agentId ?? '')?.name ?? '?';
  const isHidden = ({ agentId }: Pick<Task, 'agentId'>) =>
    Boolean(agentId && (known.get(agentId) ?? store.agent(agentId))?.incognito);
  return {
    agent,
    isHidden,
    title: (task) =>
      isHidden(task)
        ? `Auftrag von ${agent(task)} (inkognito — Inhalt nicht einsehbar)`
        : `„${inertLine(task.title)}“`,
  };
}
