import type { ChunkMeta, FactMeta } from '../types.ts';

/**
 * The records of all chunks, by id and by row id. Row ids are used again after a deletion, so one that was noted
 * before an `await` may name another chunk afterwards.
 */
export class ChunkMap {
  readonly #byId = new Map<string, ChunkMeta>();
  readonly #byRow = new Map<number, ChunkMeta>();

  get size(): number {
    return this.#byId.size;
  }

  get(id: string): ChunkMeta | undefined {
    return this.#byId.get(id);
  }

  atRow(rowid: number): ChunkMeta | undefined {
    return this.#byRow.get(rowid);
  }

  all(): IterableIterator<ChunkMeta> {
    return this.#byId.values();
  }

  add(chunk: ChunkMeta): void {
    this.#byId.set(chunk.id, chunk);
    this.#byRow.set(chunk.rowid, chunk);
  }

  remove(id: string): void {
    const chunk = this.#byId.get(id);
    if (!chunk) return;
    this.#byId.delete(id);
    if (this.#byRow.get(chunk.rowid) === chunk) this.#byRow.delete(chunk.rowid);
  }

  move(chunk: ChunkMeta, projectId: string): void {
    chunk.projectId = projectId;
  }

  changeFact(id: string, change: Partial<Pick<FactMeta, 'valid' | 'userId'>>): void {
    const fact = this.#byId.get(id)?.fact;
    if (fact) Object.assign(fact, change);
  }
}
