/**
 * Handles results that an agent gets back from a colleague. A result may contain text from strangers, for example from
 * a web page. Everything that the agent then sends out needs a person's approval, even several wake-ups later.
 */

import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Task } from '@norv/shared/records/task';
import { isCeo } from '@norv/shared/team/people';
import { statInside } from '#base/safe-fs/index.ts';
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

/** The files of a task's result, divided by whether other agents can use them. */
export interface SharedFiles {
  /** Full paths that other agents can read. */
  usable: string[];
  /** The names of the other files: they are in the task's own folder in a project, or have special characters. */
  others: string[];
}

/** Divides the result's files. The colleague chose their names and paths, so they must be made safe for a prompt. */
export function sharedFiles(
  { tasks }: Pick<Engine, 'tasks'>,
  task: Task,
  files: readonly { name: string; path: string }[],
): SharedFiles {
  const shared: SharedFiles = { usable: [], others: [] };
  if (!task.agentId) return shared;
  const folder = tasks.base(task.agentId, task.id);
  const anchor = tasks.mountRoot(task.agentId, folder) ?? folder;
  for (const { name, path } of files) {
    const parts = path.split(/[/\\]/);
    const base = parts.findLast((part) => part !== '') ?? name;
    // In a project, the task's own folder is hidden and other agents can't read it. Use the copy in `results` instead.
    const hidden = parts.some((part) => part.startsWith('.'));
    const place = join(folder, ...(hidden ? ['results', base] : [path]));
    const readable = inertLine(path) === path && (!hidden || statInside(place, folder, anchor)?.isFile());
    if (readable) shared.usable.push(place);
    else shared.others.push(inertLine(base));
  }
  return shared;
}

/** Prompt lines that tell the agent how to use the files of a colleague's result. */
export function handBackFiles(
  engine: Pick<Engine, 'tasks'>,
  task: Task,
  files: { name: string; path: string }[],
  colleague: string,
): string[] {
  const by = inertLine(colleague);
  const { usable, others } = sharedFiles(engine, task, files);
  return [
    ...(usable.length > 0
      ? [
          `Dateien von ${by} mit vollem Pfad — so nimmst du sie in deinem eigenen Auftrag (z. B. als Anhang einer Mail; Anhänge gehen nur in einem Auftrag: leg ihn mit create_task an und nenn den Pfad im Briefing): ${usable.join(', ')}`,
        ]
      : []),
    ...(others.length > 0
      ? [
          `Nicht als Anhang nutzbar (liegen in ${by}s Laufordner im Projekt oder haben Sonderzeichen im Namen): ${others.join(', ')} — sag dem Nutzer, wo er sie in ${by}s Chat findet.`,
        ]
      : []),
  ];
}
