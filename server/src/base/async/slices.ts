import { setImmediate } from 'node:timers/promises';

const SLICE_MS = 4;

/** Divides a long loop into slices of a few milliseconds. Create one per job, and await `pause` after each item. */
export class Slices {
  #sliceStart = performance.now();

  /** Lets the event loop run if the current slice is used up. */
  async pause(): Promise<void> {
    if (performance.now() - this.#sliceStart < SLICE_MS) return;
    await setImmediate();
    this.#sliceStart = performance.now();
  }
}
