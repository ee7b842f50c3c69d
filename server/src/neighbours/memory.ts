import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type {
  MemoryArea,
  MemoryEntry,
  MemoryEntryKind,
  MemoryEntryScope,
  MemoryEntrySource,
  MemoryHit,
  MemoryImportFact,
  MemoryImportResult,
  MemoryMeasurement,
  MemoryStatus,
  RecalledMemory,
} from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { missing, notFound } from './missing.ts';

/**
 * The long-term memory: an archive of what was said and done, and facts drawn from it. Facts belong to a
 * person, to a round, or with the owner null to the whole workforce.
 */
export interface Memory {
  readonly imports: MemoryImport;
  init(): void;
  stop(): void;
  /** Resolves when its background work is done. */
  idle(): Promise<void>;

  /** What an agent may remember in this chat. */
  scopeFor(agentId: string, chat: Chat | null, projectId?: string | null): MemoryScope;
  /** The block `<memories>` for a run; null when nothing fits. */
  block(
    query: string,
    scope: MemoryScope,
    without?: ReadonlySet<string>,
  ): Promise<{ text: string; used: RecalledMemory[] } | null>;
  /** The chunks that this session of the chat has read already. */
  applied(chatId: string, sessionRef: string | null): Set<string>;
  rememberApplied(chatId: string, sessionRef: string | null, chunkIds: string[]): void;
  /** The tool `recall`. */
  tool(agent: Agent, where: { chat: Chat | null; projectId?: string | null }): McpToolDef[];

  /** A chat turn ended: keeps message and answer. */
  indexPass(chat: Chat, question: Message | null, answer: Message, options?: { harvest?: boolean }): void;
  /** Puts a finished task into the archive. */
  indexTask(taskId: string): void;
  /** Puts the current version of an artifact into the archive, in place of an earlier one. */
  indexArtifact(artifactId: string): void;
  removeSource(type: 'artifact', sourceId: string): void;
  /** Removes a chat from the archive, not its facts; returns how many chunks. */
  forgetChat(chatId: string): number;
  /** The same for everything an agent left. */
  forgetAgentChats(agentId: string): void;
  /** A person accepted a fact for a memory file. */
  fromRemember(
    scope: 'agent' | 'norv',
    agent: Agent | null,
    fact: string,
    messageId: string,
    owner: string | null,
  ): void;
  /** A person had a fact forgotten. */
  fromForget(fact: string, owner: string | null): void;

  search(query: string, options: MemorySearch): Promise<MemoryHit[]>;
  facts(filter: FactFilter): MemoryEntry[];
  fact(factId: string): MemoryEntry | null;
  factVisible(owner: string | null, userId: string): boolean;
  /** What the fact replaced and what replaced it, oldest first. */
  chain(factId: string, userId?: string): MemoryEntry[];
  createFact(values: NewFact): MemoryEntry;
  markWrong(factId: string, correction?: string): { old: MemoryEntry; added: MemoryEntry | null };
  /** Writes the fact into a memory file. */
  inMemory(factId: string): { commit: string | null };
  forget(factId: string): { ok: true };
  chunkAccess(chunkId: string, userId: string): 'missing' | 'shared' | 'ok';
  forgetChunk(chunkId: string): { ok: true };

  status(): MemoryStatus;
  /** The values come as they were sent. */
  configure(settings: { model?: string; harvest?: boolean; weights?: unknown }): MemoryStatus;
  rebuild(): MemoryStatus;
  retryDead(): MemoryStatus;
  measure(): Promise<MemoryMeasurement>;
  generateGoldset(overwrite?: boolean): Promise<{ count: number; path: string }>;
}

/** Made by `scopeFor`, for `block`. */
export interface MemoryScope {
  agentId: string;
  chatId: string | null;
}

export interface MemorySearch {
  area?: MemoryArea;
  agentId?: string;
  projectId?: string;
  kind?: MemoryEntryKind;
  from?: string;
  until?: string;
  /** Replaced facts, too. */
  withOld?: boolean;
  /** How many hits. */
  k?: number;
  userId?: string;
}

export interface FactFilter {
  /** What this person may see. */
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
  userId?: string | null;
  agentId?: string | null;
  projectId?: string | null;
  kind: MemoryEntryKind;
  text: string;
  importance?: number;
  sourceType: MemoryEntrySource;
  /** Refused when this person doesn't see the agent. */
  viewer?: string;
}

/** Takes over what another assistant knew about a person. */
export interface MemoryImport {
  /** Finds facts in a pasted text; keeps nothing. */
  extract(text: unknown, userId: string): Promise<{ facts: MemoryImportFact[]; fromModel: boolean }>;
  /** Keeps the ones the person ticked. */
  apply(facts: unknown, userId: string): MemoryImportResult;
}

export const noMemory = (): Memory => ({
  imports: {
    extract: async () => missing('Gedächtnis-Importe'),
    apply: () => missing('Gedächtnis-Importe'),
  },
  init: () => {},
  stop: () => {},
  idle: async () => {},

  scopeFor: (agentId, chat) => ({ agentId, chatId: chat?.id ?? null }),
  block: async () => null,
  applied: () => new Set(),
  rememberApplied: () => {},
  tool: () => [],

  indexTask: () => {},
  indexPass: () => {},
  indexArtifact: () => {},
  removeSource: () => {},
  forgetChat: () => 0,
  forgetAgentChats: () => {},
  fromRemember: () => {},
  fromForget: () => {},

  search: async () => [],
  facts: () => [],
  fact: () => null,
  factVisible: (owner, userId) => owner === null || owner === userId,
  chain: () => notFound(NO_FACT),
  createFact: () => missing('Fakten'),
  markWrong: () => notFound(NO_FACT),
  inMemory: () => notFound(NO_FACT),
  forget: () => notFound(NO_FACT),
  chunkAccess: () => 'missing',
  forgetChunk: () => notFound('Nicht gefunden'),

  status: () => EMPTY_STATUS,
  configure: () => missing('Gedächtnis-Einstellungen'),
  rebuild: () => missing('Suchindizes'),
  retryDead: () => EMPTY_STATUS,
  measure: async () => missing('Gedächtnis-Messungen'),
  generateGoldset: async () => missing('Gedächtnis-Messungen'),
});

/** Whether the owner still has to say which of the former shared memory is for everybody. */
export function memorySplitPending(_engine: object): boolean {
  return false;
}

/** Decides once, at the start, whether there is something to split. */
export function initMemorySplit(_engine: object): void {}

export function memorySplitItems(_engine: object): { pending: boolean; items: MemorySplitItem[] } {
  return { pending: false, items: [] };
}

export interface MemorySplitItem {
  id: string;
  source: 'line' | 'fact';
  text: string;
  /** The agent's name for a fact about its work. */
  agent: string | null;
}

export function assertSplitPending(_engine: object): void {
  throw new HttpError(409, 'Das Gedächtnis ist schon aufgeteilt.');
}

/** Moves what isn't marked for everybody into the owner's own memory. */
export function applyMemorySplit(
  engine: object,
  _forEverybody: string[],
): { shared: number; private: number } {
  assertSplitPending(engine);
  return { shared: 0, private: 0 };
}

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
  weights: { vector: 0, keyword: 0, substring: 0, substringOnlyFallback: false },
  ramMb: 0,
  harvest: false,
  learning: { check: false, retro: false },
  tier: 'S1',
  hint: 'Ein Langzeitgedächtnis gibt es in diesem norvd noch nicht.',
  goldset: null,
};
