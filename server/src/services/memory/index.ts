/**
 * The long-term memory: an archive of what was said and done, and facts drawn from it.
 *
 * Chat turns, finished tasks and artifacts are cut into chunks (`archive/`), which a search finds by their words and by
 * their vectors (`vectors/`, `search/`). A fact (`facts/`) is in the memory of a person, a round, an agent or a
 * project, or in the shared memory, and has the readers that this memory has today. Each fact has one chunk. The
 * harvest (`harvest/`) takes new facts from conversations.
 *
 * Guarantees:
 * - A search returns only chunks that the searcher may see (`visibility.ts`).
 * - The record in `chunks` follows each committed change of the table in the same step.
 * - Facts are never edited, only superseded, and outlive the database in `memory/facts.jsonl`.
 *
 * Keep in mind:
 * - The records in `chunks` are loaded after the port is open, and the vectors after them. A search waits for the records
 *   and goes by words until the vectors are there. It waits for them only if words find nothing, so await
 *   `memory.loaded()` first if it needs them. Call `chunks.complete()` before looking for all chunks of a kind.
 * - Change a fact only through `memory`, which also writes `memory/facts.jsonl`, from which the facts return when the
 *   database is lost.
 * - What people delete must not return: the key `memory:facts-file-outdated` keeps a start from reading a file that
 *   lacks the last changes, and a rebuild leaves out deleted chunks and the work of an agent's incognito time.
 * - `memoryScene()` in `testing.ts` lets a test store turns and search them, and `testEngine({ memory })` overrides
 *   single methods.
 */

import { join } from 'node:path';
import { errorText } from '@norv/shared/errors';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type {
  ChunkSource,
  MemoryEntry,
  MemoryHit,
  MemoryStatus,
  MemoryWeights,
  RecalledMemory,
} from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import type { Task } from '@norv/shared/records/task';
import type { Timestamp } from '@norv/shared/records/timestamp';
import { Slices } from '#base/async/slices.ts';
import { HttpError } from '#base/http-error.ts';
import type { McpToolDef } from '#base/mcp/tool.ts';
import { attempt } from '#db/attempt.ts';
import { retryUntilStored, StorageError, skipDuringOutage } from '#db/outage.ts';
import { valueStatement } from '#db/statements.ts';
import { chatsBefore } from '#services/approval/handed-over.ts';
import type { MemoryEdit, MemoryPlace } from '#services/config/memory-files.ts';
import { Backfill } from './archive/backfill.ts';
import { ChunkMap } from './archive/chunk-map.ts';
import { Archive, isWorkOf } from './archive/index.ts';
import { indexArtifact, indexCutOff, indexPass, indexTask } from './archive/indexing.ts';
import { Facts } from './facts/index.ts';
import { factsAt } from './facts/lines.ts';
import { readFact } from './facts/rows.ts';
import { Harvest } from './harvest/index.ts';
import { MemoryImport } from './import.ts';
import {
  appliedChunks,
  forgetApplied,
  recallBlock,
  recallTool,
  rememberApplied,
  scopeFor,
} from './recall.ts';
import { Search } from './search/index.ts';
import { configure, harvestOn, type MemorySettings, storedChoice, storedWeights } from './settings.ts';
import { memoryStatus } from './status.ts';
import type { ChunkMeta, MemoryConfig, MemoryEngine, MemoryScope, NewFact, SearchOptions } from './types.ts';
import { Vectors } from './vectors/index.ts';

const HARVEST_QUIET_MS = 120_000;
const TICK_MS = 5000;
/** Facts are taken from turns of the last days when the archive is filled for the first time. */
const HARVEST_DAYS = 30;

/** Exists once the memory has started on this database, so that the archive is filled only once. */
const BACKFILL_KEY = 'memory:backfill';

/** Key of the time until which an agent was incognito. */
const incognitoKey = (agentId: string): string => `memory:incognito:${agentId}`;

