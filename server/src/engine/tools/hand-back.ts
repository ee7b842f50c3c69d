/**
 * Handles results that an agent gets back from a colleague. A result may contain text from strangers, for example from
 * a web page. Everything that the agent then sends out needs a person's approval, even several wake-ups later.
 */

import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import { isCeo } from '@norv/shared/team/people';
import { inertLine } from '#prompts/result-block.ts';
import type { Engine } from '../index.ts';
import type { WakeReason } from '../types.ts';

/** Whether a wake-up handles a colleague's result. Always false for the CEO, which only summarises results. */
export function handBackWake(
  { store, tasks }: Pick<Engine, 'store' | 'tasks'>,
  agent: Agent,
  reason: WakeReason | null,
): boolean {
  if (reason?.kind !== 'commitment' || isCeo(agent.id)) return false;
  const commitment = store.commitment(reason.commitmentId);
  if (!commitment) return false;
  if (store.readHeartbeat(markKey(commitment.id))) return true;
  const task = commitment.taskId ? store.task(commitment.taskId) : null;
  if (!task) return false;
  return task.agentId === agent.id ? tasks.handBackCapped(task.id) : task.delegatedBy === agent.id;
}

/** Marks a new commitment, so that its wake-up also counts as handling a colleague's result. */
export function markHandBack({ store }: Pick<Engine, 'store'>, commitmentId: string): void {
  store.writeHeartbeat(markKey(commitmentId), '1');
}

function markKey(commitmentId: string): string {
  return `commitment:handback:${commitmentId}`;
}

/** Prompt lines that tell the agent how to use the files of a colleague's result. */
export function handBackFiles(
  { tasks }: Pick<Engine, 'tasks'>,
  task: Task,
  files: { name: string; path: string }[],
  colleague: string,
): string[] {
  const by = inertLine(colleague);
  const { usable, others } = tasks.sharedFiles(task, files);
  return [
    ...(usable.length > 0
      ? [
          `Dateien von ${by} mit vollem Pfad — so nimmst du sie in deinem eigenen Auftrag (z. B. als Anhang einer Mail; Anhänge gehen nur in einem Auftrag: leg ihn mit create_task an und nenn den Pfad im Briefing): ${usable.join(', ')}`,
        ]
      : []),
    ...(others.length > 0
      ? [
          `Nicht als Anhang nutzbar (versteckte Dateien oder Sonderzeichen im Namen): ${others.join(', ')} — sag dem Nutzer, wo er sie in ${by}s Chat findet.`,
        ]
      : []),
  ];
}
