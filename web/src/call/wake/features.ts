/**
 * Turns sound into the feature vectors by which the wake word is recognised: cepstral coefficients of short overlapping
 * frames, with their changes over time. All sound has `WAKE_SAMPLE_RATE`.
 */

export const WAKE_SAMPLE_RATE = 16_000;
export const WAKE_FRAME_SIZE = 400;
/** From the start of one frame to that of the next: 10 ms. */
export const WAKE_HOP = 160;
export const WAKE_FEATURE_DIMS = 24;
/** The lowest background energy that `trimSpeech` assumes. */
const WAKE_QUIET_FLOOR = -19;

const WAKE_FFT_SIZE = 512;
const POWER_BINS = WAKE_FFT_SIZE / 2 + 1;
const WAKE_MEL_FILTERS = 26;
const LOWEST_HZ = 60;
const HIGHEST_HZ = 7600;
/**
 * Number of coefficients of the cosine transform. The first one is the loudness, which is not used because it says
 * nothing about the words.
 */
const WAKE_CEPSTRA = 13;
const CEP_SIZE = WAKE_CEPSTRA - 1;
const PRE_EMPHASIS = 0.97;

/** Frames within this distance of the loudest one count as loud. Energies are natural logarithms: this is 24 dB. */
const LOUD_WINDOW = 5.5;
/** Minimum energy of speech above the background. */
const SPEECH_MARGIN = 2.5;

export interface CepstralFrame {
  cep: Float32Array;
  /** Mean of the logarithmic filter energies; about -23 for silence. */
  energy: number;
}

/** The cepstral coefficients of one frame after subtracting the recording's mean, and their change over time. */
export type FeatureVector = Float32Array;

interface MelFilter {
  /** The power bin of the first weight. */
  first: number;
  weights: Float32Array;
}

interface Tables {
  window: Float32Array;
  filters: readonly MelFilter[];
  /** The cosine transform, with one row per coefficient. */
  cosines: readonly Float32Array[];
  /** The twiddle factors of the Fourier transform. */
  cos: Float64Array;
  sin: Float64Array;
  /** Bit-reversed index of each sample. */
  reversed: Uint16Array;
}

let built: Tables | undefined;

/** Built at first use, because the module is loaded long before it is needed. */
function tables(): Tables {
  if (built) return built;
  const half = WAKE_FFT_SIZE / 2;
  const angles = Float64Array.from({ length: half }, (_, i) => (-2 * Math.PI * i) / WAKE_FFT_SIZE);
  const bits = Math.log2(WAKE_FFT_SIZE);
  built = {
    window: Float32Array.from(
      { length: WAKE_FRAME_SIZE },
      (_, n) => 0.54 - 0.46 * Math.cos((2 * Math.PI * n) / (WAKE_FRAME_SIZE - 1)),
    ),
    filters: melFilterbank(),
    cosines: Array.from({ length: WAKE_CEPSTRA }, (_, k) =>
      Float32Array.from({ length: WAKE_MEL_FILTERS }, (_, j) =>
        Math.cos((Math.PI / WAKE_MEL_FILTERS) * (j + 0.5) * k),
      ),
    ),
    cos: angles.map(Math.cos),
    sin: angles.map(Math.sin),
    reversed: Uint16Array.from({ length: WAKE_FFT_SIZE }, (_, i) => reverseBits(i, bits)),
  };
  return built;
}

function reverseBits(value: number, count: number): number {
  let reversed = 0;
  for (let bit = 0; bit < count; bit++) reversed = (reversed << 1) | ((value >> bit) & 1);
  return reversed;
}

/** Triangular filters of equal width on the mel scale, each with the weights of its own bins only. */
export function melFilterbank(): MelFilter[] {
  const mel = (hz: number) => 2595 * Math.log10(1 + hz / 700);
  const step = (mel(HIGHEST_HZ) - mel(LOWEST_HZ)) / (WAKE_MEL_FILTERS + 1);
  const edge = (index: number) => {
    const hz = 700 * (10 ** ((mel(LOWEST_HZ) + step * index) / 2595) - 1);
    return Math.floor(((WAKE_FFT_SIZE + 1) * hz) / WAKE_SAMPLE_RATE);
  };
  return Array.from({ length: WAKE_MEL_FILTERS }, (_, index) => {
    const [first, peak, end] = [edge(index), edge(index + 1), edge(index + 2)];
    const weights = Float32Array.from({ length: end - first }, (_, offset) => {
      const bin = first + offset;
      return bin < peak ? (bin - first) / (peak - first) : (end - bin) / (end - peak);
    });
    return { first, weights };
  });
}

// Reused buffers, because the listener analyses a hundred frames per second.
const real = new Float64Array(WAKE_FFT_SIZE);
const imaginary = new Float64Array(WAKE_FFT_SIZE);
const windowed = new Float32Array(WAKE_FRAME_SIZE);
const spectrum = new Float32Array(POWER_BINS);
const energies = new Float32Array(WAKE_MEL_FILTERS);

