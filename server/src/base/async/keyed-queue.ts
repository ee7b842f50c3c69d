/**
 * Runs jobs with the same key one after another, in the order in which they were added. Jobs with different keys run at
 * the same time.
 */
export class KeyedQueue {
  /** By key, a promise that resolves when the last added job has ended. */
  readonly #tails = new Map<string, Promise<void>>();

  /** The number of keys that have a running or waiting job. */
  get size(): number {
    return this.#tails.size;
  }

  /** Whether a job with this key is running or waiting. */
  has(key: string): boolean {
    return this.#tails.has(key);
  }

  /**
   * Adds a job and settles like it. The job never starts before this call returns, and starts also if the one before it
   * failed. A job must not wait for a later one with its own key, because neither would ever end.
   */
  run<T>(key: string, job: () => T | Promise<T>): Promise<T> {
    const result = this.ended(key).then(job);
    const end = () => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    };
    const tail = result.then(end, end);
    this.#tails.set(key, tail);
    return result;
  }

  /** Resolves when the jobs that the key has now have ended. Never rejects. */
  ended(key: string): Promise<void> {
    return this.#tails.get(key) ?? Promise.resolve();
  }

  /** Resolves when no key has a job any more. Never rejects. */
  async idle(): Promise<void> {
    while (this.#tails.size > 0) await Promise.all(this.#tails.values());
  }
}
