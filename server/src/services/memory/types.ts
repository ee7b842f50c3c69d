import type {
  ChunkSource,
  MemoryArea,
  MemoryEntryKind,
  MemoryEntryScope,
  MemoryEntrySource,
  MemoryWeights,
} from '@norv/shared/records/memory';
import type { Engine } from '#engine/index.ts';
import type { Embedder } from './vectors/embedder.ts';

/** The part of the engine that the memory's files use. */
export type MemoryEngine = Pick<
  Engine,
  | 'store'
  | 'emit'
  | 'workspaceId'
  | 'now'
  | 'daemonOptions'
  | 'runtime'
  | 'config'
  | 'settings'
  | 'projects'
  | 'tasks'
  | 'artifacts'
  | 'speech'
  | 'harnessOrder'
  | 'groups'
  | 'learning'
  | 'norvRemaining'
  | 'redactor'
  | 'vault'
>;

/** The part of the engine that learning uses. */
export type LearningEngine = MemoryEngine &
  Pick<Engine, 'memory' | 'missions' | 'ownChatText' | 'runningCalls' | 'skills'>;

/** Settings for tests. The daemon passes none. */
export interface MemoryConfig {
  /** The embedding model, in place of the chosen one. Null searches by words alone. */
  embedder?: Embedder | null;
  /** How long an agent's conversation must be quiet before facts are taken from it. */
  harvestQuietMs?: number;
  /** Whether facts are taken from conversations if the owner has not decided. */
  harvest?: boolean;
  /** How long a search waits for the vector of its question. */
  requestTimeoutMs?: number;
  /** How long the archive must have received no new chunk before older ones get their vectors. */
  backfillAfterMs?: number;
}

/**
 * The in-memory record of a chunk, with which a search filters thousands of chunks without the database. Only
 * `ChunkMap` may change it.
 */
export interface ChunkMeta {
  id: string;
  rowid: number;
  sourceType: ChunkSource;
  sourceId: string;
  agentId: string | null;
  projectId: string | null;
  chatId: string | null;
  time: string;
  /** False for a chunk that is found by its words only. */
  embed: boolean;
  /** Set when the chunk is added to the map. Tells a search which chunks are newer than itself. */
  serial?: number;
  /** Only for the chunk of a fact. */
  fact: FactMeta | null;
}

export interface FactMeta {
  valid: boolean;
  importance: number;
  scope: MemoryEntryScope;
  source: MemoryEntrySource;
  kind: MemoryEntryKind;
  /** The person or round whose own memory has the fact. Null for facts of an agent or project, and for shared facts. */
  userId: string | null;
}

/** The agent, projects and chat for which a run searches. */
export interface MemoryScope {
  agentId: string;
  /** The run's project and all above it, the topmost first. */
  projectIds: string[];
  chatId: string | null;
  /** The principal: a person, or in a round the round's chat. */
  userId: string | null;
}

/** The conditions that each single chunk has to meet. */
export interface ChunkFilter {
  scope?: MemoryScope;
  area?: MemoryArea;
  /** ISO times, both included. */
  from?: string;
  until?: string;
  agentId?: string;
  projectId?: string;
  kind?: MemoryEntryKind;
  /** Superseded facts too. */
  withOld?: boolean;
  /** The searching person; takes precedence over the scope's principal. */
  userId?: string;
}

export interface SearchOptions extends ChunkFilter {
  /** How many hits, 1 to 20. */
  k?: number;
  /**
   * The most tokens that the texts of all hits may have. With a budget, the hits have whole texts instead of excerpts.
   */
  budget?: number;
  /** Whether to leave a chunk out. */
  exclude?: (chunk: ChunkMeta) => boolean;
  mode?: 'hybrid' | 'vector' | 'keyword';
  /** Counts as a use of the facts that were found, which may propose them for a memory file. */
  count?: boolean;
  weights?: MemoryWeights;
  relevantOnly?: boolean;
}

/**
 * The order in which chunks get their vectors: 1 for new turns, tasks and artifacts, 2 for facts, 3 for sources that a
 * back-fill adds.
 */
export type ChunkPriority = 1 | 2 | 3;

export interface FactFilter {
  /** Only what this person may see. */
  userId?: string;
  /** Only what belongs to exactly this person or round. */
  owner?: string;
  agentId?: string;
  projectId?: string;
  kind?: MemoryEntryKind;
  scope?: MemoryEntryScope;
  withOld?: boolean;
  limit?: number;
}

export interface NewFact {
  scope: MemoryEntryScope;
  /** The person or round whose own memory gets the fact; null or absent for the memory that `scope` names. */
  userId?: string | null;
  agentId?: string | null;
  projectId?: string | null;
  kind: MemoryEntryKind;
  text: string;
  importance?: number;
  sourceType: MemoryEntrySource;
  sourceRef?: string | null;
  chatId?: string | null;
  /** The fact that this one supersedes. */
  replaces?: string | null;
  validFrom?: string;
  /** Refused with 404 if this person doesn't see the agent. */
  viewer?: string;
}