export class Memory {
  /** The folder with the facts file and the goldset. */
  readonly root: string;
  /** The records of all chunks. Complete only after `searchable`. */
  readonly chunks: ChunkMap;
  readonly vectors: Vectors;
  readonly finder: Search;
  readonly harvest: Harvest;
  readonly imports: MemoryImport;
  readonly config: MemoryConfig;
  readonly #engine: MemoryEngine;
  readonly #archive: Archive;
  readonly #backfill: Backfill;
  readonly #facts: Facts;
  /** Background work that has not ended yet. See `inBackground`. */
  readonly #background = new Set<Promise<void>>();
  #loading: Promise<void> | null = null;
  /** The first part of `#loading`. */
  #loadingRecords: Promise<void> | null = null;
  #rebuilding: Promise<void> | null = null;
  #masking: Promise<void> | null = null;
  #tick: NodeJS.Timeout | null = null;
  #isStopped = false;

  constructor(engine: MemoryEngine, config: MemoryConfig = {}) {
    this.config = config;
    this.root = join(engine.daemonOptions.dataDir, 'memory');
    this.chunks = new ChunkMap(engine.store, engine.workspaceId);
    this.vectors = new Vectors(engine, this);
    this.finder = new Search(engine, this);
    this.harvest = new Harvest(engine, this, { quietMs: config.harvestQuietMs ?? HARVEST_QUIET_MS });
    this.imports = new MemoryImport(engine, this);
    this.#engine = engine;
    this.#archive = new Archive(engine, this.chunks, this.vectors);
    this.#backfill = new Backfill(engine, this, this.#archive);
    this.#facts = new Facts(engine, this.#archive, this.root);
  }

  // Start, stop and settings

  /** Restores lost facts and starts the maintenance. The chunks are loaded later, see `loaded`. */
  init(): void {
    attempt('Fakten wiederherstellen', () => this.#facts.restore());
    attempt('Archiv vorbereiten', () => this.#scheduleBackfill());
    attempt('Nachlese fortsetzen', () => this.harvest.resume());
    this.#tick = setInterval(() => this.#maintain(), TICK_MS).unref();
  }

  /** Resolves when all chunks and vectors are in memory. The first call starts loading them. Never rejects. */
  loaded(): Promise<void> {
    this.#loading ??= this.#load().catch((error) => {
      console.warn('[norvd] Gedächtnis: Laden', errorText(error));
      this.#loading = null;
    });
    return this.#loading;
  }

  /** Resolves as soon as a search finds all chunks by their words. Starts loading, too. Never rejects. */
  async searchable(): Promise<void> {
    void this.loaded();
    await this.#loadingRecords?.catch(() => {});
  }

  /** Whether no heading quotes a vault value any more. False for a while after an update from an earlier release. */
  hasMaskedHeadings(): boolean {
    return this.#backfill.hasMaskedHeadings();
  }

