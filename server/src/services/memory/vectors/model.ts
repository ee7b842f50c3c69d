import type { MemoryModel } from '@norv/shared/records/memory';
import type { Embedder } from './embedder.ts';
import { JobList } from './job-list.ts';
import { RamIndex } from './ram-index.ts';

/** An embedding model, with the values of its row and its vectors and jobs in memory. */
export class Model {
  readonly id: string;
  readonly provider: string;
  readonly name: string;
  readonly dim: number;
  status: MemoryModel['status'];
  /** When the status changed last. */
  changed: string | null;
  /** Null if the model's provider is unknown to this version. */
  embedder: Embedder | null;
  /** The vectors and jobs in memory; null for an old model. */
  work: ModelWork | null = null;
  /** The number of vectors in the table, once it was counted or the model was retired. */
  storedVectors: number | null = null;

  constructor(row: ModelRow, embedder: Embedder | null) {
    this.id = row.id;
    this.provider = row.provider;
    this.name = row.name;
    this.dim = row.dim;
    this.status = row.status;
    this.changed = row.changed;
    this.embedder = embedder;
  }
}

export interface ModelRow {
  id: string;
  provider: string;
  name: string;
  dim: number;
  status: MemoryModel['status'];
  changed: string | null;
}

export class ModelWork {
  readonly index: RamIndex;
  readonly jobs = new JobList();
  /** Whether all stored vectors are in the index. Searches don't use it before. */
  hasVectors = false;
  /** Whether vectors and jobs are loaded and each chunk without a vector has a job. Nothing is embedded before. */
  isComplete = false;

  /** `expected` is the number of vectors to make room for. */
  constructor(dim: number, expected: number) {
    this.index = new RamIndex(dim, expected);
  }
}
