import { wavSize } from './wav.ts';

const FIRST_BYTES = 4_000;

/** Collects the sound of an utterance up to a size limit. Many small pieces cost no more memory than a few large ones. */
export class Recording {
  readonly #maxBytes: number;
  #buffer = Buffer.alloc(0);
  #length = 0;
  #isFull = false;

  /** `maxBytes` is the largest size of the recording as a WAV file. */
  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  /** Adds sound. If it does not fit any more, drops it and everything after it. */
  append(pcm: Uint8Array): void {
    const length = this.#length + pcm.length;
    this.#isFull ||= wavSize(length) > this.#maxBytes;
    if (this.#isFull) return;
    if (length > this.#buffer.length) {
      const larger = Buffer.allocUnsafe(Math.max(FIRST_BYTES, 2 * length));
      this.#buffer.copy(larger, 0, 0, this.#length);
      this.#buffer = larger;
    }
    this.#buffer.set(pcm, this.#length);
    this.#length = length;
  }

  /** Everything collected so far, without a copy. */
  sound(): Buffer {
    return this.#buffer.subarray(0, this.#length);
  }

  clear(): void {
    this.#buffer = Buffer.alloc(0);
    this.#length = 0;
  }
}
