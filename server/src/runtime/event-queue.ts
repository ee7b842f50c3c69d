import type { RunEvent } from './adapter.ts';

/** Turns pushed events into the stream of a run. The queue is unbounded, keeps the order, and serves one reader. */
export class EventQueue<T extends object = RunEvent> implements AsyncIterable<T> {
  #kept: T[] = [];
  #closed = false;
  #waiting: ((result: IteratorResult<T, undefined>) => void) | null = null;

  /** Adds an event. Ignored once the queue is closed. */
  push(item: T): void {
    if (this.#closed) return;
    if (this.#waiting) this.#answer({ value: item, done: false });
    else this.#kept.push(item);
  }

  /** Ends the stream after the events that were already pushed. */
  close(): void {
    this.#closed = true;
    this.#answer({ value: undefined, done: true });
  }

  [Symbol.asyncIterator](): AsyncIterator<T, undefined> {
    return { next: () => this.#next() };
  }

  #next(): Promise<IteratorResult<T, undefined>> {
    const item = this.#kept.shift();
    if (item) return Promise.resolve({ value: item, done: false });
    if (this.#closed) return Promise.resolve({ value: undefined, done: true });
    return new Promise((resolve) => {
      this.#waiting = resolve;
    });
  }

  #answer(result: IteratorResult<T, undefined>): void {
    const waiting = this.#waiting;
    this.#waiting = null;
    waiting?.(result);
  }
}
