/** The uploads that are running, so that no deletion overtakes the upload of its object. */
export class Uploads {
  readonly #running = new Map<string, Promise<void>>();
  readonly #doomed = new Set<string>();

  /** Runs the upload of an object. `isDoomed` tells it whether a deletion has taken up the object meanwhile. */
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

  /** Lets the object's upload end without a link, if one is running. */
  doom(key: string): void {
    if (this.isRunning(key)) this.#doomed.add(key);
  }

  /** Waits for the end of the object's upload. Never rejects. */
  async ended(key: string): Promise<void> {
    await this.#running.get(key);
  }
}
