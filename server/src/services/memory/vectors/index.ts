import type { Memory } from '../index.ts';
import type { ChunkMeta, ChunkPriority, MemoryEngine } from '../types.ts';
import type { QueryVector } from './query-vectors.ts';

/** The vectors of the chunks: the embedding models, the jobs that make the vectors, and the index that is searched. */
export class Vectors {
  protected readonly engine: MemoryEngine;
  protected readonly memory: Memory;

  constructor(engine: MemoryEngine, memory: Memory) {
    this.engine = engine;
    this.memory = memory;
  }

  /** Called once per start, when all chunks are in the map: loads the indexes and chooses a model. */
  async load(): Promise<void> {}

  /** Called every five seconds once `load` has ended. */
  tick(): void {}

  /** Whether and why the choice is no model; throws 400. Called before `choose`. */
  assertChoice(_choice: string): void {}

  /** The owner has chosen a model, or "auto". The choice is stored already. */
  choose(_choice: string): void {}

  /** Queues the jobs for new chunks. Called inside the transaction that writes them. */
  queueJobs(_chunks: readonly ChunkMeta[], _priority: ChunkPriority): void {}

  /** Called after the commit, when the chunks are in the map. */
  written(_chunks: readonly ChunkMeta[], _priority: ChunkPriority): void {}

  /** Called after the commit, when the chunks are no longer in the map. Their rows may go a little later. */
  removed(_ids: readonly string[]): void {}

  /** Makes every job due again; with `deadOnly` only those that were given up. */
  revive(_options?: { deadOnly?: boolean }): void {}

  /** More jobs are waiting than the harvest of chats may add to. */
  backpressure(): boolean {
    return false;
  }

  /** Works until no job is due. */
  async idle(): Promise<void> {}

  /** Whether a job is due, or a model is being chosen. */
  busy(): boolean {
    return false;
  }

  stop(): void {}

  /** The vector of a question. Null if there is no model, or if it doesn't answer in time. Never rejects. */
  async requestVector(_question: string): Promise<QueryVector | null> {
    return null;
  }

  /** The `count` chunks most similar to the question among the `candidates` nearest allowed ones, best first. */
  nearest(
    _query: QueryVector,
    _candidates: number,
    _count: number,
    _allowed: (chunkId: string) => boolean,
  ): { chunkId: string; cosine: number }[] {
    return [];
  }
}
