import type { Timestamp } from './timestamp.ts';

/** "lesson" is what an agent learned from a task; it holds for that agent only. */
export const MEMORY_ENTRY_KINDS = [
  'fact',
  'preference',
  'decision',
  'event',
  'commitment',
  'person',
  'lesson',
] as const;
export type MemoryEntryKind = (typeof MEMORY_ENTRY_KINDS)[number];

export const MEMORY_ENTRY_SCOPES = ['norv', 'agent', 'project'] as const;
export type MemoryEntryScope = (typeof MEMORY_ENTRY_SCOPES)[number];

/** Who put a fact in; "pelko" is the stored value for the person. */
export const MEMORY_ENTRY_SOURCES = ['pelko', 'agent', 'harvest', 'remember', 'review'] as const;
export type MemoryEntrySource = (typeof MEMORY_ENTRY_SOURCES)[number];

/** What a search covers. */
export const MEMORY_AREAS = ['all', 'facts', 'chats', 'tasks', 'artifacts', 'project'] as const;
export type MemoryArea = (typeof MEMORY_AREAS)[number];

/** What a searchable piece of text comes from. */
export const CHUNK_SOURCES = [
  'memory_entry',
  'message',
  'task',
  'artifact',
  'project_file',
  'attachment',
] as const;
export type ChunkSource = (typeof CHUNK_SOURCES)[number];

/** A dated fact. It is never overwritten: a newer one replaces it. */
export interface MemoryEntry {
  id: string;
  scope: MemoryEntryScope;
  agentId: string | null;
  projectId: string | null;
  kind: MemoryEntryKind;
  text: string;
  /** 1 to 5. */
  importance: number;
  sourceType: MemoryEntrySource;
  /** The message or task it came from. */
  sourceRef: string | null;
  chatId: string | null;
  validFrom: Timestamp;
  /** Set when it was replaced or forgotten. */
  validUntil: Timestamp | null;
  replacedBy: string | null;
  /** How often a search used it. */
  retrievals: number;
  lastRetrieved: Timestamp | null;
  /** When it was proposed for, or taken into, a memory file. */
  promoted: Timestamp | null;
  /** The principal that alone sees it; null is shared knowledge of the workforce. */
  userId?: string | null;
  /** Waits for the assistant that splits the owner's former shared memory. */
  review?: boolean;
  created: Timestamp;
}

/** The profile page "Gelernt" of an agent, for the asking person. */
export interface LearnedOverview {
  lessons: LearnedLesson[];
  /** Of the tasks checked before delivery, how many passed at the first try. */
  firstTry: { passed: number; checked: number };
  /** Of the finished tasks, how many the person corrected afterwards. */
  corrected: { corrected: number; done: number };
}

export interface LearnedLesson extends MemoryEntry {
  taskTitle: string | null;
  /** Only for a lesson that belongs to a round. */
  roundTitle: string | null;
}

export type MemorySearchReason = 'vector' | 'keyword' | 'substring';

export interface MemoryHit {
  chunkId: string;
  sourceType: ChunkSource;
  sourceId: string;
  heading: string;
  /** A fact's whole text, else an excerpt. */
  text: string;
  time: Timestamp;
  agentId: string | null;
  projectId: string | null;
  chatId: string | null;
  /** A link inside the app. */
  link: string | null;
  score: number;
  /** Which of the searches found it. */
  reasons: MemorySearchReason[];
  /** Only for facts. */
  memoryEntry?: MemoryEntry;
}

/** A memory that went into an answer, kept with the message. */
export interface RecalledMemory {
  chunkId: string;
  sourceType: ChunkSource;
  text: string;
  heading: string;
  time: Timestamp;
  link: string | null;
  /** Only for facts. */
  memoryEntryId?: string;
}

export interface MemoryModel {
  id: string;
  provider: string;
  name: string;
  /** Dimension of its vectors. */
  dim: number;
  status: 'building' | 'active' | 'old';
  /** Share of the pieces that have a vector, 0 to 1. */
  coverage: number;
  /** Why it pauses. */
  hint?: string | null;
}

export interface MemoryWeights {
  vector: number;
  keyword: number;
  substring: number;
  substringOnlyFallback: boolean;
}

/** The state of the memory index. */
export interface MemoryStatus {
  /** "auto", or provider and model name joined by a colon. */
  choice: string;
  options: { choice: string; name: string; recommended: boolean }[];
  models: MemoryModel[];
  embedder: { ok: boolean; hint: string | null };
  chunks: number;
  /** Of the active model. */
  vectors: number;
  facts: number;
  factsToday: number;
  lastIndexed: Timestamp | null;
  queue: { open: number; dead: number; remainingMin: number | null; lastError: string | null };
  embeddingsPerSec: number;
  /** Milliseconds of the search alone; null before the first one. */
  search: { p50: number | null; p95: number | null };
  /** Milliseconds for embedding the query, and how often only the keyword search ran because of it. */
  query: { p50: number | null; p95: number | null; timeouts: number; timeoutMs: number };
  /** A local model server is loading a chosen model. */
  loading: { model: string; percent: number | null; error: string | null } | null;
  /** Null without a gold set file. */
  goldsetCount: number | null;
  weights: MemoryWeights;
  ramMb: number;
  /** Facts are taken from runs by themselves. */
  harvest: boolean;
  /** The check before delivery, and lessons after the task. */
  learning?: { check: boolean; retro: boolean };
  /** Size class by number of vectors. */
  tier: 'S1' | 'S2' | 'S3';
  hint: string | null;
  /** The last measurement. */
  goldset: { recall5: number; mrr: number; time: Timestamp } | null;
}

export interface MemoryScore {
  /** Recall at five. */
  recall5: number;
  /** Mean reciprocal rank. */
  mrr: number;
}

/** A measurement against real questions with their expected source. */
export interface MemoryMeasurement {
  n: number;
  results: Record<'vector' | 'keyword' | 'hybrid', MemoryScore>;
  variants: (MemoryScore & { name: string; weights: MemoryWeights; active: boolean })[];
  /** Questions whose source was not among the first five. */
  failures: {
    question: string;
    expected: string;
    expectedText: string;
    rank: number | null;
    top: { sourceType: ChunkSource; sourceId: string; heading: string; text: string }[];
  }[];
  /** A variant that is strictly better than the one in use. */
  recommendation: string | null;
  hybridWorseThanVector: boolean;
}

/** A line of the former shared memory, or a fact, about which the owner decides whom it is for. */
export interface MemorySplitItem {
  id: string;
  source: 'line' | 'fact';
  text: string;
  /** Only for facts: the name of the agent that it is about. */
  agent?: string | null;
}

/** A fact from another assistant's memory, taken over only when the person ticks it. */
export interface MemoryImportFact {
  text: string;
  scope: 'norv';
  /** Proposed also for the memory file that stands in every run. */
  always?: boolean;
}

export interface MemoryImportResult {
  added: number;
  /** Already known. */
  skipped: number;
  /** Of the added ones, taken into the memory file, and those that no longer fitted into it. */
  always: number;
  alwaysTooLong: number;
}
