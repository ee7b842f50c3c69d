/**
 * Fills the archive from all existing chats, tasks and artifacts: once for a database that has no archive yet, and
 * again when the owner rebuilds it.
 *
 * Nothing is removed beforehand. Each source replaces its own chunks, a source that fails is logged and skipped, and
 * chunks without a source are removed at the end. The position is stored after each chat, so that the next start
 * continues an interrupted run. Whether a chat was deleted or its agent is incognito is checked before each write,
 * because both may change during a pause.
 */

import { errorText } from '@norv/shared/errors';
import { fields, listOf, parseJson } from '@norv/shared/json';
import type { Agent } from '@norv/shared/records/agent';
import type { Chat } from '@norv/shared/records/chat';
import type { ChunkSource } from '@norv/shared/records/memory';
import type { Message } from '@norv/shared/records/message';
import { counted } from '@norv/shared/text';
import { Slices } from '#base/async/slices.ts';
import { retryUntilStored, StorageError } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { shortText } from '#services/files/attachments/prompt.ts';
import { oneLineShort } from '#services/text.ts';
import { fingerprintOf } from '#services/vault/material.ts';
import { secretForms } from '#services/vault/redact.ts';
import type { Pass } from '../harvest/index.ts';
import type { Memory } from '../index.ts';
import type { ChunkMeta, MemoryEngine } from '../types.ts';
import type { Archive } from './index.ts';
import { artifactSource, isApproved, type SourceText, taskSource, turnSource } from './sources.ts';

/** Holds the progress of a back-fill that has not finished. */
const PROGRESS_KEY = 'memory:backfilling';

/** Exists once all headings are masked. */
const MASKED_KEY = 'memory:masked-headings';

/** Holds fingerprints of the vault values that have been looked for in the archive. */
const MASKED_VALUES_KEY = 'memory:masked-values';

/** The archive is searched for at most this many characters of a value. */
const SEARCHED_MAX = 64;

/** Later than any message, so that no facts are taken. */
const NO_HARVEST = '9999';

const MESSAGES_PER_PAGE = 50;
const CHUNKS_PER_CHECK = 500;
const HARVEST_PASSES = 12;
const DAY_MS = 86_400_000;

interface Progress {
  /** Facts are taken from turns that are at most this old. */
  harvestDays: number;
  /** The row id of the last chat that was processed. */
  chat: number;
}

export class Backfill {
  readonly #engine: MemoryEngine;
  readonly #memory: Memory;
  readonly #archive: Archive;
  #running: Promise<void> | null = null;
  #isStopped = false;
  #hasMasked = false;
  /** The vault's generation when the archive was last searched for its values. */
  #maskedGeneration = -1;

  constructor(engine: MemoryEngine, memory: Memory, archive: Archive) {
    this.#engine = engine;
    this.#memory = memory;
    this.#archive = archive;
  }

  /** Stores that a back-fill is needed. `run` carries it out. */
  schedule(harvestDays: number): void {
    this.#save({ harvestDays, chat: 0 });
  }

  isScheduled(): boolean {
    return this.#engine.store.readSetting(PROGRESS_KEY) !== null;
  }

