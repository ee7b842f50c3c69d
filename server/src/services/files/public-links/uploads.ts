/** Tracks the running uploads, so that an object is never deleted before its upload has ended. */
export class Uploads {
  readonly #running = new Map<string, Promise<void>>();
  readonly #doomed = new Set<string>();

  /** Runs an upload. `isDoomed` returns whether the object is to be deleted meanwhile. */
  async run<T>(key: string, upload: (isDoomed: () => boolean) => Promise<T>): Promise<T> {
    const running = upload(() => this.#doomed.has(key));
    const end = () => {
      this.#running.delete(key);
      this.#doomed.delete(key);
    };
    this.#running.set(key, running.then(end, end));
    return running;
  }

  isRunning(key: string): boolean {
    return this.#running.has(key);
  }

  /** Marks a running upload, so that it ends without returning a link. */
  doom(key: string): void {
    if (this.isRunning(key)) this.#doomed.add(key);
  }

  /** Waits for the end of the object's upload. Never rejects. */
  async ended(key: string): Promise<void> {
    await this.#running.get(key);
  }
}
