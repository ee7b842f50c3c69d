import type { Agent, AgentFiles, HistoryEntry } from '@norv/shared/records/agent';
import { get, post, put } from './untyped-requests.ts';

/** The path for the files of an agent or, without an agent, for the files that all agents share. */
const folder = (agentId: string | null | undefined) => (agentId ? `/api/agents/${agentId}` : '/api/norv');

export const agentFiles = {
  files: (agentId: string) => get<AgentFiles>(`/api/agents/${agentId}/files`),
  /**
   * Saves a file of an agent. `read` is the text on which an edit of a memory file is based: the daemon answers 412 if
   * the file has changed since.
   */
  writeFile: (agentId: string, file: 'AGENT.md' | 'MEMORY.md', text: string, read?: string) =>
    put<{ agent: Agent; commit: string | null }>(`/api/agents/${agentId}/files/${file}`, { text, read }),
  history: (agentId?: string | null) => get<HistoryEntry[]>(`${folder(agentId)}/history`),
  diff: (agentId: string | null | undefined, hash: string) =>
    get<{ diff: string }>(`${folder(agentId)}/history/${hash}`),
  reset: (agentId: string | null | undefined, hash: string) =>
    post<{ commit: string }>(`${folder(agentId)}/reset`, { hash }),
  writeNorvFile: (file: 'NORV.md' | 'MEMORY.md', text: string, read?: string) =>
    put<{ commit: string | null }>(`/api/norv/files/${file}`, { text, read }),
};