/** The power spectrum of up to 512 samples, written to `power`. */
export function powerSpectrum(samples: Float32Array, power = new Float32Array(POWER_BINS)): Float32Array {
  const { cos, sin, reversed } = tables();
  for (let i = 0; i < WAKE_FFT_SIZE; i++) real[reversed[i] ?? 0] = samples[i] ?? 0;
  imaginary.fill(0);
  for (let half = 1; half < WAKE_FFT_SIZE; half *= 2) {
    const stride = WAKE_FFT_SIZE / 2 / half;
    for (let start = 0; start < WAKE_FFT_SIZE; start += 2 * half) {
      for (let d = 0; d < half; d++) {
        const c = cos[d * stride] ?? 0;
        const s = sin[d * stride] ?? 0;
        const upper = start + d;
        const lower = upper + half;
        const upperRe = real[upper] ?? 0;
        const upperIm = imaginary[upper] ?? 0;
        const lowerRe = real[lower] ?? 0;
        const lowerIm = imaginary[lower] ?? 0;
        const turnedRe = lowerRe * c - lowerIm * s;
        const turnedIm = lowerRe * s + lowerIm * c;
        real[upper] = upperRe + turnedRe;
        imaginary[upper] = upperIm + turnedIm;
        real[lower] = upperRe - turnedRe;
        imaginary[lower] = upperIm - turnedIm;
      }
    }
  }
  for (let k = 0; k < POWER_BINS; k++) {
    power[k] = ((real[k] ?? 0) ** 2 + (imaginary[k] ?? 0) ** 2) / WAKE_FFT_SIZE;
  }
  return power;
}

/** Analyses 400 pre-emphasised samples. The result is written to `frame` when it is given. */
export function cepstralFrame(
  samples: Float32Array,
  frame: CepstralFrame = { cep: new Float32Array(CEP_SIZE), energy: 0 },
): CepstralFrame {
  const { window, filters, cosines } = tables();
  for (let n = 0; n < WAKE_FRAME_SIZE; n++) windowed[n] = (samples[n] ?? 0) * (window[n] ?? 0);
  powerSpectrum(windowed, spectrum);
  let total = 0;
  for (const [index, { first, weights }] of filters.entries()) {
    let power = 0;
    for (let i = 0; i < weights.length; i++) power += (spectrum[first + i] ?? 0) * (weights[i] ?? 0);
    const energy = Math.log(power + 1e-10);
    energies[index] = energy;
    total += energy;
  }
  frame.energy = total / WAKE_MEL_FILTERS;
  for (let k = 1; k < WAKE_CEPSTRA; k++) frame.cep[k - 1] = dot(energies, cosines[k] ?? energies);
  return frame;
}

function dot(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let i = 0; i < a.length; i++) sum += (a[i] ?? 0) * (b[i] ?? 0);
  return sum;
}

/** Amplifies high frequencies, in which consonants differ. `before` is the sample before the first one. */
export function preEmphasise(samples: Float32Array, before: number, output: Float32Array): void {
  let last = before;
  for (let n = 0; n < samples.length; n++) {
    const sample = samples[n] ?? 0;
    output[n] = sample - PRE_EMPHASIS * last;
    last = sample;
  }
}

/** All complete frames of a recording. */
export function featureFrames(recording: Float32Array): CepstralFrame[] {
  const emphasised = new Float32Array(recording.length);
  preEmphasise(recording, 0, emphasised);
  const frames: CepstralFrame[] = [];
  for (let start = 0; start + WAKE_FRAME_SIZE <= recording.length; start += WAKE_HOP) {
    frames.push(cepstralFrame(emphasised.subarray(start, start + WAKE_FRAME_SIZE)));
  }
  return frames;
}

/** The frames from the first to the last one with speech, and the pauses in between. */
export function trimSpeech(frames: readonly CepstralFrame[]): CepstralFrame[] {
  const { start, end } = findSpeech(frames);
  return frames.slice(start, end);
}

/** The index of the first frame with speech, and the index after the last one. Both are 0 without speech. */
export function findSpeech(frames: readonly CepstralFrame[]): { start: number; end: number } {
  const sorted = Float64Array.from(frames, ({ energy }) => energy).sort();
  const quiet = Math.max(WAKE_QUIET_FLOOR, sorted[Math.floor(0.1 * sorted.length)] ?? 0);
  const level = Math.max((sorted.at(-1) ?? 0) - LOUD_WINDOW, quiet + SPEECH_MARGIN);
  const isSpeech = ({ energy }: CepstralFrame) => energy > level;
  const start = frames.findIndex(isSpeech);
  return start < 0 ? { start: 0, end: 0 } : { start, end: frames.findLastIndex(isSpeech) + 1 };
}

/**
 * Computes the feature vectors of the frames. Subtracting the mean of the loud frames removes the influence of
 * microphone and room. `into` can provide at least one vector per frame; these are then overwritten and returned.
 */
export function normalizeFeatures(
  frames: readonly CepstralFrame[],
  into: readonly FeatureVector[] = frames.map(() => new Float32Array(WAKE_FEATURE_DIMS)),
): FeatureVector[] {
  const peak = frames.reduce((most, { energy }) => Math.max(most, energy), Number.NEGATIVE_INFINITY);
  const mean = new Float32Array(CEP_SIZE);
  const loud = frames.filter(({ energy }) => energy > peak - LOUD_WINDOW);
  for (let k = 0; k < CEP_SIZE; k++) {
    mean[k] = loud.reduce((sum, { cep }) => sum + (cep[k] ?? 0), 0) / loud.length;
  }
  return frames.map(({ cep }, index) => {
    const before = Math.max(0, index - 1);
    const after = Math.min(frames.length - 1, index + 1);
    const previous = frames[before]?.cep ?? cep;
    const next = frames[after]?.cep ?? cep;
    const vector = into[index] ?? new Float32Array(WAKE_FEATURE_DIMS);
    for (let k = 0; k < CEP_SIZE; k++) {
      vector[k] = (cep[k] ?? 0) - (mean[k] ?? 0);
      vector[CEP_SIZE + k] = ((next[k] ?? 0) - (previous[k] ?? 0)) / Math.max(1, after - before);
    }
    return vector;
  });
}
