import { noTasks, type Tasks } from '#neighbours/tasks.ts';
import type { Engine } from '../index.ts';

/** Gives the engine tasks that are stored and never run. Returns what each was created with. */
export function storeTasks(engine: Engine): Parameters<Tasks['create']>[] {
  const created: Parameters<Tasks['create']>[] = [];
  const tasks: Tasks = {
    ...noTasks(engine),
    create: (...args) => {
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
    },
  };
  Object.assign(engine, { tasks });
  return created;
}
