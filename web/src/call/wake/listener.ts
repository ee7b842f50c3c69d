/**
 * Listens for the wake word that opens the quick call.
 *
 * Keep in mind:
 * - The desktop app's panel shows the route `#/quick-call` in a transparent window, so nothing of the page may paint
 *   behind it.
 * - While the panel is hidden, `WakeWordListener` compares the microphone with the person's recordings. The listener
 *   runs all day: it works only when a block of sound arrives, and reuses its arrays (`npm run bench -- wake-word`).
 * - All microphones use `captureBlocks` (`call/pipeline/capture.ts`), which makes the blocks on the audio thread: a
 *   busy page gets them late, but whole and with the right time. That is how the words right after the wake word reach
 *   the call.
 * - The speech recogniser that confirms hits is optional everywhere, and `confirm: false` in the settings means that it
 *   doesn't understand the person. Tests play it with `test/browser/support/recogniser.ts`.
 */

import { captureBlocks } from '../pipeline/capture.ts';
import { type WakeHit, WakeWordDetector } from './detector.ts';
import { WAKE_SAMPLE_RATE } from './features.ts';
import type { WakeTemplate } from './match.ts';

const BLOCK_SAMPLES = 2048;
/** Length of the sound that a listener keeps. It must include what was said right before and after the wake word. */
const WAKE_RING_SECONDS = 4;

/**
 * Opens the microphone for wake word detection. `onBlock` gets each block with the time of its end on the page's
 * clock (`performance.now`). Resolves to a function that closes the microphone, and rejects when it can't be opened.
 * `onLost` is called when the system ends the recording, for example because a headset was unplugged.
 */
export async function startWakeMicrophone(
  onBlock: (samples: Float32Array, time: number) => void,
  onLost = () => {},
): Promise<() => void> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  });
  const context = new AudioContext({ sampleRate: WAKE_SAMPLE_RATE });
  let isClosed = false;
  const close = () => {
    isClosed = true;
    for (const track of stream.getTracks()) track.stop();
    void context.close().catch(() => {});
  };
  if (context.state === 'suspended') void context.resume().catch(() => {});
  try {
    await captureBlocks(context.createMediaStreamSource(stream), BLOCK_SAMPLES, (samples, time) => {
      if (!isClosed) onBlock(samples, time);
    });
  } catch (error) {
    close();
    throw error;
  }
  for (const track of stream.getTracks()) track.onended = onLost;
  return close;
}

export interface WakeWordListenerOptions {
  templates: readonly WakeTemplate[];
  threshold: number;
  onHit: (hit: WakeHit) => void;
  /** The microphone can't be opened. */
  onError?: (error: unknown) => void;
}

/**
 * Listens to the microphone for the wake word from `start` to `stop`. When the microphone is disconnected, the
 * listener switches to the system's new default. After `onError`, `start` may be called again.
 */
export class WakeWordListener {
  readonly #options: WakeWordListenerOptions;
  readonly #detector: WakeWordDetector;
  /** The newest blocks, each with its end time. */
  readonly #ring: { at: number; samples: Float32Array }[] = [];
  #ringSize = 0;
  #closeMicrophone: (() => void) | undefined;
  #stopped = false;
  #onBlock: (() => void) | undefined;

  constructor(options: WakeWordListenerOptions) {
    this.#options = options;
    this.#detector = new WakeWordDetector(options.templates, options.threshold);
  }

  /** The lowest score so far, or infinity when no speech was detected. */
  get bestScore(): number {
    return this.#detector.bestScore;
  }

  /** Opens the microphone. Resolves to false after an error, or when `stop` was called meanwhile. */
  async start(): Promise<boolean> {
    try {
      const close = await startWakeMicrophone(
        (samples, time) => this.#take(samples, time),
        () => {
          this.#closeMicrophone?.();
          this.#closeMicrophone = undefined;
          if (!this.#stopped) void this.start();
        },
      );
      if (this.#stopped) close();
      else this.#closeMicrophone = close;
      return !this.#stopped;
    } catch (error) {
      if (!this.#stopped) this.#options.onError?.(error);
      return false;
    }
  }

  stop(): void {
    this.#stopped = true;
    this.#closeMicrophone?.();
    this.#closeMicrophone = undefined;
    this.#onBlock?.();
  }

  /** Returns the recorded sound between two times, as far as it is still stored. */
  take(from: number, to = performance.now()): Float32Array {
    const pieces = this.#ring.flatMap(({ at, samples }) => {
      const start = at - (samples.length / WAKE_SAMPLE_RATE) * 1000;
      if (at <= from || start >= to) return [];
      const index = (time: number) => ((time - start) / 1000) * WAKE_SAMPLE_RATE;
      return [samples.subarray(Math.max(0, Math.floor(index(from))), Math.ceil(index(to)))];
    });
    return joinSamples(pieces);
  }

  /** Like `take`, but first waits until everything before `to` has been recorded. */
  async takeAll(from: number, to: number): Promise<Float32Array> {
    while (!this.#stopped && (this.#ring.at(-1)?.at ?? 0) < to) {
      await new Promise<void>((resolve) => {
        this.#onBlock = resolve;
      });
    }
    return this.take(from, to);
  }

  #take(samples: Float32Array, time: number): void {
    if (this.#stopped) return;
    this.#ring.push({ at: time, samples });
    this.#ringSize += samples.length;
    const oldest = this.#ring[0];
    if (oldest && this.#ringSize - oldest.samples.length > WAKE_RING_SECONDS * WAKE_SAMPLE_RATE) {
      this.#ring.shift();
      this.#ringSize -= oldest.samples.length;
    }
    const hit = this.#detector.push(samples, time);
    if (hit) this.#options.onHit(hit);
    this.#onBlock?.();
  }
}

export function joinSamples(pieces: readonly Float32Array[]): Float32Array {
  const joined = new Float32Array(pieces.reduce((size, { length }) => size + length, 0));
  let offset = 0;
  for (const piece of pieces) {
    joined.set(piece, offset);
    offset += piece.length;
  }
  return joined;
}
