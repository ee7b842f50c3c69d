import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import type { AgentGrant } from '@norv/shared/records/approval';
import type { AccessScope, AgentTools } from '@norv/shared/records/apps';
import type { ArtifactScheduleRef } from '@norv/shared/records/artifact';
import type { LearnedOverview } from '@norv/shared/records/memory';
import type { Commitment, Routine } from '@norv/shared/records/routine';
import type { Screen } from '@norv/shared/records/task';
import type { AgentVoice } from '@norv/shared/voice';
import { type Done, get, patch, post, put, remove } from './requests.ts';

/** When an agent looks for work by itself, and what it has promised. */
export interface AgentHeartbeat {
  /** "off" without one. */
  schedule: string;
  last: string | null;
  next: string | null;
  paused: boolean;
  commitments: Commitment[];
}

/** The folder of an agent, or without one the files that all share. */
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
  /** `read` is the text that an edit of a memory was made from: refused with 412 when the file has another one by now. */
  writeFile: (agentId: string, file: 'AGENT.md' | 'MEMORY.md', text: string, read?: string) =>
    put<{ agent: Agent; commit: string | null }>(`/api/agents/${agentId}/files/${file}`, { text, read }),
  agentTools: (agentId: string) => get<AgentTools>(`/api/agents/${agentId}/tools`),
  /** Null switches the app off for the agent. */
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
