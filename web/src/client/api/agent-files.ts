/*
 * Reads and writes the instruction and memory files of one agent or of the shared set, and handles
 * their history. The shared files have routes of their own without an id.
 */
import { get, post, put } from './requests.ts';

/** Calls that take null instead of an agent's id are then about the files that all agents share. */
export const agentFiles = {
  files: (id: string) => get('/api/agents/:id/files', { id }),
  writeFile: (id: string, file: 'AGENT.md' | 'MEMORY.md', text: string, read?: string) =>
    put('/api/agents/:id/files/:file', { id, file }, { text, read }),
  writeNorvFile: (file: 'NORV.md' | 'MEMORY.md', text: string, read?: string) =>
    put('/api/norv/files/:file', { file }, { text, read }),
  // The check is for a truthy id, so an empty string also leads to the shared files.
  history: (id: string | null) => (id ? get('/api/agents/:id/history', { id }) : get('/api/norv/history')),
  diff: (id: string | null, hash: string) =>
    id ? get('/api/agents/:id/history/:hash', { id, hash }) : get('/api/norv/history/:hash', { hash }),
  otherEditors: (id: string) => get('/api/agents/:id/other-editors', { id }),
  reset: (id: string | null, hash: string) =>
    id ? post('/api/agents/:id/reset', { id }, { hash }) : post('/api/norv/reset', { hash }),
};
