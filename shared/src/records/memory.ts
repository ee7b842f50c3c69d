import type { Timestamp } from './timestamp.ts';

/**
 * The kinds of facts. A "lesson" is something that an agent has learned from a task, and applies only to that agent.
 */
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

/** The origin of a fact that a person has entered. Stored facts have this value, so it cannot be renamed. */
export const ENTERED_BY_PERSON = 'pelko';

/** The origins of facts. */
export const MEMORY_ENTRY_SOURCES = [ENTERED_BY_PERSON, 'agent', 'harvest', 'remember', 'review'] as const;
export type MemoryEntrySource = (typeof MEMORY_ENTRY_SOURCES)[number];

/** The areas to which a search can be limited. */
export const MEMORY_AREAS = ['all', 'facts', 'chats', 'tasks', 'artifacts', 'project'] as const;
export type MemoryArea = (typeof MEMORY_AREAS)[number];

/** The sources of searchable pieces of text. */
const CHUNK_SOURCES = ['memory_entry', 'message', 'task', 'artifact', 'project_file', 'attachment'] as const;
export type ChunkSource = (typeof CHUNK_SOURCES)[number];

/** A fact with its period of validity. Facts are never overwritten, only replaced by newer ones. */
export interface MemoryEntry {
  id: string;
  scope: MemoryEntryScope;
  agentId: string | null;
  projectId: string | null;
  kind: MemoryEntryKind;
  text: string;
  /** The importance, from 1 to 5. */
  importance: number;
  sourceType: MemoryEntrySource;
  /** The message or task it came from. */
  sourceRef: string | null;
  chatId: string | null;
  validFrom: Timestamp;
  /** The time at which the fact was replaced or forgotten. */
  validUntil: Timestamp | null;
  replacedBy: string | null;
  /** The number of searches that returned the fact. */
  retrievals: number;
  lastRetrieved: Timestamp | null;
  /** The time at which the fact was proposed for a memory file or added to one. */
  promoted: Timestamp | null;
  /** Whether a memory file has the fact now. Set only in answers to the page. */
  inMemoryFile?: boolean;
  /** The principal that can see the fact. Null means shared knowledge of everybody. */
  userId?: string | null;
  /** Set while the owner still has to decide whom a fact of the former shared memory is for. */
  review?: boolean;
  created: Timestamp;
}

/** The data for the profile page "Gelernt" of an agent, as the requesting person may see it. */
export interface LearnedOverview {
  lessons: LearnedLesson[];
  /** How many of the tasks that were checked before delivery passed the first check. */
  firstTry: { passed: number; checked: number };
  /** How many of the finished tasks the person corrected afterwards. */
  corrected: { corrected: number; done: number };
}

export interface LearnedLesson extends MemoryEntry {
  taskTitle: string | null;
  /** The title of the round, if the lesson belongs to one. */
  roundTitle: string | null;
}

export type MemorySearchReason = 'vector' | 'keyword' | 'substring';

export interface MemoryHit {
  chunkId: string;
  sourceType: ChunkSource;
  sourceId: string;
  heading: string;
  /** The whole text of a fact, or an excerpt of any other source. */
  text: string;
  time: Timestamp;
  agentId: string | null;
  projectId: string | null;
  chatId: string | null;
  /** A link inside the app. */
  link: string | null;
  score: number;
  /** The search methods that found the text. Empty if the text is only remotely similar to the question. */
  reasons: MemorySearchReason[];
  /** The fact itself. Missing for other sources. */
  memoryEntry?: MemoryEntry;
}

/** A memory that was used for an answer, stored with the message. */
export interface RecalledMemory {
  chunkId: string;
  sourceType: ChunkSource;
  text: string;
  heading: string;
  time: Timestamp;
  link: string | null;
  /** The id of the fact. Missing for other sources. */
  memoryEntryId?: string;
}

export interface MemoryModel {
  id: string;
  provider: string;
  name: string;
  /** The dimension of its vectors. */
  dim: number;
  status: 'building' | 'active' | 'old';
  /** The share of text pieces that have a vector, from 0 to 1. */
  coverage: number;
  /** The reason why indexing is paused. */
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
  /** The number of vectors of the active model. */
  vectors: number;
  facts: number;
  factsToday: number;
  lastIndexed: Timestamp | null;
  queue: { open: number; dead: number; remainingMin: number | null; lastError: string | null };
  embeddingsPerSec: number;
  /** The duration of the search itself in milliseconds. Null before the first search. */
  search: { p50: number | null; p95: number | null };
  /**
   * The duration of embedding the query in milliseconds, and how often it took too long, so that only the keyword
   * search ran.
   */
  query: { p50: number | null; p95: number | null; timeouts: number; timeoutMs: number };
  /** The progress while a local model server downloads the chosen model. */
  loading: { model: string; percent: number | null; error: string | null } | null;
  /** The number of test questions, or null if there is no gold set file. */
  goldsetCount: number | null;
  weights: MemoryWeights;
  ramMb: number;
  /** Whether facts are extracted from runs automatically. */
  harvest: boolean;
  /** Whether results are checked before delivery (`check`), and lessons are learned after a task (`retro`). */
  learning?: { check: boolean; retro: boolean };
  /** The size class of the index, by its number of vectors. */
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

/** The result of measuring the search with real questions, for which the expected source is known. */
export interface MemoryMeasurement {
  n: number;
  results: Record<'vector' | 'keyword' | 'hybrid', MemoryScore>;
  variants: (MemoryScore & { name: string; weights: MemoryWeights; active: boolean })[];
  /** The questions whose expected source was not among the first five results. */
  failures: {
    question: string;
    expected: string;
    expectedText: string;
    rank: number | null;
    top: { sourceType: ChunkSource; sourceId: string; heading: string; text: string }[];
  }[];
  /** The name of a variant that is better than the current weights in every respect, or null. */
  recommendation: string | null;
  hybridWorseThanVector: boolean;
}

/** A line or fact of the former shared memory. The owner decides whom it is for. */
export interface MemorySplitItem {
  id: string;
  source: 'line' | 'fact';
  text: string;
  /** Only for facts: the name of the agent that it is about. */
  agent?: string | null;
}

/** A fact from another assistant's memory, which is imported only if the person selects it. */
export interface MemoryImportFact {
  text: string;
  scope: 'norv';
  /** Whether the fact is also proposed for the memory file that is included in every run. */
  always?: boolean;
}

export interface MemoryImportResult {
  added: number;
  /** The number of facts that were already known. */
  skipped: number;
  /**
   * How many of the added facts were also written to the memory file. `alwaysTooLong` counts those for which it had no
   * room.
   */
  always: number;
  alwaysTooLong: number;
}
