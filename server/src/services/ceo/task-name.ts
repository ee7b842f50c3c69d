import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import type { Engine } from '#engine/index.ts';
import { inertLine } from '#prompts/result-block.ts';

/**
 * Names tasks for the CEO without revealing anything about incognito agents, or agents that the person does not see.
 */
export interface TaskNames {
  /** Whether its agent works incognito, or for an incognito agent, so that neither title nor hint may be shown. */
  isHidden(task: Task): boolean;
  /** The title in quotation marks, or a neutral name for a hidden task. */
  title(task: Task): string;
  /** The agent's name, or "?" for an agent that the person does not see. */
  agent(task: Pick<Task, 'agentId'>): string;
}

export function taskNames(
  { store, memory }: Pick<Engine, 'store' | 'memory'>,
  agents: readonly Agent[],
): TaskNames {
  const known = new Map(agents.map((agent) => [agent.id, agent]));
  const agent = ({ agentId }: Pick<Task, 'agentId'>) => known.get(agentId ?? '')?.name ?? '?';
  const isHidden = (task: Task) => {
    const { agentId } = task;
    const worker = agentId ? (known.get(agentId) ?? store.agent(agentId)) : null;
    return worker?.incognito === true || memory.hasIncognitoBrief(task);
  };
  return {
    agent,
    isHidden,
    title: (task) =>
      isHidden(task)
        ? `Auftrag von ${agent(task)} (inkognito — Inhalt nicht einsehbar)`
        : `„${inertLine(task.title)}“`,
  };
}
