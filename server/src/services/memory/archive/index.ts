/**
 * The archive: writes and removes the chunks of sources, and keeps the records in memory (`chunk-map.ts`) as the table
 * is. `sources.ts` says what is kept of a turn, a task or an artifact, `backfill.ts` goes through all that exists.
 *
 * A chunk takes up to a millisecond, because two full-text indexes follow it. Sources of more than a few chunks are
 * therefore stored as one text first and written in slices afterwards. Removed chunks leave the map at once, so that
 * no search finds them, and their rows go in slices too. Both are taken up again after a restart: `load` resumes the
 * stored texts, and removes what belongs to deleted chats and artifacts or to incognito agents.
 *
 * Keep in mind:
 * - A write joins the caller's transaction, and the records in `memory.chunks` follow after its commit.
 */

import { setImmediate } from 'node:timers/promises';
import { listOf, parseJson } from '@norv/shared/json';
import type { ChunkSource } from '@norv/shared/records/memory';
import { sha256Hex } from '#base/sha256.ts';
import { retryUntilStored } from '#db/outage.ts';
import { statement, valueStatement } from '#db/statements.ts';
import { id as newId } from '#db/store/core.ts';
import type { Store } from '#db/store/index.ts';
import { chunk, keywordOnly } from '../text.ts';
import type { ChunkMeta, MemoryEngine } from '../types.ts';
import type { Vectors } from '../vectors/index.ts';
import { type ChunkMap, readFactMetas } from './chunk-map.ts';
import type { SourceText } from './sources.ts';

/** Up to this many chunks are written or removed at once. More are processed in slices. */
const AT_ONCE = 12;
const SLICE_MS = 8;

/** Prefix of the keys under which texts wait to be written. */
const UNFINISHED = 'memory:unfinished:';

/**
 * Prefix of the keys that record which parts of a source people have deleted. The value holds hashes of texts, or
 * `WHOLE_TURN`.
 */
const DELETED = 'memory:deleted:';
/**
 * Stands for a whole chat turn. A hash would not find the turn again after a rename, because its text contains names.
 */
const WHOLE_TURN = 'turn';

/** A source that is being written in slices. */
interface Unfinished {
  source: SourceText;
  pieces: string[];
  written: number;
}

export class Archive {
  readonly map: ChunkMap;
  readonly #engine: MemoryEngine;
  readonly #vectors: Vectors;
  readonly #unfinished = new Map<string, Unfinished>();
  /** Removed chunks whose rows still have to be deleted. */
  readonly #removed = new Set<string>();
  #work: Promise<void> | null = null;
  #isStopped = false;

  constructor(engine: MemoryEngine, map: ChunkMap, vectors: Vectors) {
    this.#engine = engine;
    this.#vectors = vectors;
    this.map = map;
  }