  /** Writes pending changes to the facts file. Background work ends at its next step. */
  stop(): void {
    this.#isStopped = true;
    clearInterval(this.#tick ?? undefined);
    this.#backfill.stop();
    this.#archive.stop();
    this.vectors.stop();
    this.#facts.stop();
    this.harvest.stop();
  }

  /** Waits for the background work. Gives up after 50 rounds if new work keeps arriving. */
  async idle(): Promise<void> {
    await this.loaded();
    for (let pass = 0; pass < 50; pass++) {
      await Promise.all(this.#background);
      await this.#archive.idle();
      await this.harvest.idle();
      await this.vectors.idle();
      if (this.#background.size === 0 && !this.harvest.busy() && !this.vectors.busy()) return;
    }
  }

  /** Stores the owner's settings. Throws 400 for an invalid value; the valid ones before it are stored nevertheless. */
  configure(settings: MemorySettings): MemoryStatus {
    configure(this.#engine, this, settings);
    return memoryStatus(this.#engine, this);
  }

  /** Whether facts are taken from conversations. */
  get harvestOn(): boolean {
    return harvestOn(this.#engine, this.config.harvest);
  }

  /** The weights of the three lists of a search. */
  get weights(): MemoryWeights {
    return storedWeights(this.#engine);
  }

  /** The chosen embedding model: "auto", or a provider, a colon and a name. */
  get choice(): string {
    return storedChoice(this.#engine);
  }

  // Recall

  /** Returns the search scope for an agent's run in this chat. */
  scopeFor(agentId: string, chat: Chat | null, projectId?: string | null): MemoryScope {
    return scopeFor(this.#engine, agentId, { chat, projectId });
  }

  /** Returns the block `<memories>` for the prompt of a run. Null if nothing fits, and also if the search fails. */
  block(
    query: string,
    scope: MemoryScope,
    alreadyApplied?: ReadonlySet<string>,
    knownSince?: () => Timestamp,
  ): Promise<{ text: string; used: RecalledMemory[] } | null> {
    return recallBlock(this.#engine, this, query, scope, alreadyApplied, knownSince);
  }

  /** Returns the ids of the chunks that this session of the chat has already read. */
  applied(chatId: string, sessionRef: string | null): Set<string> {
    return appliedChunks(this.#engine, chatId, sessionRef);
  }

  rememberApplied(chatId: string, sessionRef: string | null, chunkIds: string[]): void {
    rememberApplied(this.#engine, chatId, sessionRef, chunkIds);
  }

  forgetApplied(chatId: string): void {
    forgetApplied(this.#engine, chatId);
  }

  /** The tool `recall` for one run. */
  tool(agent: Agent, where: { chat: Chat | null; projectId?: string | null }): McpToolDef {
    return recallTool(this.#engine, this, agent, where);
  }

  /** Returns the best hits for a question among the chunks that the searcher may see. */
  search(question: string, options: SearchOptions): Promise<MemoryHit[]> {
    return this.finder.find(question, options);
  }

  // The archive

  /** Adds a chat turn to the archive. With `harvest` false no facts are taken from it. */
  indexPass(chat: Chat, question: Message | null, answer: Message, { harvest = true } = {}): void {
    const turn = { chat, question, answer, harvest };
    this.#keep(() => indexPass(this.#engine, this, this.#archive, turn));
  }

  /** Whether the archive has this message by itself, or had it until a person deleted it there. */
  hasArchived(messageId: string): boolean {
    return this.#archive.has('message', messageId);
  }

  /** Adds a task that has ended to the archive. */
  indexTask(taskId: string): void {
    this.#keep(() => indexTask(this.#engine, this, this.#archive, taskId));
  }

  /** Adds the current version of an artifact to the archive, in place of an earlier one. Never throws. */
  indexArtifact(artifactId: string): void {
    this.#keep(() => indexArtifact(this.#engine, this, this.#archive, artifactId));
  }

  /** Removes all chunks of a source; returns how many. */
  removeSource(type: ChunkSource, sourceId: string): number {
    return this.#archive.removeSource(type, sourceId);
  }

  /** Call after the store has moved a task with its artifacts to another project. */
  moveTask(taskId: string, toProjectId: string): void {
    const sql = 'SELECT id FROM artifacts WHERE task_id = ?';
    const moved = new Set(valueStatement<string>(this.#engine.store.db, sql).all(taskId)).add(taskId);
    this.#archive.move(({ sourceId }) => moved.has(sourceId), toProjectId);
  }

  /** Call after the store has merged a project into another one. */
  moveProject(fromProjectId: string, toProjectId: string): void {
    this.#archive.move(({ projectId }) => projectId === fromProjectId, toProjectId);
  }

  /**
   * Removes the turns of a deleted chat and its tasks without a result from the archive, but keeps its facts and the
   * tasks with a result. Returns the number of removed chunks.
   */
  forgetChat(chatId: string): number {
    const { store } = this.#engine;
    this.harvest.dismiss(chatId);
    return this.#archive.removeWhere(
      ({ sourceType, sourceId, chatId: from }) =>
        from === chatId &&
        (sourceType === 'message' || (sourceType === 'task' && !store.resultCard(sourceId))),
    );
  }

  /**
   * Removes everything of an agent from the archive, and what colleagues did for it, but keeps its facts. Returns the
   * number of removed chunks.
   */
  forgetAgentChats(agentId: string): number {
    const chats = new Set<string>();
    const isMeant = isWorkOf(this.#engine.store, new Set([agentId]));
    const removed = this.#archive.removeWhere((source) => {
      if (!isMeant(source)) return false;
      if (source.agentId === agentId && source.chatId) chats.add(source.chatId);
      return true;
    });
    for (const chatId of chats) this.harvest.dismiss(chatId);
    return removed;
  }

  /** Rebuilds the archive from its sources. Searches keep working meanwhile. A second call joins a running rebuild. */
  async rebuild(): Promise<MemoryStatus> {
    this.#rebuilding ??= this.inBackground(this.#rebuild()).finally(() => {
      this.#rebuilding = null;
    });
    await this.#rebuilding;
    return memoryStatus(this.#engine, this);
  }

  /** Whether a person may delete the chunk: `shared` ones only the owner. */
  chunkAccess(chunkId: string, userId: string): 'missing' | 'shared' | 'ok' {
    const { store } = this.#engine;
    const chunk = this.#chunk(chunkId);
    if (!chunk) return 'missing';
    const { sourceId, chatId } = chunk;
    const fact = chunk.fact && this.fact(sourceId);
    const owner = fact ? (fact.userId ?? null) : chatId;
    if (owner === null) return 'shared';
    const isVisible = fact ? this.factVisible(owner, userId) : store.canSee(owner, userId);
    return isVisible ? 'ok' : 'missing';
  }

  /** Deletes a chunk, and with a fact's chunk the fact. */
  forgetChunk(chunkId: string): ReturnType<Facts['forget']> {
    const { store } = this.#engine;
    const chunk = this.#chunk(chunkId);
    if (!chunk) throw new HttpError(404, 'Nicht gefunden');
    const { sourceType, sourceId } = chunk;
    if (sourceType === 'memory_entry') return this.forget(sourceId);
    store.transaction(() => {
      this.#archive.delete(chunk);
      store.audit('human', 'memory.chunk_forgotten', chunkId, { source: `${sourceType}:${sourceId}` });
      this.changed();
    });
    return { ok: true };
  }

  /** Whether the agent is incognito, so that its work is not archived. */
  incognito(agentId: string | null): boolean {
    return agentId !== null && this.#engine.store.agent(agentId)?.incognito === true;
  }

  /** Call when an agent is no longer incognito. What it did until now stays out of the archive, also after a rebuild. */
  incognitoEnded(agentId: string): void {
    this.#engine.store.writeSetting(incognitoKey(agentId), this.#engine.now().toISOString());
  }

  /** Whether the agent was, or may have been, incognito at that time. */
  wasIncognito(agentId: string | null, time: string): boolean {
    if (agentId === null) return false;
    const until = this.#engine.store.readSetting(incognitoKey(agentId))?.value;
    return this.incognito(agentId) || (until != null && time <= until);
  }

  /** Whether the title and the brief of a colleague's task come from an incognito agent or its chat. */
  hasIncognitoBrief(task: Pick<Task, 'delegatedBy' | 'created' | 'createdFromMessage'>): boolean {
    const { delegatedBy = null, created, createdFromMessage } = task;
    return this.wasIncognito(delegatedBy, created) || this.isFromIncognito(createdFromMessage);
  }

  /**
   * Whether the message is a request that a person wrote to an incognito agent, which handed it over to a colleague.
   */
  isFromIncognito(messageId: string | null | undefined): boolean {
    const { store } = this.#engine;
    return chatsBefore(this.#engine, messageId).some((chatId) =>
      this.wasIncognito(store.chat(chatId)?.agentId ?? null, store.message(messageId ?? '')?.created ?? ''),
    );
  }

  /** Whether a message stays out of the archive, because its agent was incognito or works for one that was. */
  isPrivate({ agentId, created, taskId }: Pick<Message, 'agentId' | 'created' | 'taskId'>): boolean {
    const task = taskId ? this.#engine.store.task(taskId) : null;
    return this.wasIncognito(agentId, created) || (task !== null && this.hasIncognitoBrief(task));
  }

  // Facts

  fact(factId: string): MemoryEntry | null {
    return readFact(this.#engine.store, factId);
  }

  /** Whether a person sees the facts of this owner. */
  factVisible(owner: string | null, userId: string): boolean {
    return this.#facts.isVisible(owner, userId);
  }

  /** The valid facts that a line of this memory file may repeat, without lessons. */
  factsAt(place: MemoryPlace): MemoryEntry[] {
    return factsAt(this.#engine, place);
  }

  /** All versions of the fact, oldest first; with a person only those that they may see. */
  chain(factId: string, userId?: string): MemoryEntry[] {
    return this.#facts.chain(factId, userId);
  }

  /** Returns the new fact, or the equal one that is there already. */
  createFact(fact: NewFact): MemoryEntry {
    return this.#facts.create(fact);
  }

  /** Marks a fact as no longer valid. The correction, if there is one, becomes a new fact that supersedes it. */
  markWrong(factId: string, correction?: string): ReturnType<Facts['markWrong']> {
    return this.#facts.markWrong(factId, correction);
  }

  /** Deletes a lesson and brings back the one that it superseded, which is returned. */
  undoLesson(factId: string): MemoryEntry | null {
    return this.#facts.undoLesson(factId);
  }

  /** Deletes a fact for good. `note` names a longer line of a memory file that still contains it. */
  forget(factId: string): ReturnType<Facts['forget']> {
    return this.#facts.forget(factId);
  }

  /** Changes the owner of facts. Null makes them shared knowledge. */
  setFactOwner(factIds: readonly string[], owner: string | null): void {
    this.#facts.setOwner(factIds, owner);
  }

  /** Call before a private agent is opened for everybody. Its person keeps what its memory file no longer has. */
  keepFormerFacts(agent: Agent): void {
    this.#facts.keepFormer(agent);
  }

  /** Announces a change in the transaction that makes it. Pass `facts` if facts or their readers have changed. */
  changed({ facts = false } = {}): void {
    this.#facts.changed({ facts });
  }

  /** Writes the fact into the memory file of the people or the agent for whom it holds. */
  inMemory(factId: string): { commit: string | null } {
    return this.#facts.toMemoryFile(factId);
  }

  /** Call when a person has accepted a fact for a memory file, so that it also becomes a fact here. Never throws. */
  fromRemember(
    scope: 'agent' | 'norv',
    agent: Agent | null,
    fact: string,
    messageId: string,
    owner: string | null,
  ): void {
    this.#facts.fromRemember(scope, agent, fact, messageId, owner);
  }

  /**
   * Call when lines have left a memory file. Equal facts become invalid, and open proposals to remember them are
   * withdrawn. Returns whether there was such a fact. Without `isTakenBack`, the same sentence stays in other files.
   */
  factsRemoved(place: MemoryPlace, removed: readonly string[], { isTakenBack = true } = {}): boolean {
    const ended = this.#facts.endRemoved(place, removed, { isTakenBack });
    this.#engine.settings.withdrawLines(place, removed);
    return ended.length > 0;
  }

  /**
   * Call when a person has taken back a sentence in one memory. It ends in their other ones, too, except where a person
   * has accepted it since it was proposed to forget it.
   */
  forgetElsewhere(place: MemoryPlace, fact: string, proposed: Timestamp): void {
    this.#facts.endElsewhere(place, fact, proposed);
  }

  /** Call when another program has changed a memory file. The facts follow, and no file is changed. */
  fileEdited(place: MemoryPlace, edit: MemoryEdit): void {
    this.#facts.followEdit(place, edit);
    this.#engine.settings.withdrawLines(place, edit.removed);
  }

  /**
   * Proposes the new sentence for each memory file that still has an earlier version of the fact. Call after a fact was
   * corrected without a person's decision.
   */
  proposeCorrection(fact: MemoryEntry, agent: Agent, chatId: string): void {
    for (const { fact: before, scope } of this.#facts.outdatedLines(fact.id)) {
      if (scope === 'project') continue;
      this.#engine.settings.proposeCorrection(agent, chatId, fact.text, before, scope);
    }
  }

  /** Puts an accepted text in place of the lines of an earlier fact. Returns whether there was such a line. */
  acceptCorrection(factId: string, text: string): boolean {
    return this.#facts.acceptCorrection(factId, text);
  }

  // Measuring and repairing

  /** Retries the vectors that were given up after repeated failures. */
  retryDead(): MemoryStatus {
    this.vectors.retry();
    return memoryStatus(this.#engine, this);
  }

  // For the files of this folder only

  /** Runs work in the background: `idle` waits for it, and a failure is logged. Never rejects. */
  inBackground(work: Promise<unknown>): Promise<void> {
    const run = work
      .then(
        () => {},
        (error) => console.warn('[norvd] Gedächtnis', errorText(error)),
      )
      .finally(() => this.#background.delete(run));
    this.#background.add(run);
    return run;
  }

  /** Indexes something at once, or as soon as it can be stored. */
  #keep(index: () => void): void {
    try {
      index();
    } catch (error) {
      if (!(error instanceof StorageError)) throw error;
      void this.inBackground(retryUntilStored(index));
    }
  }

  /** Runs on every tick. A step that fails is repeated by the next tick. */
  #maintain(): void {
    void this.loaded();
    if (!this.chunks.isComplete) return;
    attempt('Gedächtnis pflegen', () => this.vectors.tick());
    void this.#maskNewValues();
  }

  #maskNewValues(): Promise<void> {
    this.#masking ??= this.inBackground(this.#backfill.maskNewValues()).finally(() => {
      this.#masking = null;
    });
    return this.#masking;
  }

  /** Loading ends after `stop` at its next step, because the database is closed then. */
  async #load(): Promise<void> {
    this.#loadingRecords = this.#loadRecords();
    await this.#loadingRecords;
    if (!this.#isStopped) await this.#backfill.maskHeadings();
    if (this.#isStopped) return;
    await this.vectors.load();
    void this.#maskNewValues();
    if (!this.#isStopped && this.#backfill.isScheduled()) void this.inBackground(this.#backfill.run());
  }

  async #loadRecords(): Promise<void> {
    await this.#archive.load();
    if (this.#isStopped) return;
    skipDuringOutage(() => indexCutOff(this.#engine, this, this.#archive));
    const slices = new Slices();
    for (const factId of this.#facts.withoutChunk()) {
      skipDuringOutage(() => this.#facts.index(factId));
      await slices.pause();
      if (this.#isStopped) return;
    }
  }

  /** Schedules filling the archive at the memory's first start, unless the database has no messages yet. */
  #scheduleBackfill(): void {
    const { store, now } = this.#engine;
    if (store.readSetting(BACKFILL_KEY)) return;
    store.transaction(() => {
      store.writeSetting(BACKFILL_KEY, now().toISOString());
      const isUsed = valueStatement(store.db, 'SELECT 1 FROM messages LIMIT 1').get() !== undefined;
      if (isUsed) this.#backfill.schedule(HARVEST_DAYS);
    });
  }

  async #rebuild(): Promise<void> {
    await this.loaded();
    if (this.#backfill.isScheduled()) await this.#backfill.run();
    this.vectors.revive();
    this.#backfill.schedule(0);
    await this.#backfill.run();
  }

  /** A chunk by its id, also while the chunks are being loaded. */
  #chunk(chunkId: string): ChunkMeta | undefined {
    if (!this.chunks.get(chunkId)) this.chunks.complete();
    return this.chunks.get(chunkId);
  }
}
