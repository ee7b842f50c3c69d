import type { Engine } from '../index.ts';

/**
 * Whether an agent works or has work waiting. Asked for every agent every minute: first what this process knows,
 * then the database.
 */
export function agentBusy(
  engine: Pick<Engine, 'store' | 'active' | 'starting' | 'queues' | 'tasks'>,
  agentId: string,
): boolean {
  const { store, active, starting, queues, tasks } = engine;
  const turns = [...active.values(), ...starting.values()];
  if (turns.some((turn) => turn.agentId === agentId)) return true;
  // A call has no agent of its own, and what waits in a queue says nothing of itself: their chats do.
  const inChats = turns.length > 0 || queues.size > 0;
  if (
    inChats &&
    store.chatIdsForAgent(agentId).some((id) => active.has(id) || starting.has(id) || queues.has(id))
  ) {
    return true;
  }
  return store.latestTasks(agentId).some(({ id, status }) => status === 'running' || tasks.busy(id));
}
