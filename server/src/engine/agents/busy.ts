import type { Engine } from '../index.ts';

/** The heartbeat asks this for every agent once a minute, so the in-memory state is checked before the database. */
export function agentBusy(
  engine: Pick<Engine, 'store' | 'active' | 'starting' | 'queues' | 'tasks'>,
  agentId: string,
): boolean {
  const { store, active, starting, queues, tasks } = engine;
  const turns = [...active.values(), ...starting.values()];
  if (turns.some((turn) => turn.agentId === agentId)) return true;
  // Turns of calls and queued jobs do not name their agent, so look for the agent's chats among them.
  const inChats = turns.length > 0 || queues.size > 0;
  if (
    inChats &&
    store.chatIdsForAgent(agentId).some((id) => active.has(id) || starting.has(id) || queues.has(id))
  ) {
    return true;
  }
  return store.latestTasks(agentId).some(({ id, status }) => status === 'running' || tasks.busy(id));
}
