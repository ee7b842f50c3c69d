import { popcount32, wordsFor } from './quantize.ts';

export interface Neighbour {
  chunkId: string;
  /** The number of differing bits. */
  distance: number;
}

const MIN_CAPACITY = 1024;
const MAX_TOMBSTONES = 64;
/**
 * A sort key is the distance times this number plus the row, so that of two equally distant rows the earlier one comes
 * first.
 */
const ROWS = 2 ** 32;

/**
 * The binary vectors of one embedding model in one contiguous matrix, with a row per chunk. A removed chunk's row stays
 * as a tombstone until enough of them are worth a compaction.
 */
export class RamIndex {
  readonly dim: number;
  readonly #words: number;
  #matrix: Uint32Array;
  #dead: Uint8Array;
  #chunkIds: string[] = [];
  #rows = new Map<string, number>();
  #tombstones = 0;

  /** The index grows beyond `capacity` if needed. */
  constructor(dim: number, capacity = MIN_CAPACITY) {
    this.dim = dim;
    this.#words = wordsFor(dim);
    this.#matrix = new Uint32Array(capacity * this.#words);
    this.#dead = new Uint8Array(capacity);
  }

  /** The number of chunks that a search can find. */
  get size(): number {
    return this.#rows.size;
  }

  /** The memory of matrix and tombstones, without the chunk ids. */
  get bytes(): number {
    return this.#matrix.byteLength + this.#dead.byteLength;
  }

  has(chunkId: string): boolean {
    return this.#rows.has(chunkId);
  }

  /** Adds a chunk, or replaces its vector. */
  add(chunkId: string, bin: Uint32Array): void {
    let row = this.#rows.get(chunkId);
    if (row === undefined) {
      row = this.#chunkIds.length;
      if (row === this.#dead.length) this.#grow();
      this.#chunkIds.push(chunkId);
      this.#rows.set(chunkId, row);
    }
    this.#matrix.set(bin.subarray(0, this.#words), row * this.#words);
  }

  remove(chunkId: string): void {
    const row = this.#rows.get(chunkId);
    if (row === undefined) return;
    this.#rows.delete(chunkId);
    this.#dead[row] = 1;
    this.#tombstones++;
    if (this.#tombstones > MAX_TOMBSTONES && this.#tombstones > this.#chunkIds.length / 10) this.#compact();
  }

  /** A copy of the chunk's vector. */
  vector(chunkId: string): Uint32Array | null {
    const row = this.#rows.get(chunkId);
    return row === undefined ? null : this.#matrix.slice(row * this.#words, (row + 1) * this.#words);
  }

  /**
   * The `k` nearest chunks that pass the filter, nearest first. The filter is asked only about chunks that are near
   * enough, because it costs more than the distance.
   */
  search(query: Uint32Array, k: number, allowed?: (chunkId: string) => boolean): Neighbour[] {
    const words = this.#words;
    const matrix = this.#matrix;
    const nearest = new SmallestKeys(k);
    let limit = Number.POSITIVE_INFINITY;
    for (let row = 0, at = 0; row < this.#chunkIds.length; row++, at += words) {
      let distance = 0;
      for (let i = 0; i < words; i++) distance += popcount32((matrix[at + i] ?? 0) ^ (query[i] ?? 0));
      if (distance >= limit || this.#dead[row] === 1) continue;
      if (allowed && !allowed(this.#chunkIds[row] ?? '')) continue;
      nearest.add(distance * ROWS + row);
      if (nearest.isFull) limit = Math.floor(nearest.largest / ROWS);
    }
    return nearest.sorted().map((key) => ({
      chunkId: this.#chunkIds[key % ROWS] ?? '',
      distance: Math.floor(key / ROWS),
    }));
  }

  #grow(): void {
    const capacity = Math.max(1, this.#dead.length * 2);
    const matrix = new Uint32Array(capacity * this.#words);
    matrix.set(this.#matrix);
    const dead = new Uint8Array(capacity);
    dead.set(this.#dead);
    this.#matrix = matrix;
    this.#dead = dead;
  }

  #compact(): void {
    const words = this.#words;
    const live = [...this.#rows].sort(([, a], [, b]) => a - b);
    const capacity = Math.max(MIN_CAPACITY, live.length * 2);
    const matrix = new Uint32Array(capacity * words);
    live.forEach(([, row], i) => {
      matrix.set(this.#matrix.subarray(row * words, (row + 1) * words), i * words);
    });
    this.#matrix = matrix;
    this.#dead = new Uint8Array(capacity);
    this.#chunkIds = live.map(([chunkId]) => chunkId);
    this.#rows = new Map(this.#chunkIds.map((chunkId, i) => [chunkId, i]));
    this.#tombstones = 0;
  }
}

/** Keeps the smallest of all numbers added to it, in a binary heap whose root is the largest one kept. */
class SmallestKeys {
  readonly #heap: Float64Array;
  #count = 0;

  constructor(size: number) {
    this.#heap = new Float64Array(size);
  }

  get isFull(): boolean {
    return this.#count === this.#heap.length;
  }

  get largest(): number {
    return this.#at(0);
  }

  add(key: number): void {
    if (!this.isFull) this.#rise(this.#count++, key);
    else if (key < this.largest) this.#sink(key);
  }

  sorted(): number[] {
    return [...this.#heap.subarray(0, this.#count).sort()];
  }

  /** Inserts the key at the free position, and moves it up past smaller parents. */
  #rise(free: number, key: number): void {
    let place = free;
    for (let parent = (place - 1) >> 1; place > 0 && this.#at(parent) < key; parent = (place - 1) >> 1) {
      this.#heap[place] = this.#at(parent);
      place = parent;
    }
    this.#heap[place] = key;
  }

  /** Replaces the root with the key, and moves it down past larger children. */
  #sink(key: number): void {
    let place = 0;
    for (;;) {
      const left = 2 * place + 1;
      if (left >= this.#count) break;
      const child = left + 1 < this.#count && this.#at(left + 1) > this.#at(left) ? left + 1 : left;
      if (this.#at(child) <= key) break;
      this.#heap[place] = this.#at(child);
      place = child;
    }
    this.#heap[place] = key;
  }

  #at(place: number): number {
    return this.#heap[place] ?? 0;
  }
}
