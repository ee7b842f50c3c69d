import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import { patch, post, remove } from './untyped-requests.ts';

export const agents = {
  updateAgent: (agentId: string, changes: Partial<Agent>) => patch<Agent>(`/api/agents/${agentId}`, changes),
  deleteAgent: (agentId: string) => remove<{ ok: true; archive: string }>(`/api/agents/${agentId}`),
  /** Describes the first agent. The promise resolves when the reception has created it. */
  onboarding: (text: string) => post<{ agent: Agent; chat: Chat }>('/api/onboarding', { text }),
};
