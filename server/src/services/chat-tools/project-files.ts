/** The history of a project's files names the agent that has changed them in a chat. */

import { filesIn } from '#services/projects/written-files.ts';
import { type ChatGate, type ChatToolsEngine, findProject } from './gate.ts';

/**
 * Commits the changes of a turn in the chat's project. An agent without a shell changes only the files that it writes
 * with its file tools. While a task works in the project, only those are committed as well, because the other changes
 * may be the task's.
 */
export async function commitProject(
  engine: ChatToolsEngine,
  gate: ChatGate,
  written: readonly string[],
): Promise<void> {
  const { store, projects } = engine;
  const project = findProject(engine, gate.chatId);
  const agent = store.agent(gate.agentId);
  if (!project || !agent) return;
  const files =
    gate.containerShell && !projects.hasBusyTask(project.id) ? undefined : filesIn(project.folder, written);
  const commit = await projects.commit(project.id, agent.name, `${agent.name} · im Chat`, files, {
    requestedBy: store.requesterIn(gate.chatId),
  });
  if (!commit) return;
  store.audit(agent.id, 'project.commit', project.id, { chatId: gate.chatId, commit });
  engine.emitProject(project.id);
}