  /** Loads the records in slices, and continues the work that the last process did not finish. */
  async load(): Promise<void> {
    while (this.map.loadPage()) {
      await setImmediate();
      if (this.#isStopped) return;
    }
    const isGone = this.#goneSources();
    this.#removeLater([...this.map.all()].filter(isGone).map(({ id }) => id));
    for (const key of this.#engine.store.heartbeatKeys(UNFINISHED)) this.#resume(key, isGone);
  }

  /**
   * Replaces all chunks of a source. With `onlyChanged`, does nothing if the archive already holds exactly this text.
   */
  write(source: SourceText, { onlyChanged = false } = {}): void {
    const { store } = this.#engine;
    const pieces =
      source.sourceType === 'memory_entry'
        ? [source.text]
        : (onlyChanged && this.#remaining(source)) || this.#withoutDeleted(source, chunk(source.text));
    if (onlyChanged && this.#isKept(source, pieces)) return;
    store.transaction(() => {
      const old = new Set(this.#removeSource(source.sourceType, source.sourceId));
      if (pieces.length <= AT_ONCE) {
        for (const piece of pieces) this.#insert(source, piece, old);
        return;
      }
      const key = keyOf(source);
      const unfinished = { source: { ...source, text: '' }, pieces };
      store.writeSetting(key, JSON.stringify(unfinished));
      store.afterCommit(() => {
        this.#unfinished.set(key, { ...unfinished, written: 0 });
        this.#start();
      });
    });
  }

  /** Whether the archive has chunks of this source, or had some that a person has deleted. */
  has(sourceType: ChunkSource, sourceId: string): boolean {
    const source = { sourceType, sourceId };
    return this.#rowsOf(source).length > 0 || this.#deletedOf(source).size > 0;
  }

  /** Removes a chunk that a person deleted. A rebuild does not restore it. */
  delete({ id, sourceType, sourceId }: ChunkMeta): void {
    const { store } = this.#engine;
    const source = { sourceType, sourceId };
    store.transaction(() => {
      const text = valueStatement<string>(store.db, 'SELECT text FROM chunks WHERE id = ?').get(id) ?? '';
      const isWholeTurn = sourceType === 'message' && this.#rowsOf(source).length === 1;
      const deleted = [...this.#deletedOf(source), isWholeTurn ? WHOLE_TURN : sha256Hex(text)];
      store.writeSetting(deletedKey(source), JSON.stringify(deleted));
      this.remove([id]);
    });
  }

  /** Removes all chunks of a source, and stops writing it. Returns how many there were. */
  removeSource(sourceType: ChunkSource, sourceId: string): number {
    return this.#engine.store.transaction(() => this.#removeSource(sourceType, sourceId)).length;
  }

  /** Removes all chunks for which the condition holds, and stops writing such sources. */
  removeWhere(isMeant: (source: SourceText | ChunkMeta) => boolean): number {
    this.map.complete();
    return this.#engine.store.transaction(() => {
      for (const [key, { source }] of this.#unfinished) if (isMeant(source)) this.#endWriting(key);
      return this.remove([...this.map.all()].filter(isMeant).map(({ id }) => id));
    });
  }

  remove(ids: readonly string[]): number {
    if (ids.length === 0) return 0;
    const { store } = this.#engine;
    if (ids.length > AT_ONCE) {
      store.afterCommit(() => this.#removeLater(ids));
      return ids.length;
    }
    store.transaction(() => {
      for (const id of ids) this.#deleteRow(id);
      store.afterCommit(() => this.#hide(ids));
    });
    return ids.length;
  }

  /** Call after the store has changed the project of these sources. */
  move(isMeant: (source: SourceText | ChunkMeta) => boolean, projectId: string): void {
    for (const chunk of this.map.all()) if (isMeant(chunk)) this.map.move(chunk, projectId);
    for (const { source } of this.#unfinished.values()) if (isMeant(source)) source.projectId = projectId;
  }

  /** Resolves when nothing is left to write or to remove. */
  async idle(): Promise<void> {
    while (this.#work) await this.#work;
  }

  stop(): void {
    this.#isStopped = true;
  }

  #withoutDeleted(source: SourceId, pieces: string[]): string[] {
    const deleted = this.#deletedOf(source);
    if (deleted.size === 0) return pieces;
    return deleted.has(WHOLE_TURN) ? [] : pieces.filter((piece) => !deleted.has(sha256Hex(piece)));
  }

  /**
   * The remaining pieces of a source of which people have deleted some, with today's masks; null for any other source.
   * A mask changes the text and its hashes, so cutting the text again would bring the deleted pieces back.
   */
  #remaining(source: SourceText): string[] | null {
    if (this.#deletedOf(source).size === 0) return null;
    const { store } = this.#engine;
    const maskFor = store.maskUser({ chatId: source.chatId });
    const sql = 'SELECT text FROM chunks WHERE source_type = ? AND source_id = ? ORDER BY rowid';
    const texts = valueStatement<string>(store.db, sql).all(source.sourceType, source.sourceId);
    return texts.length > 0 ? texts.map((text) => store.mask(text, maskFor)) : null;
  }

  #deletedOf(source: SourceId): ReadonlySet<unknown> {
    const deleted = parseJson(this.#engine.store.readSetting(deletedKey(source))?.value);
    return new Set(listOf(deleted));
  }

  #hide(ids: readonly string[]): void {
    for (const id of ids) this.map.remove(id);
    this.#vectors.removed(ids);
  }

  /** Hides the chunks at once, and deletes their rows in slices. */
  #removeLater(ids: readonly string[]): void {
    if (ids.length === 0) return;
    this.#hide(ids);
    for (const id of ids) this.#removed.add(id);
    this.#start();
  }

  #start(): void {
    this.#work ??= this.#finish().finally(() => {
      this.#work = null;
    });
  }

  async #finish(): Promise<void> {
    for (;;) {
      await setImmediate();
      if (this.#isStopped || this.#removed.size + this.#unfinished.size === 0) return;
      await retryUntilStored(() => !this.#isStopped && this.#slice());
    }
  }

  /** Does one slice of the work. Removals go first, because an old chunk may hold the hash of a new one. */
  #slice(): void {
    const { store } = this.#engine;
    const end = performance.now() + SLICE_MS;
    if (this.#removed.size > 0) {
      const deleted: string[] = [];
      store.transaction(() => {
        for (const id of this.#removed) {
          this.#deleteRow(id);
          deleted.push(id);
          if (performance.now() > end) break;
        }
      });
      for (const id of deleted) this.#removed.delete(id);
      return;
    }
    for (const [key, unfinished] of this.#unfinished) {
      this.#writeSlice(key, unfinished, end);
      return;
    }
  }

  #writeSlice(key: string, { source, pieces, written }: Unfinished, end: number): void {
    const { store } = this.#engine;
    let next = written;
    store.transaction(() => {
      while (next < pieces.length && performance.now() < end) this.#insert(source, pieces[next++] ?? '');
      if (next === pieces.length) store.deleteSetting(key);
    });
    if (next === pieces.length) this.#unfinished.delete(key);
    else this.#unfinished.set(key, { source, pieces, written: next });
  }

  #removeSource(sourceType: ChunkSource, sourceId: string): string[] {
    this.#endWriting(keyOf({ sourceType, sourceId }));
    const ids = this.#rowsOf({ sourceType, sourceId }).map(({ id }) => id);
    const kept = ids.filter((id) => !this.#removed.has(id));
    this.remove(kept);
    return kept;
  }

  #endWriting(key: string): void {
    if (!this.#unfinished.has(key)) return;
    const { store } = this.#engine;
    store.deleteSetting(key);
    store.afterCommit(() => this.#unfinished.delete(key));
  }

  /** Writes a source again that was interrupted when the daemon stopped. Chunks that already exist are skipped. */
  #resume(key: string, isGone: (source: SourceText) => boolean): void {
    if (this.#unfinished.has(key)) return;
    const { store } = this.#engine;
    const stored = JSON.parse(store.readSetting(key)?.value ?? 'null') as Omit<Unfinished, 'written'> | null;
    if (!stored || isGone(stored.source)) {
      store.deleteSetting(key);
      return;
    }
    const { source } = stored;
    const pieces = this.#withoutDeleted(source, stored.pieces);
    const wanted = new Set(pieces.map((piece) => hashOf(source, piece)));
    const old = this.#rowsOf(source).filter(({ hash }) => !wanted.has(hash));
    this.#removeLater(old.map(({ id }) => id));
    this.#unfinished.set(key, { source, pieces, written: 0 });
    this.#start();
  }

  #rowsOf({ sourceType, sourceId }: SourceId): ChunkRow[] {
    const sql = 'SELECT id, hash FROM chunks WHERE source_type = ? AND source_id = ?';
    return statement<ChunkRow>(this.#engine.store.db, sql).all(sourceType, sourceId);
  }

  /**
   * Writes one chunk, unless another source already has a chunk with the same heading and text. `old` are the chunks
   * that this version of the source replaces.
   */
  #insert(source: SourceText, text: string, old: ReadonlySet<string> = NO_IDS): void {
    const { store, workspaceId } = this.#engine;
    const { sourceType, sourceId, agentId, projectId, chatId, time, priority } = source;
    const id = newId('chk');
    const hash = hashOf(source, text);
    const embed = source.embed !== false && !keywordOnly(text);
    const insert = () =>
      valueStatement<number>(
        store.db,
        `INSERT INTO chunks (id, workspace_id, source_type, source_id, agent_id, project_id, chat_id, heading, text,
           hash, time, embed)
         VALUES (@id, @workspaceId, @sourceType, @sourceId, @agentId, @projectId, @chatId, @heading, @text,
           @hash, @time, @embed)
         ON CONFLICT (hash) DO NOTHING RETURNING rowid`,
      ).get({
        id,
        workspaceId,
        sourceType,
        sourceId,
        agentId,
        projectId,
        chatId,
        heading: source.heading,
        text,
        hash,
        time,
        embed: embed ? 1 : 0,
      });
    const rowid = insert() ?? (this.#freeHash(hash, old) ? insert() : undefined);
    if (rowid === undefined) return;
    const fact = (sourceType === 'memory_entry' && readFactMetas(store, [sourceId]).get(sourceId)) || null;
    const added: ChunkMeta = {
      id,
      rowid,
      sourceType,
      sourceId,
      agentId,
      projectId,
      chatId,
      time,
      embed,
      fact,
    };
    this.#vectors.queueJobs([added], priority);
    store.afterCommit(() => {
      this.map.add(added);
      this.#vectors.written([added], priority);
    });
  }

  #deleteRow(id: string): void {
    statement(this.#engine.store.db, 'DELETE FROM chunks WHERE id = ?').run(id);
  }

  /** Deletes the row that has this hash, if its chunk is removed or about to be. */
  #freeHash(hash: string, old: ReadonlySet<string>): boolean {
    const { db } = this.#engine.store;
    const id = valueStatement<string>(db, 'SELECT id FROM chunks WHERE hash = ?').get(hash);
    if (id === undefined || !(old.has(id) || this.#removed.has(id))) return false;
    this.#deleteRow(id);
    return true;
  }

  /** Whether the archive holds exactly these pieces of the source, in the same place. */
  #isKept(source: SourceText, pieces: readonly string[]): boolean {
    const { db } = this.#engine.store;
    const { agentId, projectId, chatId, time } = source;
    if (this.#unfinished.has(keyOf(source))) return false;
    const rows = this.#rowsOf(source);
    const isInPlace = rows.every(({ id }) => {
      const kept = this.map.get(id);
      return (
        kept?.agentId === agentId &&
        kept.projectId === projectId &&
        kept.chatId === chatId &&
        kept.time === time &&
        (source.embed !== false || !kept.embed)
      );
    });
    if (!isInPlace) return false;
    const wanted = new Set(pieces.map((piece) => hashOf(source, piece)));
    if (rows.some(({ hash }) => !wanted.delete(hash))) return false;
    // Missing pieces are fine only if another source has the same text.
    const other = valueStatement<string>(db, 'SELECT id FROM chunks WHERE hash = ?');
    return [...wanted].every((hash) => {
      const id = other.get(hash);
      return id !== undefined && this.map.get(id) !== undefined;
    });
  }

  /**
   * Returns a test for chunks whose chat or artifact was deleted, and for those of incognito agents. Their removal may
   * have been interrupted.
   */
  #goneSources(): (source: ChunkMeta | SourceText) => boolean {
    const ids = (sql: string) => new Set(valueStatement<string>(this.#engine.store.db, sql).all());
    const chats = ids('SELECT id FROM chats WHERE deleted IS NOT NULL');
    const artifacts = ids('SELECT id FROM artifacts WHERE deleted IS NOT NULL');
    const isHidden = isWorkOf(this.#engine.store, ids('SELECT id FROM agents WHERE incognito = 1'));
    return (source) => {
      if (isHidden(source)) return true;
      if (source.sourceType === 'message') return source.chatId !== null && chats.has(source.chatId);
      return source.sourceType === 'artifact' && artifacts.has(source.sourceId);
    };
  }
}

/** Returns a test for what these agents did and what colleagues did for them, except for facts. */
export function isWorkOf(
  { db }: Store,
  agentIds: ReadonlySet<string>,
): (source: ChunkMeta | SourceText) => boolean {
  const delegated = valueStatement<string>(
    db,
    `WITH delegated AS MATERIALIZED (
       SELECT id FROM tasks WHERE delegated_by IN (SELECT value FROM json_each(?))
     )
     SELECT id FROM delegated UNION ALL SELECT id FROM messages WHERE task_id IN delegated`,
  );
  const ofColleagues = new Set(delegated.all(JSON.stringify([...agentIds])));
  return ({ sourceType, sourceId, agentId }) =>
    sourceType !== 'memory_entry' && (agentIds.has(agentId ?? '') || ofColleagues.has(sourceId));
}

type SourceId = Pick<SourceText, 'sourceType' | 'sourceId'>;

interface ChunkRow {
  id: string;
  hash: string;
}

const NO_IDS: ReadonlySet<string> = new Set();

function keyOf({ sourceType, sourceId }: SourceId): string {
  return `${UNFINISHED}${sourceType}:${sourceId}`;
}

function deletedKey({ sourceType, sourceId }: SourceId): string {
  return `${DELETED}${sourceType}:${sourceId}`;
}

/**
 * The hash by which equal chunks are stored only once. That of a fact includes its id, because two people may enter the
 * same sentence, and each has to find their own.
 */
function hashOf({ sourceType, sourceId, heading }: SourceText, text: string): string {
  const content = `${heading}\n${text}`;
  return sha256Hex(sourceType === 'memory_entry' ? `${content}\n${sourceId}` : content);
}
