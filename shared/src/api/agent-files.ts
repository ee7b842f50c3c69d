import type { Agent, AgentFiles, HistoryEntry } from '../records/agent.ts';

/**
 * The files with the agents' instructions and memories, and their history. The routes under `/api/norv` are for the
 * files that all agents share.
 */
export interface AgentFileRoutes {
  'GET /api/agents/:id/files': { answer: AgentFiles };
  /** Saves `AGENT.md` or `MEMORY.md`. */
  'PUT /api/agents/:id/files/:file': { body: FileEdit; answer: { agent: Agent; commit: string | null } };
  'GET /api/agents/:id/history': { answer: HistoryEntry[] };
  'GET /api/agents/:id/history/:hash': { answer: CommitDiff };
  /** The names of the other members who have changed the agent's instructions or settings, the latest first. */
  'GET /api/agents/:id/other-editors': { answer: string[] };
  'POST /api/agents/:id/reset': { body: { hash: string }; answer: RestoredVersion };

  /** Saves `NORV.md` or `MEMORY.md`. */
  'PUT /api/norv/files/:file': { body: FileEdit; answer: { commit: string | null } };
  'GET /api/norv/history': { answer: HistoryEntry[] };
  'GET /api/norv/history/:hash': { answer: CommitDiff };
  'POST /api/norv/reset': { body: { hash: string }; answer: RestoredVersion };
}

export interface FileEdit {
  text: string;
  /** The text on which an edit of a memory file is based. The answer is 412 if the file has changed since. */
  read?: string;
}

export interface CommitDiff {
  diff: string;
  /** If the commit changed only the memory: the number of facts in it then and now. */
  memory?: { earlier: number; now: number };
}

/** The result of restoring an earlier version. */
interface RestoredVersion {
  /** The new commit. Null if the files already had this version, or if the commit failed. */
  commit: string | null;
}
