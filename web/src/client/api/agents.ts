import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import type { AgentGrant } from '@norv/shared/records/approval';
import type { AccessScope, AgentTools } from '@norv/shared/records/apps';
import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { LearnedOverview } from '@norv/shared/records/memory';
import type { Commitment, Routine } from '@norv/shared/records/routine';
import type { Screen } from '@norv/shared/records/task';
import type { AgentVoice } from '@norv/shared/voice';
import { type Done, get, patch, post, put, remove } from './requests.ts';

/** An agent's regular check-ins and its open commitments. */
export interface AgentHeartbeat {
  /** The schedule of the check-ins, or "off". */
  schedule: string;
  last: string | null;
  next: string | null;
  paused: boolean;
  commitments: Commitment[];
}

/** The path for the files of an agent or, without an agent, for the files that all agents share. */
const folder = (agentId: string | null | undefined) => (agentId ? `/api/agents/${agentId}` : '/api/norv');

export const agents = {
  updateAgent: (agentId: string, changes: Partial<Agent>) => patch<Agent>(`/api/agents/${agentId}`, changes),
  deleteAgent: (agentId: string) => remove<{ ok: true; archive: string }>(`/api/agents/${agentId}`),
  agentVoice: (agentId: string) => get<AgentVoice>(`/api/agents/${agentId}/voice`),
  setAgentVoice: (agentId: string, voice: object) =>
    put<{ commit: string | null }>(`/api/agents/${agentId}/voice`, voice),
  grants: (agentId: string) => get<AgentGrant[]>(`/api/agents/${agentId}/grants`),
  removeGrant: (agentId: string, key: string) => remove<Done>(`/api/agents/${agentId}/grants`, { key }),
  heartbeat: (agentId: string) => get<AgentHeartbeat>(`/api/agents/${agentId}/heartbeat`),
  learned: (agentId: string) => get<LearnedOverview>(`/api/agents/${agentId}/learned`),
  screensAgent: (agentId: string) => get<Screen[]>(`/api/agents/${agentId}/screens`),
  routines: (agentId: string) => get<Routine[]>(`/api/agents/${agentId}/routines`),
  artifactSchedules: (agentId: string) =>
    get<ArtifactScheduleRef[]>(`/api/agents/${agentId}/artifact-schedules`),
  files: (agentId: string) => get<AgentFiles>(`/api/agents/${agentId}/files`),
  /**
   * Saves a file of an agent. `read` is the text on which an edit of a memory file is based: the daemon answers 412 if
   * the file has changed since.
   */
  writeFile: (agentId: string, file: 'AGENT.md' | 'MEMORY.md', text: string, read?: string) =>
    put<{ agent: Agent; commit: string | null }>(`/api/agents/${agentId}/files/${file}`, { text, read }),
  agentTools: (agentId: string) => get<AgentTools>(`/api/agents/${agentId}/tools`),
  /** Sets the agent's access to an app; null removes it. */
  agentApp: (agentId: string, connectionId: string, scope: AccessScope | null) =>
    put<AgentTools>(`/api/agents/${agentId}/apps/${connectionId}`, { scope }),
  agentSkill: (agentId: string, skillId: string, active: boolean) =>
    put<AgentTools>(`/api/agents/${agentId}/skills/${skillId}`, { active }),

  history: (agentId?: string | null) => get<HistoryEntry[]>(`${folder(agentId)}/history`),
  diff: (agentId: string | null | undefined, hash: string) =>
    get<{ diff: string }>(`${folder(agentId)}/history/${hash}`),
  reset: (agentId: string | null | undefined, hash: string) =>
    post<{ commit: string }>(`${folder(agentId)}/reset`, { hash }),
  writeNorvFile: (file: 'NORV.md' | 'MEMORY.md', text: string, read?: string) =>
    put<{ commit: string | null }>(`/api/norv/files/${file}`, { text, read }),
};
