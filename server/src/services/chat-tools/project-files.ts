/** An agent's changes in a chat's project: the history names the agent, and a folder on a device gets them. */

import { skipDuringOutage } from '#db/outage.ts';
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
  const project = findProject(engine, gate.chatId);
  if (!project) return;
  const takesAll = gate.containerShell && !engine.projects.hasBusyTask(project.id);
  await commitFiles(engine, gate, project.id, takesAll ? undefined : filesIn(project.folder, written));
}

/** Commits these files of a project, or all changes, in the name of the chat's agent. */
export async function commitFiles(
  engine: ChatToolsEngine,
  { agentId, chatId }: ChatGate,
  projectId: string,
  files?: readonly string[],
): Promise<void> {
  const { store, projects } = engine;
  const agent = store.agent(agentId);
  if (!agent) return;
  const commit = await projects.commit(projectId, agent.name, `${agent.name} · im Chat`, files, {
    requestedBy: store.requesterIn(chatId),
  });
  if (!commit) return;
  skipDuringOutage(() => store.audit(agent.id, 'project.commit', projectId, { chatId, commit }));
  engine.emitProject(projectId);
}

/** Brings what a shell has changed in the copy of a folder to its device, and says so in the chat. */
export async function writeBack(
  engine: ChatToolsEngine,
  { chatId, containerShell }: ChatGate,
): Promise<void> {
  const project = containerShell ? findProject(engine, chatId) : null;
  const text = project && !project.writable ? await engine.mirror.afterTurn(project.id, chatId) : null;
  if (text === null) return;
  skipDuringOutage(() =>
    engine.emitMessage(engine.store.addMessage({ chatId, author: 'system', text }), true),
  );
}
