import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import { isUserId } from '@norv/shared/team/people';
import type { LearningEngine } from '../types.ts';

/** A task that an agent may learn from. */
export interface LearnableTask {
  task: Task & { chatId: string };
  agent: Agent;
}

/** Returns the task if the agent may learn from it. Null if not, or if its chat has no people left. */
export function finishedTask(
  { store, learning, memory }: LearningEngine,
  taskId: string,
): LearnableTask | null {
  const task = store.task(taskId);
  if (!task?.chatId || !task.agentId || task.status !== 'done' || !learning.retroOn) return null;
  const agent = store.agent(task.agentId);
  if (!agent || store.archived(agent.id) || isIncognitoWork({ memory }, task)) return null;
  const { chatId } = task;
  const principal = store.principalOf(chatId);
  if (store.chatDeleted(chatId) || (isUserId(principal) && !store.user(principal))) return null;
  return { task: { ...task, chatId }, agent };
}

/** Whether the task's agent worked incognito or for an incognito agent, so that nothing is learned from the task. */
export function isIncognitoWork({ memory }: Pick<LearningEngine, 'memory'>, task: Task): boolean {
  return memory.wasIncognito(task.agentId, task.created) || memory.hasIncognitoBrief(task);
}
