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

/** The newest frames that are searched: two seconds. */
const WAKE_KEEP_FRAMES = 200;
/** New frames between two searches: 150 ms. */
const WAKE_CHECK_EVERY = 15;
/** The frames that tell how loud the background is. */
const BACKGROUND_FRAMES = 60;
/** Somebody may be speaking when the loudest frame is this much above the background. */
const NOISE_MARGIN = 3;
export const WAKE_MIN_SPEECH_FRAMES = 25;
/** The match has to end within the newest frames; an older one is part of another sentence. */
const WAKE_END_SLACK = 45;
/** After a hit nothing counts for a while: the same words match several times. */
const WAKE_REFRACTORY_MS = 2500;

export interface WakeHit {
  score: number;
  /** When the wake word had been spoken, on the clock of the blocks' times. */
  endedAt: number;
}

/**
 * Searches running sound for the wake word. Works only when it gets a block, and needs no timers: those are slow in a
 * hidden window.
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
  /** The newest frames, the oldest first, and when each ended. */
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

  /** Takes a block whose last sample was heard at `time`. Resolves to the last hit in it. */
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

  /** Searches the kept frames. `time` is that of the newest one. */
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

  /** How many searches there were since the last call, and their lowest score. */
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

  /** The oldest frame is written over when there are enough. */
  #addFrame(samples: Float32Array, end: number): void {
    const isFull = this.#frames.length === WAKE_KEEP_FRAMES;
    const oldest = isFull ? this.#frames.shift() : undefined;
    if (isFull) this.#frameTimes.shift();
    this.#frames.push(cepstralFrame(samples, oldest));
    this.#frameTimes.push(end);
  }

  /** The background's level falls at once and rises slowly, so that long speech does not become the background. */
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
