/*
 * Changes and deletes agents, asks what would be lost with one, and ends its computer use; each
 * call names the agent by id.
 */
import type { AgentChanges } from '@norv/shared/api/agents';
import { get, patch, remove } from './requests.ts';

export const agents = {
  updateAgent: (id: string, changes: AgentChanges) => patch('/api/agents/:id', { id }, changes),
  stopComputerUse: (id: string) => remove('/api/agents/:id/computer-use', { id }),
  agentLosses: (id: string) => get('/api/agents/:id/losses', { id }),
  deleteAgent: (id: string) => remove('/api/agents/:id', { id }),
};
