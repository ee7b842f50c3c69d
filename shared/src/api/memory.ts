import type {
  LearnedOverview,
  MemoryArea,
  MemoryEntry,
  MemoryEntryKind,
  MemoryEntryScope,
  MemoryHit,
  MemoryImportFact,
  MemoryImportResult,
  MemoryMeasurement,
  MemorySplitItem,
  MemoryStatus,
  MemoryWeights,
} from '../records/memory.ts';
import type { FileEdit } from './agent-files.ts';
import type { Done } from './answers.ts';

/** The long-term memory: facts, the archive, people's own memory, and what agents have learned from tasks. */
export interface MemoryRoutes {
  'GET /api/memory/search': { query: MemoryQuery; answer: MemoryHit[] };
  /** Deletes a piece of text from the archive, and the fact if the text is one. */
  'DELETE /api/memory/chunks/:id': { answer: Done & FactEnd };

  'GET /api/memory/status': { answer: MemoryStatus };
  'PUT /api/memory/settings': { body: MemorySettings; answer: MemoryStatus };
  'POST /api/memory/rebuild': { answer: MemoryStatus };
  /** Tries again to index the texts for which that has failed too often. */
  'POST /api/memory/retry-dead': { answer: MemoryStatus };
  'POST /api/memory/measure': { answer: MemoryMeasurement };
  /** Has a model write the questions with which the search is measured. */
  'POST /api/memory/goldset/generate': {
    body: { overwrite: boolean };
    answer: { count: number; path: string };
  };

  'GET /api/agents/:id/learned': { answer: LearnedOverview };

  /** The memory file about the requesting person. */
  'GET /api/me/memory': { answer: { text: string } };
  'PUT /api/me/memory': { body: FileEdit; answer: { text: string } };
  /** The facts that belong to the requesting person, without lessons. */
  'GET /api/me/facts': { answer: MemoryEntry[] };

  /** The lines and facts of the former shared memory. The owner decides once whom each of them is for. */
  'GET /api/memory/split': { answer: { pending: boolean; items: MemorySplitItem[] } };
  /** `shared` has the ids of the items that apply to everybody. All others become the owner's own. */
  'POST /api/memory/split': { body: { shared: string[] }; answer: { shared: number; private: number } };

  /** Extracts facts from the exported memory of another assistant. Without a model, these are only its raw lines. */
  'POST /api/memory/import/extract': {
    body: { text: string };
    answer: { facts: MemoryImportFact[]; fromModel: boolean };
  };
  'POST /api/memory/import/apply': { body: { facts: MemoryImportFact[] }; answer: MemoryImportResult };

  'GET /api/memory/facts': { query: FactQuery; answer: MemoryEntry[] };
  'POST /api/memory/facts': { body: NewFact; answer: MemoryEntry };
  /** The fact with all its versions, oldest first. */
  'GET /api/memory/facts/:id': { answer: { fact: MemoryEntry; chain: MemoryEntry[] } };
  /** Ends a fact's validity. `text` is the correction, which becomes a new fact. */
  'POST /api/memory/facts/:id/mark-wrong': {
    body: { text?: string };
    answer: { old: MemoryEntry; added: MemoryEntry | null } & FactEnd;
  };
  /** Adds the fact to a memory file. */
  'POST /api/memory/facts/:id/memory': { answer: { commit: string | null } };
  'DELETE /api/memory/facts/:id': { answer: Done & FactEnd };
}

/** The end of a fact, which also removes the line of a memory file that says the same. */
export interface FactEnd {
  /** Tells the person that a longer line still contains the sentence. */
  note?: string;
}

/** The number of facts in an answer, which has the newest ones. */
export const FACTS_PER_ANSWER = 500;

export interface FactQuery {
  /** The ids of an agent and a project. */
  agent?: string;
  project?: string;
  kind?: MemoryEntryKind;
  scope?: MemoryEntryScope;
  /** Includes facts that were replaced by newer ones. */
  old?: boolean;
}

export interface MemoryQuery extends Omit<FactQuery, 'scope'> {
  /** The text to search for. */
  q: string;
  area?: MemoryArea;
  /** The first and last day or time. */
  from?: string;
  until?: string;
  /** The maximum number of hits. */
  k?: number;
}

export interface NewFact {
  text: string;
  scope?: MemoryEntryScope;
  agentId?: string | null;
  projectId?: string | null;
  kind?: MemoryEntryKind;
  importance?: number;
  /** Shares the fact with all people. Only the owner may do that. */
  shared?: boolean;
}

export interface MemorySettings {
  model?: string;
  harvest?: boolean;
  /** `check` reviews results before they are delivered, and `retro` learns lessons from them afterwards. */
  check?: boolean;
  retro?: boolean;
  /** The weights of the search. Null restores the defaults. */
  weights?: MemoryWeights | null;
}
