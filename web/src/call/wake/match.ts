import type { WakewordSettings } from '@norv/shared/installation/desktop-bridge';
import type { FeatureVector } from './features.ts';

export type WakeSensitivity = WakewordSettings['sensitivity'];

/** The feature vectors of one enrolment recording of the wake word. */
export type WakeTemplate = readonly FeatureVector[];

export interface Match {
  /** The mean distance of a template's frames from what was heard, 0 to 2. Infinite when there was nothing. */
  score: number;
  /** The index of the last frame that belongs to the match, or -1. */
  end: number;
}

const SENSITIVITY_FACTORS: Record<WakeSensitivity, number> = { low: 0.88, normal: 1, high: 1.12 };
const WAKE_RELAX_FACTOR = 1.35;
const WAKE_RELAX_CAP = 0.35;

/**
 * Finds the part of the stream that is most similar to the template, whether it was spoken faster or slower (dynamic
 * time warping).
 */
function dtwMatch(template: WakeTemplate, stream: WakeTemplate): Match {
  return matchUnitVectors(unitVectors(template), unitVectors(stream));
}

/**
 * Like `dtwMatch`, for vectors that are already normalised to length 1. Most of the listener's time is spent here, so
 * the inner loop calls no function.
 */
export function matchUnitVectors(template: WakeTemplate, stream: WakeTemplate): Match {
  if (template.length === 0) return { score: Number.POSITIVE_INFINITY, end: -1 };
  // `previous` and `next` hold the cost of the best path to each frame of the stream. A match may begin at any frame,
  // so the first row is zero.
  let previous = new Float64Array(stream.length + 1);
  let next = new Float64Array(stream.length + 1);
  for (const vector of template) {
    next[0] = Number.POSITIVE_INFINITY;
    for (let j = 0; j < stream.length; j++) {
      const heard = stream[j] ?? vector;
      // Two separate sums, which the processor can compute in parallel.
      let even = 0;
      let odd = 0;
      for (let k = 0; k < vector.length; k += 2) {
        even += (vector[k] ?? 0) * (heard[k] ?? 0);
        odd += (vector[k + 1] ?? 0) * (heard[k + 1] ?? 0);
      }
      next[j + 1] = 1 - even - odd + Math.min(previous[j + 1] ?? 0, next[j] ?? 0, previous[j] ?? 0);
    }
    const done = next;
    next = previous;
    previous = done;
  }
  let cost = Number.POSITIVE_INFINITY;
  let end = -1;
  for (let j = 0; j < stream.length; j++) {
    const candidate = previous[j + 1] ?? 0;
    if (candidate < cost) {
      cost = candidate;
      end = j;
    }
  }
  return { score: cost / template.length, end };
}

/** Returns copies of the vectors, normalised to length 1. */
export function unitVectors(vectors: WakeTemplate): FeatureVector[] {
  return vectors.map((vector) => scaleToUnit(vector.slice()));
}

/** Normalises a vector to length 1, in place. */
export function scaleToUnit(vector: FeatureVector): FeatureVector {
  let square = 0;
  for (const value of vector) square += value * value;
  const length = Math.sqrt(square) + 1e-9;
  for (let k = 0; k < vector.length; k++) vector[k] = (vector[k] ?? 0) / length;
  return vector;
}

/** The highest score that counts as the wake word. The more the templates differ (`spread`), the higher it is. */
export function wakeWordThreshold(
  templates: readonly WakeTemplate[],
  sensitivity: WakeSensitivity = 'normal',
): { threshold: number; spread: number } {
  const distances = templates.flatMap((a, index) =>
    templates.slice(index + 1).map((b) => Math.min(dtwMatch(a, b).score, dtwMatch(b, a).score)),
  );
  const spread = Math.max(0, ...distances);
  const base = Math.min(0.3, Math.max(0.055, 0.03 + 0.8 * spread, 1.35 * spread));
  return { threshold: base * SENSITIVITY_FACTORS[sensitivity], spread };
}

/** The threshold while a speech recogniser confirms each hit. */
export function relaxedWakeThreshold(threshold: number): number {
  return Math.min(WAKE_RELAX_CAP, WAKE_RELAX_FACTOR * threshold);
}

/** Templates as they are stored in the desktop app's settings. */
export function wakeTemplatesFromJson(stored: readonly number[][][]): WakeTemplate[] {
  return stored.map((template) => template.map((vector) => Float32Array.from(vector)));
}