  /** Carries out the rest of the scheduled back-fill, or joins the run that is doing so. */
  run(): Promise<void> {
    this.#running ??= this.#run().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  async #run(): Promise<void> {
    const { store } = this.#engine;
    const stored = fields(parseJson(store.readSetting(PROGRESS_KEY)?.value));
    const progress = { harvestDays: Number(stored.harvestDays) || 0, chat: Number(stored.chat) || 0 };
    const slices = new Slices();
    const sources =
      (await this.#chats(progress, slices)) +
      (await this.#each('tasks', slices, (id) => this.#task(id))) +
      (await this.#each('artifacts', slices, (id) => this.#artifact(id)));
    await this.#archive.idle();
    await this.#removeOrphans(slices);
    if (this.#isStopped) return;
    await retryUntilStored(() => store.deleteSetting(PROGRESS_KEY));
    if (sources > 0) {
      console.log(
        `[norvd] Gedächtnis: ${counted(sources, 'Quelle', 'Quellen')} rückwirkend ins Archiv übernommen`,
      );
    }
    this.#engine.emit({ type: 'memory.updated' });
  }

  stop(): void {
    this.#isStopped = true;
  }

  /**
   * Earlier releases quoted chats, tasks and artifacts in headings without masking vault values first. Masks the topics
   * of such chats, and archives what quotes a vault value again. Call at each start before the vectors are loaded, so
   * that no service gets the old headings. Does nothing once it has finished.
   */
  async maskHeadings(): Promise<void> {
    if (this.hasMaskedHeadings()) return;
    const { store, now } = this.#engine;
    const slices = new Slices();
    for (const chatId of valueStatement<string>(store.db, IDS.chats).all()) {
      const chat = this.#isStopped ? null : store.chat(chatId);
      if (chat) await this.#maskChat(chat, slices);
      await slices.pause();
    }
    await this.#each('tasks', slices, async (taskId) => {
      const task = store.task(taskId);
      const text = `${task?.title}\n${task?.description}`;
      return store.mask(text, store.maskUser({ taskId })) !== text && (await this.#task(taskId));
    });
    await this.#each('artifacts', slices, async (artifactId) => {
      const { title = '', chatId } = store.artifact(artifactId) ?? {};
      return store.mask(title, store.maskUser({ chatId })) !== title && (await this.#artifact(artifactId));
    });
    await this.#archive.idle();
    if (this.#isStopped) return;
    await retryUntilStored(() => store.writeSetting(MASKED_KEY, now().toISOString()));
  }

  /**
   * Archives again what quotes a value that has come into the vault since. Call when all records are loaded, and then
   * regularly. Does nothing while the vault is unchanged. After an interruption, the next start repeats it.
   */
  async maskNewValues(): Promise<void> {
    const { store, vault, redactor } = this.#engine;
    const { generation } = vault;
    if (this.#isStopped || generation === this.#maskedGeneration) return;
    this.#maskedGeneration = generation;
    const stored = parseJson(store.readSetting(MASKED_VALUES_KEY)?.value);
    const known = new Set(listOf(stored));
    const values = new Map<string, string>();
    for (const value of redactor.values(null)) {
      let fingerprint = fingerprintOf(vault.key, value);
      // Several people may keep the same value. Their chats are searched once it is in their own vault.
      while (values.has(fingerprint)) fingerprint = fingerprintOf(vault.key, fingerprint);
      values.set(fingerprint, value);
    }
    const added = [...values].flatMap(([fingerprint, value]) => (known.has(fingerprint) ? [] : value));
    if (added.length === 0 && known.size === values.size) return;

    const slices = new Slices();
    const quoting = new Map<string, ArchivedSource>();
    for (const value of added) {
      for (const source of this.#quoting(value)) quoting.set(source.key, source);
      await slices.pause();
      if (this.#isStopped) return;
    }
    for (const { sourceType, sourceId, chatId } of quoting.values()) {
      const chat = sourceType === 'message' && chatId ? store.chat(chatId) : null;
      if (chat) await this.#maskChat(chat, slices, { isQuoting: true });
      else if (sourceType === 'task') await this.#task(sourceId);
      else if (sourceType === 'artifact') await this.#artifact(sourceId);
      await this.#archive.idle();
      await slices.pause();
      if (this.#isStopped) return;
    }
    const fingerprints = JSON.stringify([...values.keys()]);
    await retryUntilStored(() => !this.#isStopped && store.writeSetting(MASKED_VALUES_KEY, fingerprints));
  }

  /** The chats, tasks and artifacts whose chunks quote the value in any encoding, where it is masked. */
  #quoting(value: string): ArchivedSource[] {
    const { store } = this.#engine;
    const find = statement<ArchivedSource>(
      store.db,
      `SELECT DISTINCT c.source_type AS sourceType, c.source_id AS sourceId, c.chat_id AS chatId,
         CASE c.source_type WHEN 'message' THEN c.chat_id ELSE c.source_id END AS key
       FROM chunks_tri t JOIN chunks c ON c.rowid = t.rowid
       WHERE chunks_tri MATCH ? AND c.source_type <> 'memory_entry'`,
    );
    return secretForms(value)
      .flatMap((form) => find.all(`"${middle(form).replaceAll('"', '""')}"`))
      .filter(({ chatId }) => store.mask(value, store.maskUser({ chatId })) !== value);
  }

  hasMaskedHeadings(): boolean {
    this.#hasMasked ||= this.#engine.store.readSetting(MASKED_KEY) !== null;
    return this.#hasMasked;
  }

  /** `isQuoting` says that the chat's archived turns quote a value. */
  async #maskChat(chat: Chat, slices: Slices, { isQuoting = false } = {}): Promise<void> {
    const { store } = this.#engine;
    const maskFor = store.maskUser({ chatId: chat.id });
    const masked = (text: string) => store.mask(text, maskFor);
    const firstText = valueStatement<string>(
      store.db,
      `SELECT text FROM messages
       WHERE chat_id = ? AND author = 'human' AND trim(text, char(9, 10, 13, 32)) <> ''
       ORDER BY created, rowid LIMIT 1`,
    );
    const first = firstText.get(chat.id) ?? '';
    const maskedFirst = masked(first);
    const hadSecret = maskedFirst !== first;
    // A provisional or shortened topic may hold a part of a value, which the mask can't find.
    const isRemade =
      hadSecret && Boolean(chat.topic) && (!store.topicAi(chat.id) || chat.topic?.endsWith('…') === true);
    const topic = isRemade ? oneLineShort(maskedFirst) : masked(chat.topic ?? '') || null;
    const quoted = chat.type === 'group' ? chat.title : '';
    const isKept = topic === (chat.topic ?? null);
    if (!isQuoting && !hadSecret && isKept && masked(quoted) === quoted) return;

    await this.#turns({ ...chat, topic }, NO_HARVEST, slices);
    await this.#archive.idle();
    if (this.#isStopped || isKept || topic === null) return;
    // Store the topic last, because it shows after an interruption that the chat still has to be archived.
    await retryUntilStored(() => store.replaceTopic(chat.id, topic));
    const changed = store.chat(chat.id);
    if (changed) this.#engine.emit({ type: 'chat.updated', chat: changed });
  }

  async #chats(progress: Progress, slices: Slices): Promise<number> {
    const { db } = this.#engine.store;
    const next = valueStatement<number>(
      db,
      `SELECT rowid FROM chats
       WHERE rowid > ? AND workspace_id = ? AND deleted IS NULL AND (type <> 'norv' OR agent_id IS NOT NULL)
       ORDER BY rowid LIMIT 1`,
    );
    const idAt = valueStatement<string>(db, 'SELECT id FROM chats WHERE rowid = ?');
    const since = new Date(this.#engine.now().getTime() - progress.harvestDays * DAY_MS).toISOString();
    let sources = 0;
    for (let row = progress.chat; !this.#isStopped; ) {
      const found = next.get(row, this.#engine.workspaceId);
      if (found === undefined) break;
      row = found;
      const chat = this.#engine.store.chat(idAt.get(row) ?? '');
      if (chat) sources += await this.#turns(chat, since, slices);
      if (!this.#isStopped) await retryUntilStored(() => this.#save({ ...progress, chat: row }));
    }
    return sources;
  }

  /**
   * Archives each answer of a chat together with the question before it. A question belongs only to the first answer
   * after it.
   */
  async #turns(chat: Chat, harvestSince: string, slices: Slices): Promise<number> {
    const { store } = this.#engine;
    const passes: Pass[] = [];
    let question: Message | null = null;
    let sources = 0;
    for (let after: string | null = null; !this.#isStopped; ) {
      const page: Message[] = store.messagesFrom(chat.id, after, MESSAGES_PER_PAGE);
      after = page.at(-1)?.id ?? null;
      if (after === null) break;
      for (const message of page) {
        if (this.#isStopped || store.chatDeleted(chat.id)) return sources;
        // An answer that was cut off is in the archive if its agent had begun, and a person's message in a round if no
        // agent has answered it. Both need today's masks there.
        const isAlone = this.#isAlone(message);
        if (isAlone) {
          await this.#write(message.id, () =>
            turnSource(this.#engine, this.#memory, chat, message.agentId ? question : null, message),
          );
        }
        if (!isKept(message) || (isAlone && message.author === 'human')) continue;
        if (message.author === 'human') question = message;
        if (message.author !== 'agent') continue;
        if (this.#memory.isPrivate(message)) continue;
        const asked: Message | null = message.card ? null : question;
        if (asked) question = null;
        if (this.#memory.isFromIncognito(asked?.id)) continue;
        await this.#write(message.id, () => turnSource(this.#engine, this.#memory, chat, asked, message));
        sources++;
        if (asked && message.created >= harvestSince) passes.push({ question: asked, answer: message });
        if (passes.length > HARVEST_PASSES) passes.shift();
        await slices.pause();
      }
    }
    const agent = this.#isStopped ? null : this.#harvestedAgent(chat);
    if (agent && passes.length > 0) this.#memory.harvest.backfill(chat, agent, passes);
    return sources;
  }

  #isAlone({ id, author, agentId, card, status }: Message): boolean {
    const isCutOff = agentId !== null && !card && (status === 'cancelled' || status === 'error');
    return (isCutOff || author === 'human') && this.#archive.has('message', id);
  }

  #harvestedAgent(chat: Chat): Agent | null {
    const { store } = this.#engine;
    if (!chat.agentId || !this.#memory.harvestOn || store.chatDeleted(chat.id)) return null;
    return this.#memory.incognito(chat.agentId) ? null : store.agent(chat.agentId);
  }

  async #each(
    table: 'tasks' | 'artifacts',
    slices: Slices,
    take: (id: string) => Promise<boolean>,
  ): Promise<number> {
    // The database is closed after `stop`.
    if (this.#isStopped) return 0;
    const ids = valueStatement<string>(this.#engine.store.db, IDS[table]).all();
    let sources = 0;
    for (const id of ids) {
      if (this.#isStopped) break;
      if (await take(id)) sources++;
      await slices.pause();
    }
    return sources;
  }

  async #task(taskId: string): Promise<boolean> {
    return await this.#write(taskId, () => {
      const finished = taskSource(this.#engine, taskId);
      if (!finished || this.#memory.wasIncognito(finished.task.agentId, finished.source.time)) return null;
      if (this.#memory.hasIncognitoBrief(finished.task)) return null;
      return { ...finished.source, priority: 3 };
    });
  }

  async #artifact(artifactId: string): Promise<boolean> {
    return await this.#write(artifactId, () => {
      const source = artifactSource(this.#engine, artifactId);
      return this.#memory.wasIncognito(source.agentId, source.time) ? null : source;
    });
  }

  /**
   * Archives one source, and waits while the disk is full. Returns false if the source has no text, or after a failure.
   */
  async #write(sourceId: string, read: () => SourceText | null): Promise<boolean> {
    try {
      const source = read();
      if (!source) return false;
      const priority = source.sourceType === 'message' ? 3 : source.priority;
      await retryUntilStored(() => this.#archive.write({ ...source, priority }, { onlyChanged: true }));
      // Finish writing this source before reading the next one, so that not all of them are in memory at the same time.
      await this.#archive.idle();
      return true;
    } catch (error) {
      if (error instanceof StorageError) throw error;
      console.warn(`[norvd] Gedächtnis: ${sourceId} nicht übernommen`, errorText(error));
      return false;
    }
  }

  async #removeOrphans(slices: Slices): Promise<void> {
    const all = [...this.#archive.map.all()];
    for (let start = 0; start < all.length && !this.#isStopped; start += CHUNKS_PER_CHECK) {
      const chunks = all.slice(start, start + CHUNKS_PER_CHECK);
      const gone = this.#withoutSource(chunks);
      await retryUntilStored(() => this.#archive.remove(gone));
      await slices.pause();
    }
  }

  #withoutSource(chunks: readonly ChunkMeta[]): string[] {
    return valueStatement<string>(
      this.#engine.store.db,
      `SELECT c.id FROM json_each(?) wanted CROSS JOIN chunks c ON c.id = wanted.value
       WHERE CASE c.source_type
         WHEN 'memory_entry' THEN NOT EXISTS (SELECT 1 FROM memory_entries WHERE id = c.source_id)
         WHEN 'message' THEN NOT EXISTS (
           SELECT 1 FROM messages m JOIN chats ON chats.id = m.chat_id AND chats.deleted IS NULL WHERE m.id = c.source_id
         )
         WHEN 'task' THEN NOT EXISTS (SELECT 1 FROM tasks WHERE id = c.source_id)
         WHEN 'artifact' THEN NOT EXISTS (SELECT 1 FROM artifacts WHERE id = c.source_id AND deleted IS NULL)
         ELSE 0 END
         OR (c.source_type <> 'memory_entry' AND c.agent_id IN (SELECT id FROM agents WHERE incognito = 1))`,
    ).all(JSON.stringify(chunks.map(({ id }) => id)));
  }

  #save(progress: Progress): void {
    this.#engine.store.writeSetting(PROGRESS_KEY, JSON.stringify(progress));
  }
}

/** A source with chunks in the archive. All turns of a chat have the same key. */
interface ArchivedSource {
  key: string;
  sourceType: ChunkSource;
  sourceId: string;
  chatId: string | null;
}

/** The middle of a long value. Keys often begin and end alike, and a long one lies in several chunks. */
function middle(form: string): string {
  const start = Math.max(0, Math.floor((form.length - SEARCHED_MAX) / 2));
  return form.slice(start, start + SEARCHED_MAX);
}

const IDS = {
  chats: 'SELECT id FROM chats WHERE deleted IS NULL ORDER BY rowid',
  tasks: "SELECT id FROM tasks WHERE status = 'done' ORDER BY rowid",
  artifacts: 'SELECT id FROM artifacts WHERE deleted IS NULL ORDER BY rowid',
};

/**
 * Whether a message belongs to the conversation. Cards do not, except for that of a call, whose text is the transcript,
 * the result of a work round, and those of approved actions.
 */
function isKept(message: Message): boolean {
  const { card, status } = message;
  const isSaid = (card === null || card.type === 'call') && shortText(message).trim() !== '';
  return status === 'done' && (isSaid || card?.type === 'round-result' || isApproved(message));
}
