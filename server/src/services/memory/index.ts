/**
 * The long-term memory: an archive of what was said and done, and facts drawn from it.
 *
 * Chat turns, finished tasks and artifacts are cut into chunks (`archive/`), which a search finds by their words and by
 * their vectors (`vectors/`, `search/`). Facts (`facts/`) belong to a person, to a round, or with no owner to the whole
 * workforce. Each has one chunk. The harvest (`harvest/`) takes new facts from conversations.
 *
 * Guarantees:
 * - A search returns only chunks that the searcher may see (`visibility.ts`).
 * - The record in `chunks` follows each committed change of the table in the same step.
 * - Facts are never edited, only superseded, and outlive the database in `memory/facts.jsonl`.
 */

import { join } from 'node:path';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type {
  ChunkSource,
  MemoryEntry,
  MemoryHit,
  MemoryMeasurement,
  MemoryStatus,
  MemoryWeights,
  RecalledMemory,
} from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { missing, notFound } from '#neighbours/missing.ts';
import { ChunkMap } from './archive/chunk-map.ts';
import { Harvest } from './harvest/index.ts';
import { MemoryImport } from './import.ts';
import { Search } from './search/index.ts';
import type {
  ChunkFilter,
  ChunkMeta,
  FactFilter,
  MemoryConfig,
  MemoryEngine,
  MemoryScope,
  NewFact,
  SearchOptions,
} from './types.ts';
import { Vectors } from './vectors/index.ts';

const HARVEST_QUIET_MS = 120_000;

export class Memory {
  /** The folder with the facts file and the goldset. */
  readonly root: string;
  /** The records of all chunks. Complete only after `loaded`. */
  readonly chunks: ChunkMap;
  readonly vectors: Vectors;
  readonly finder: Search;
  readonly harvest: Harvest;
  readonly imports: MemoryImport;
  readonly config: MemoryConfig;

  constructor(engine: MemoryEngine, config: MemoryConfig = {}) {
    this.config = config;
    this.root = join(engine.cfg.dataDir, 'memory');
    this.chunks = new ChunkMap(engine.store, engine.workspaceId);
    this.vectors = new Vectors(engine, this);
    this.finder = new Search(engine, this);
    this.harvest = new Harvest(engine, this, { quietMs: config.harvestQuietMs ?? HARVEST_QUIET_MS });
    this.imports = new MemoryImport(engine, this);
  }

  // Start, stop and settings

  /** Restores lost facts and starts the maintenance. The chunks are loaded later, see `loaded`. */
  init(): void {}

  /** Resolves when all chunks and vectors are in memory. The first call starts loading them. */
  async loaded(): Promise<void> {}

  stop(): void {}

  /** Resolves when the background work is done. */
  async idle(): Promise<void> {}

  status(): MemoryStatus {
    return EMPTY_STATUS;
  }

  /** The owner's settings. The values come as they were sent. */
  configure(_settings: { model?: string; harvest?: boolean; weights?: unknown }): MemoryStatus {
    return missing('Gedächtnis-Einstellungen');
  }

  /** Whether facts are taken from conversations. */
  get harvestOn(): boolean {
    return false;
  }

  /** The weights of the three lists of a search. */
  get weights(): MemoryWeights {
    return DEFAULT_WEIGHTS;
  }

  /** The chosen embedding model: "auto", or a provider, a colon and a name. */
  get choice(): string {
    return 'auto';
  }

  // Recall

  /** What an agent may remember in this chat. */
  scopeFor(agentId: string, chat: Chat | null, _projectId?: string | null): MemoryScope {
    return { agentId, projectIds: [], chatId: chat?.id ?? null, userId: null };
  }

  /** The block `<memories>` for a run; null when nothing fits. */
  async block(
    _query: string,
    _scope: MemoryScope,
    _alreadyApplied?: ReadonlySet<string>,
  ): Promise<{ text: string; used: RecalledMemory[] } | null> {
    return null;
  }

  /** The chunks that this session of the chat has read already. */
  applied(_chatId: string, _sessionRef: string | null): Set<string> {
    return new Set();
  }

  rememberApplied(_chatId: string, _sessionRef: string | null, _chunkIds: string[]): void {}

  /** The tool `recall`. */
  tool(_agent: Agent, _where: { chat: Chat | null; projectId?: string | null }): McpToolDef[] {
    return [];
  }

  /** The best hits for a question among what the searcher may see. */
  search(question: string, options: SearchOptions): Promise<MemoryHit[]> {
    return this.finder.find(question, options);
  }

  /** Returns a test of whether a search may find a chunk. Make a new one per search: it caches what it asks. */
  filter(_options: ChunkFilter): (chunk: ChunkMeta) => boolean {
    return () => false;
  }

  // The archive

  /** Keeps a chat turn. With `harvest` false no facts are taken from it. */
  indexPass(
    _chat: Chat,
    _question: Message | null,
    _answer: Message,
    _options?: { harvest?: boolean },
  ): void {}

