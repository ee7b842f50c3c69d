import type { Agent } from '@norv/shared/records/agent';
import { skipDuringOutage } from '#db/outage.ts';
import type { Engine } from '#engine/index.ts';

/** Commits a task's changes in its project, or only those of `files`, in the name of the agent. */
export async function commitTaskFiles(
  engine: Pick<Engine, 'emitProject' | 'projects' | 'store'>,
  agent: Pick<Agent, 'id' | 'name'>,
  { taskId, projectId }: { taskId: string; projectId: string },
  note: string,
  files?: readonly string[],
): Promise<void> {
  // All agents can read the repository, so the page adds the title for those who may see it.
  const message = `${agent.name} · ${taskId}${note}\n\nAuftrag ${taskId}`;
  const commit = await engine.projects.commit(projectId, agent.name, message, files);
  if (!commit) return;
  skipDuringOutage(() => engine.store.audit(agent.id, 'project.commit', projectId, { taskId, commit }));
  engine.emitProject(projectId);
}
