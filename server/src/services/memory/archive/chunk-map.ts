import { statement } from '#db/statements.ts';
import type { Store } from '#db/store/index.ts';
import type { ChunkMeta, FactMeta } from '../types.ts';

/** One page takes a few milliseconds. */
const PAGE = 500;

/**
 * The records of all chunks, by id and by row id. SQLite reuses row ids after a deletion, so a row id that was read
 * before an `await` may belong to another chunk afterwards.
 *
 * The records are loaded page by page. Chunks may be written, moved or removed meanwhile, because each page reads the
 * current state of the table. Call `complete` before looking for all chunks of a kind.
 */
export class ChunkMap {
  readonly #byId = new Map<string, ChunkMeta>();
  /** An array, because a `Map` of this size holds the event loop when it grows. */
  readonly #byRow: (ChunkMeta | undefined)[] = [];
  #lastSerial = 0;
  #embedCount = 0;
  /** Null after the latest chunk was removed, until `latestTime` is read again. */
  #latestTime: string | null = '';
  readonly #store: Store;
  readonly #workspaceId: string;
  /** The row up to which the records are loaded; null when all are. */
  #loadedRow: number | null = 0;

  constructor(store: Store, workspaceId: string) {
    this.#store = store;
    this.#workspaceId = workspaceId;
  }

  get size(): number {
    return this.#byId.size;
  }

  get isComplete(): boolean {
    return this.#loadedRow === null;
  }

  /** The number of chunks that get vectors. */
  get embedCount(): number {
    return this.#embedCount;
  }

  /** The time of the latest chunk, null without chunks. */
  get latestTime(): string | null {
    if (this.#latestTime === null) {
      this.#latestTime = '';
      for (const { time } of this.all()) if (time > this.#latestTime) this.#latestTime = time;
    }
    return this.#latestTime || null;
  }

  /** The serial number of the chunk that was added last. Whatever is added later has a higher one. */
  get lastSerial(): number {
    return this.#lastSerial;
  }

  get(id: string): ChunkMeta | undefined {
    return this.#byId.get(id);
  }

  atRow(rowid: number): ChunkMeta | undefined {
    return this.#byRow[rowid];
  }

  all(): IterableIterator<ChunkMeta> {
    return this.#byId.values();
  }

  /** Loads the next records. Returns false when there are no more. */
  loadPage(): boolean {
    if (this.#loadedRow === null) return false;
    const rows = statement<ChunkRow>(
      this.#store.db,
      `SELECT c.rowid AS rowid, c.id, c.source_type AS sourceType, c.source_id AS sourceId, c.agent_id AS agentId,
         c.project_id AS projectId, c.chat_id AS chatId, c.time, c.embed,
         f.id AS factId, f.valid_until IS NULL AS valid, f.importance, f.scope, f.source_type AS source, f.kind,
         f.user_id AS userId
       FROM chunks c
       LEFT JOIN memory_entries f ON f.id = CASE WHEN c.source_type = 'memory_entry' THEN c.source_id END
       WHERE c.rowid > ? AND c.workspace_id = ? ORDER BY c.rowid LIMIT ${PAGE}`,
    ).all(this.#loadedRow, this.#workspaceId);
    for (const row of rows) if (!this.#byId.has(row.id)) this.add(toMeta(row));
    this.#loadedRow = rows.length < PAGE ? null : (rows.at(-1)?.rowid ?? null);
    return this.#loadedRow !== null;
  }

  /** Loads what is missing at once. With 100,000 chunks that takes half a second right after the start. */
  complete(): void {
    while (this.loadPage());
  }

  add(chunk: ChunkMeta): void {
    this.remove(chunk.id);
    chunk.serial = ++this.#lastSerial;
    if (chunk.embed) this.#embedCount++;
    if (this.#latestTime !== null && chunk.time > this.#latestTime) this.#latestTime = chunk.time;
    this.#byId.set(chunk.id, chunk);
    this.#byRow[chunk.rowid] = chunk;
  }

  remove(id: string): void {
    const chunk = this.#byId.get(id);
    if (!chunk) return;
    this.#byId.delete(id);
    if (chunk.embed) this.#embedCount--;
    if (chunk.time === this.#latestTime) this.#latestTime = null;
    if (this.#byRow[chunk.rowid] === chunk) this.#byRow[chunk.rowid] = undefined;
  }

  move(chunk: ChunkMeta, projectId: string): void {
    chunk.projectId = projectId;
  }

  changeFact(id: string, change: Partial<Pick<FactMeta, 'valid' | 'userId'>>): void {
    const fact = this.#byId.get(id)?.fact;
    if (fact) Object.assign(fact, change);
  }
}

interface ChunkRow extends Omit<ChunkMeta, 'embed' | 'fact'>, Omit<FactMeta, 'valid'> {
  embed: number;
  factId: string | null;
  valid: number;
}

function toMeta(row: ChunkRow): ChunkMeta {
  const { rowid, id, sourceType, sourceId, agentId, projectId, chatId, time } = row;
  const { importance, scope, source, kind, userId } = row;
  return {
    id,
    rowid,
    sourceType,
    sourceId,
    agentId,
    projectId,
    chatId,
    time,
    embed: row.embed === 1,
    fact: row.factId === null ? null : { valid: row.valid === 1, importance, scope, source, kind, userId },
  };
}
