import type { Engine } from './index.ts';

/**
 * Whether the agent works, waits for somebody, or sleeps. To be called whenever a run of it starts or ends, or a
 * task of it changes.
 */
export function updateAgentStatus(engine: Engine, agentId: string): void {
  const { store, active, tasks } = engine;
  const inChat = [...active].some(
    ([chatId, turn]) => turn.agentId === agentId || store.chat(chatId)?.agentId === agentId,
  );
  const waiting = store.waitingChats(agentId);
  const busy = inChat || store.latestTasks(agentId).some(({ id }) => tasks.running(id));
  const changed = store.setAgentActivity(agentId, waiting, busy);
  engine.setAgentStatus(agentId, waiting.length ? 'waiting' : busy ? 'working' : 'sleeping', changed);
}
