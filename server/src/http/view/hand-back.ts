/**
 * Coordinates pasting into a computer with handing it back to the agent. The hand-back empties the computer's
 * clipboard, and no pasted content may arrive after that.
 */
export class HandBacks {
  /** The keys of the computers that are being handed back. Nothing new may be written to their clipboards. */
  readonly handingBack = new Set<string>();
  /** The unfinished writes to each clipboard, by computer key. */
  readonly #clipboardWrites = new Map<string, Set<Promise<unknown>>>();

  /** Waits for a write that has started, and makes a hand-back of the computer wait for it too. */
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

  /** Runs a hand-back after all unfinished writes to the clipboard. */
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