  /** Keeps a finished task. */
  indexTask(_taskId: string): void {}

  /** Keeps the current version of an artifact, in place of an earlier one. Never throws. */
  indexArtifact(_artifactId: string): void {}

  /** Removes what is kept of a source; returns how many chunks. */
  removeSource(_type: ChunkSource, _sourceId: string): number {
    return 0;
  }

  /** Call after the store has moved a task with its artifacts to another project. */
  moveTask(_taskId: string, _toProjectId: string): void {}

  /** Call after the store has merged a project into another one. */
  moveProject(_fromProjectId: string, _toProjectId: string): void {}

  /** Removes the turns of a deleted chat, not its facts; returns how many chunks. */
  forgetChat(_chatId: string): number {
    return 0;
  }

  /** Removes all that an agent left, except for facts; returns how many chunks. */
  forgetAgentChats(_agentId: string): number {
    return 0;
  }

  /** Builds the archive anew from its sources. */
  async rebuild(): Promise<MemoryStatus> {
    return missing('Suchindizes');
  }

  /** Whether a person may delete the chunk: `shared` ones only the owner. */
  chunkAccess(_chunkId: string, _userId: string): 'missing' | 'shared' | 'ok' {
    return 'missing';
  }

  forgetChunk(_chunkId: string): { ok: true } {
    return notFound('Nicht gefunden');
  }

  // Facts

  fact(_factId: string): MemoryEntry | null {
    return null;
  }

  /** Whether a person sees the facts of this owner. */
  factVisible(owner: string | null, userId: string): boolean {
    return owner === null || owner === userId;
  }

  /** Newest first. */
  facts(_filter: FactFilter): MemoryEntry[] {
    return [];
  }

  /** What the fact replaced and what replaced it, oldest first; with a person only what they see. */
  chain(_factId: string, _userId?: string): MemoryEntry[] {
    return notFound(NO_FACT);
  }

  /** Returns the new fact, or the equal one that is there already. */
  createFact(_fact: NewFact): MemoryEntry {
    return missing('Fakten');
  }

  markWrong(_factId: string, _correction?: string): { old: MemoryEntry; added: MemoryEntry | null } {
    return notFound(NO_FACT);
  }

  /** Deletes a lesson and brings back the one that it superseded, which is returned. */
  undoLesson(_factId: string): MemoryEntry | null {
    return null;
  }

  /** Deletes a fact for good. */
  forget(_factId: string): { ok: true } {
    return notFound(NO_FACT);
  }

  /** Null makes the fact shared knowledge. */
  setFactOwner(_factId: string, _owner: string | null): void {}

  /** The fact is not proposed for a memory file again. */
  markPromoted(_factId: string): void {}

  /** Writes the fact into a memory file. */
  inMemory(_factId: string): { commit: string | null } {
    return notFound(NO_FACT);
  }

  /** A person accepted a fact for a memory file. Never throws. */
  fromRemember(
    _scope: 'agent' | 'norv',
    _agent: Agent | null,
    _fact: string,
    _messageId: string,
    _owner: string | null,
  ): void {}

  /** A person had a fact forgotten. */
  fromForget(_fact: string, _owner: string | null): void {}

  /** Counts the use of facts that a search found, and may propose one for a memory file. */
  countRetrievals(_hits: readonly MemoryHit[], _scope?: MemoryScope): void {}

  // Measuring and repairing

  /** Tries the vectors again that were given up. */
  retryDead(): MemoryStatus {
    return this.status();
  }

  async measure(): Promise<MemoryMeasurement> {
    return missing('Gedächtnis-Messungen');
  }

  async generateGoldset(_overwrite?: boolean): Promise<{ count: number; path: string }> {
    return missing('Gedächtnis-Messungen');
  }

  // For the memory's own files

  /** Runs work in the background: `idle` waits for it, and a failure is logged. */
  async inBackground(_work: Promise<unknown>): Promise<void> {}

  /** Announces a change; with `facts` the facts file is written soon. */
  changed(_options?: { facts?: boolean }): void {}
}

export const DEFAULT_WEIGHTS: MemoryWeights = {
  vector: 1,
  keyword: 1,
  substring: 1,
  substringOnlyFallback: false,
};

const NO_FACT = 'Fakt nicht gefunden';

const EMPTY_STATUS: MemoryStatus = {
  choice: 'auto',
  options: [],
  models: [],
  embedder: { ok: false, hint: null },
  chunks: 0,
  vectors: 0,
  facts: 0,
  factsToday: 0,
  lastIndexed: null,
  queue: { open: 0, dead: 0, remainingMin: null, lastError: null },
  embeddingsPerSec: 0,
  search: { p50: null, p95: null },
  query: { p50: null, p95: null, timeouts: 0, timeoutMs: 0 },
  loading: null,
  goldsetCount: null,
  weights: DEFAULT_WEIGHTS,
  ramMb: 0,
  harvest: false,
  learning: { check: false, retro: false },
  tier: 'S1',
  hint: null,
  goldset: null,
};
