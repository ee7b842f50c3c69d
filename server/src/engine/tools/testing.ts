import type { Tasks } from '#services/tasks/index.ts';
import type { Engine } from '../index.ts';

/** Makes the engine store new tasks without running them. Returns the arguments that each was created with. */
export function storeTasks(engine: Engine): Parameters<Tasks['create']>[] {
  const created: Parameters<Tasks['create']>[] = [];
  engine.tasks.create = (...args) => {
    created.push(args);
    const [agent, chatId, { title = '', description = '' }, fromMessage, , delegation] = args;
    return engine.store.createTask({
      workspaceId: agent.workspaceId,
      title,
      description,
      agentId: agent.id,
      chatId,
      createdFromMessage: fromMessage,
      delegatedBy: delegation?.by,
    });
  };
  return created;
}
