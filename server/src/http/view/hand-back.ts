/**
 * Keeps what people paste into a computer apart from its hand-back, which empties the clipboard: nothing may arrive
 * there afterwards.
 */
export class HandBacks {
  /** By computer key. While one is in here, nothing new is written into its clipboard. */
  readonly handingBack = new Set<string>();
  /** By computer key, what is still on its way into it. */
  readonly #clipboardWrites = new Map<string, Set<Promise<unknown>>>();

  /** Waits for a write that has begun, and lets a hand-back wait for it. */
  async clipboardWrite<T>(key: string, write: Promise<T>): Promise<T> {
    const writes = this.#clipboardWrites.get(key) ?? new Set();
    this.#clipboardWrites.set(key, writes.add(write));
    try {
      return await write;
    } finally {
      writes.delete(write);
      if (writes.size === 0) this.#clipboardWrites.delete(key);
    }
  }

  /** Runs a hand-back, once everything that is on its way has arrived. */
  async handBack<T>(key: string, work: () => Promise<T>): Promise<T> {
    this.handingBack.add(key);
    try {
      await Promise.allSettled(this.#clipboardWrites.get(key) ?? []);
      return await work();
    } finally {
      this.handingBack.delete(key);
    }
  }
}
