import type { ChunkSource } from '@norv/shared/records/memory';
import { arrayStatement, statement } from '#db/statements.ts';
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
  /** One copy of each text that many rows share. SQLite returns a new string for each row. */
  readonly #repeated = new Map<string, string>();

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
    const rows = arrayStatement<ChunkRow>(
      this.#store.db,
      `SELECT rowid, id, source_type, source_id, agent_id, project_id, chat_id, time, embed FROM chunks
       WHERE rowid > ? AND workspace_id = ? ORDER BY rowid LIMIT ${PAGE}`,
    ).all(this.#loadedRow, this.#workspaceId);
    const facts = readFactMetas(
      this.#store,
      rows.flatMap(([, , sourceType, sourceId]) => (sourceType === 'memory_entry' ? [sourceId] : [])),
    );
    for (const row of rows) if (!this.#byId.has(row[1])) this.add(this.#toMeta(row, facts));
    this.#loadedRow = rows.length < PAGE ? null : (rows.at(-1)?.[0] ?? null);
    if (this.#loadedRow === null) this.#repeated.clear();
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

  #toMeta(row: ChunkRow, facts: ReadonlyMap<string, FactMeta>): ChunkMeta {
    const [rowid, id, sourceType, sourceId, agentId, projectId, chatId, time, embed] = row;
    return {
      id,
      rowid,
      sourceType: this.#shared(sourceType),
      sourceId,
      agentId: this.#shared(agentId),
      projectId: this.#shared(projectId),
      chatId: this.#shared(chatId),
      time,
      embed: embed === 1,
      fact: (sourceType === 'memory_entry' && facts.get(sourceId)) || null,
    };
  }

  #shared<T extends string | null>(text: T): T {
    if (text === null) return text;
    const known = this.#repeated.get(text);
    if (known === undefined) this.#repeated.set(text, text);
    return (known ?? text) as T;
  }
}

type ChunkRow = [
  rowid: number,
  id: string,
  sourceType: ChunkSource,
  sourceId: string,
  agentId: string | null,
  projectId: string | null,
  chatId: string | null,
  time: string,
  embed: number,
];

/** Returns what the search needs to know of these facts, by their ids. */
export function readFactMetas({ db }: Pick<Store, 'db'>, ids: readonly string[]): Map<string, FactMeta> {
  if (ids.length === 0) return new Map();
  const rows = statement<Omit<FactMeta, 'valid'> & { id: string; valid: number }>(
    db,
    `SELECT id, valid_until IS NULL AS valid, importance, scope, source_type AS source, kind, user_id AS userId
     FROM memory_entries WHERE id IN (SELECT value FROM json_each(?))`,
  ).all(JSON.stringify(ids));
  return new Map(rows.map(({ id, valid, ...meta }) => [id, { ...meta, valid: valid === 1 }]));
}
