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
} from '@norv/shared/records/memory';
import { searchQuery } from '../http.ts';
import { type Done, get, post, put, remove } from './untyped-requests.ts';

export type MemorySearch = {
  area?: MemoryArea;
  agent?: string;
  project?: string;
  kind?: MemoryEntryKind;
  from?: string;
  until?: string;
  /** Includes facts that were replaced by newer ones. */
  old?: boolean;
  k?: number;
};

export type FactFilter = {
  agent?: string;
  project?: string;
  kind?: MemoryEntryKind;
  scope?: MemoryEntryScope;
  old?: boolean;
};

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
}

export const memory = {
  myMemory: () => get<{ text: string }>('/api/me/memory'),
  /** For `read`, see `writeFile` in `agents.ts`. */
  saveMyMemory: (text: string, read?: string) => put<{ text: string }>('/api/me/memory', { text, read }),
  myFacts: () => get<MemoryEntry[]>('/api/me/facts'),
  /** Extracts facts from the exported memory of another assistant. Without a model, these are only its raw lines. */
  extractMemoryImport: (text: string) =>
    post<{ facts: MemoryImportFact[]; fromModel: boolean }>('/api/memory/import/extract', { text }),
  applyMemoryImport: (facts: MemoryImportFact[]) =>
    post<MemoryImportResult>('/api/memory/import/apply', { facts }),
  memorySplit: () => get<{ pending: boolean; items: MemorySplitItem[] }>('/api/memory/split'),
  applyMemorySplit: (shared: string[]) =>
    post<{ shared: number; private: number }>('/api/memory/split', { shared }),
  memoryStatus: () => get<MemoryStatus>('/api/memory/status'),
  configureMemory: (changes: MemorySettings) => put<MemoryStatus>('/api/memory/settings', changes),
  /** Sets the weights of the search; null restores the defaults. */
  setMemoryWeights: (weights: MemoryWeights | null) => put<MemoryStatus>('/api/memory/settings', { weights }),
  rebuildMemory: () => post<MemoryStatus>('/api/memory/rebuild', {}),
  retryDeadMemory: () => post<MemoryStatus>('/api/memory/retry-dead', {}),
  generateMemoryGoldset: (overwrite: boolean) =>
    post<{ count: number; path: string }>('/api/memory/goldset/generate', { overwrite }),
  measureMemory: () => post<MemoryMeasurement>('/api/memory/measure', {}),
  searchMemory: (text: string, options: MemorySearch = {}) =>
    get<MemoryHit[]>(`/api/memory/search?${searchQuery({ q: text, ...options })}`),
  facts: (filter: FactFilter = {}) => get<MemoryEntry[]>(`/api/memory/facts?${searchQuery(filter)}`),
  /** Returns a fact with the chain of older and newer facts that replaced each other. */
  fact: (factId: string) => get<{ fact: MemoryEntry; chain: MemoryEntry[] }>(`/api/memory/facts/${factId}`),
  createFact: (fact: NewFact) => post<MemoryEntry>('/api/memory/facts', fact),
  markFactWrong: (factId: string, text?: string) =>
    post<{ old: MemoryEntry; added: MemoryEntry | null }>(`/api/memory/facts/${factId}/mark-wrong`, {
      text,
    }),
  writeFactToMemory: (factId: string) =>
    post<{ commit: string | null }>(`/api/memory/facts/${factId}/memory`, {}),
  forgetFact: (factId: string) => remove<Done>(`/api/memory/facts/${factId}`),
  forgetChunk: (chunkId: string) => remove<Done>(`/api/memory/chunks/${chunkId}`),
  learned: (agentId: string) => get<LearnedOverview>(`/api/agents/${agentId}/learned`),
};
