import type { ChildEnd } from './classify.ts';
import { type ChildRun, runChild } from './run.ts';

/**
 * A fixed number of slots with a first-come queue. A released slot passes straight to the first in the queue, so
 * nobody waits while a slot is free, and a new arrival cannot overtake.
 */
export class Slots {
  readonly #max: number;
  #active = 0;
  /** The functions that hand a slot to a waiting caller, in the order of arrival. */
  readonly #queue = new Set<() => void>();

  constructor(max: number) {
    this.#max = max;
  }

  get active(): number {
    return this.#active;
  }

  get waiting(): number {
    return this.#queue.size;
  }

  tryTake(): boolean {
    if (this.#active >= this.#max) return false;
    this.#active++;
    return true;
  }

  /**
   * Queues for a slot after `tryTake` has failed, without `waitMs` for as long as it takes. The signal must not have
   * fired yet. Only `taken` needs a release.
   */
  wait(waitMs?: number, signal?: AbortSignal): Promise<'taken' | 'timeout' | 'aborted'> {
    return new Promise((resolve) => {
      const endWith = (outcome: 'taken' | 'timeout' | 'aborted') => () => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
        this.#queue.delete(handOver);
        resolve(outcome);
      };
      const handOver = endWith('taken');
      const onAbort = endWith('aborted');
      const timer = waitMs === undefined ? undefined : setTimeout(endWith('timeout'), waitMs);
      signal?.addEventListener('abort', onAbort);
      this.#queue.add(handOver);
    });
  }

  release(): void {
    const [handOver] = this.#queue;
    if (handOver) handOver();
    else this.#active--;
  }
}

/** Runs a child on a slot that the caller has taken, and releases the slot when the process is gone. */
export function runOnSlot(slots: Slots, run: ChildRun): Promise<ChildEnd> {
  // The caller may have been stopped since the slot was handed over.
  if (run.signal?.aborted) {
    slots.release();
    return Promise.resolve({ kind: 'aborted' });
  }
  const { done, exited } = runChild(run);
  void exited.then(() => slots.release());
  return done;
}
