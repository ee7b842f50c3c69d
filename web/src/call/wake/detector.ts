import {
  type CepstralFrame,
  cepstralFrame,
  type FeatureVector,
  findSpeech,
  normalizeFeatures,
  preEmphasise,
  WAKE_FEATURE_DIMS,
  WAKE_FRAME_SIZE,
  WAKE_HOP,
  WAKE_SAMPLE_RATE,
} from './features.ts';
import { matchUnitVectors, scaleToUnit, unitVectors, type WakeTemplate } from './match.ts';

/** Number of newest frames that are searched: two seconds. */
const WAKE_KEEP_FRAMES = 200;
/** Number of new frames between two searches: 150 ms. */
const WAKE_CHECK_EVERY = 15;
/** Number of frames from which the background level is estimated. */
const BACKGROUND_FRAMES = 60;
/** The loudest frame must exceed the background by this much before the detector searches. */
const NOISE_MARGIN = 3;
export const WAKE_MIN_SPEECH_FRAMES = 25;
/** The match has to end within the newest frames; an older one is part of another sentence. */
const WAKE_END_SLACK = 45;
/** After a hit, further hits are ignored for this time, because the same words match several times. */
const WAKE_REFRACTORY_MS = 2500;

export interface WakeHit {
  score: number;
  /** The time at which the wake word ended, on the same clock as the times of the blocks. */
  endedAt: number;
}

/**
 * Detects the wake word in a stream of sound. All work happens in `push`, without timers, because browsers slow down
 * timers in hidden windows.
 */
export class WakeWordDetector {
  /** The lowest score so far. */
  bestScore = Number.POSITIVE_INFINITY;

  readonly #templates: readonly WakeTemplate[];
  readonly #threshold: number;
  /** Samples that are not part of a complete frame yet. */
  #pending = new Float32Array(0);
  #pendingSize = 0;
  #lastSample = 0;
  /** The newest frames in order of time, and the end time of each. */
  readonly #frames: CepstralFrame[] = [];
  readonly #frameTimes: number[] = [];
  readonly #features: readonly FeatureVector[] = Array.from(
    { length: WAKE_KEEP_FRAMES },
    () => new Float32Array(WAKE_FEATURE_DIMS),
  );
  #sinceCheck = 0;
  #noiseFloor: number | null = null;
  #lastHit = Number.NEGATIVE_INFINITY;
  #stats = { checks: 0, best: Number.POSITIVE_INFINITY };

  constructor(templates: readonly WakeTemplate[], threshold: number) {
    this.#templates = templates.map(unitVectors);
    this.#threshold = threshold;
  }

  /** Processes a block whose last sample was heard at `time`. Returns the last hit in the block, or null. */
  push(samples: Float32Array, time: number): WakeHit | null {
    const start = time - ((this.#pendingSize + samples.length) / WAKE_SAMPLE_RATE) * 1000;
    this.#append(samples);
    let offset = 0;
    let hit: WakeHit | null = null;
    for (; offset + WAKE_FRAME_SIZE <= this.#pendingSize; offset += WAKE_HOP) {
      const frameEnd = start + ((offset + WAKE_FRAME_SIZE) / WAKE_SAMPLE_RATE) * 1000;
      this.#addFrame(this.#pending.subarray(offset, offset + WAKE_FRAME_SIZE), frameEnd);
      this.#sinceCheck++;
      if (this.#sinceCheck < WAKE_CHECK_EVERY) continue;
      this.#sinceCheck = 0;
      hit = this.check(frameEnd) ?? hit;
    }
    this.#pending.copyWithin(0, offset, this.#pendingSize);
    this.#pendingSize -= offset;
    return hit;
  }

  /** Searches the stored frames for the wake word. `time` is the end of the newest frame. */
  check(time: number): WakeHit | null {
    const frames = this.#frames;
    if (time - this.#lastHit < WAKE_REFRACTORY_MS || frames.length < BACKGROUND_FRAMES) return null;
    if (!this.#isSomebodySpeaking()) return null;
    const { start, end } = findSpeech(frames);
    if (end - start < WAKE_MIN_SPEECH_FRAMES) return null;

    const heard = normalizeFeatures(frames.slice(start, end), this.#features).map(scaleToUnit);
    const matches = this.#templates.map((template) => matchUnitVectors(template, heard));
    const best = matches.reduce((a, b) => (b.score < a.score ? b : a), {
      score: Number.POSITIVE_INFINITY,
      end: -1,
    });
    this.bestScore = Math.min(this.bestScore, best.score);
    this.#stats.checks++;
    this.#stats.best = Math.min(this.#stats.best, best.score);

    const last = start + best.end;
    if (best.score > this.#threshold || last < frames.length - WAKE_END_SLACK) return null;
    this.#lastHit = time;
    return { score: best.score, endedAt: this.#frameTimes[last] ?? time };
  }

  /** Returns the number of searches since the last call and their lowest score. */
  takeStats(): { checks: number; best: number } {
    const stats = this.#stats;
    this.#stats = { checks: 0, best: Number.POSITIVE_INFINITY };
    return stats;
  }

  #append(samples: Float32Array): void {
    const size = this.#pendingSize + samples.length;
    if (size > this.#pending.length) {
      const larger = new Float32Array(size + WAKE_FRAME_SIZE);
      larger.set(this.#pending.subarray(0, this.#pendingSize));
      this.#pending = larger;
    }
    preEmphasise(samples, this.#lastSample, this.#pending.subarray(this.#pendingSize, size));
    this.#lastSample = samples.at(-1) ?? this.#lastSample;
    this.#pendingSize = size;
  }

  /** Appends a frame. When the buffer is full, the oldest frame's memory is reused. */
  #addFrame(samples: Float32Array, end: number): void {
    const isFull = this.#frames.length === WAKE_KEEP_FRAMES;
    const oldest = isFull ? this.#frames.shift() : undefined;
    if (isFull) this.#frameTimes.shift();
    this.#frames.push(cepstralFrame(samples, oldest));
    this.#frameTimes.push(end);
  }

  /**
   * Compares the newest frames with the background level. That level falls immediately and rises slowly, so that long
   * speech isn't taken for background.
   */
  #isSomebodySpeaking(): boolean {
    let quietest = Number.POSITIVE_INFINITY;
    let loudest = Number.NEGATIVE_INFINITY;
    for (const { energy } of this.#frames.slice(-BACKGROUND_FRAMES)) {
      quietest = Math.min(quietest, energy);
      loudest = Math.max(loudest, energy);
    }
    const floor = this.#noiseFloor ?? quietest;
    this.#noiseFloor = Math.min(quietest, 0.95 * floor + 0.05 * quietest);
    return loudest >= this.#noiseFloor + NOISE_MARGIN;
  }
}
