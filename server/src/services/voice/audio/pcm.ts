/**
 * Conversion to the sound format that the daemon and its clients exchange: 16-bit little-endian PCM, mono, at `RATE`.
 */

/** Samples per second. */
export const RATE = 24_000;

const HIGHEST = 32_767;
const LOWEST = 32_768;

/** Keeps streamed bytes aligned to whole samples of two bytes. */
export class PcmCollector {
  #held: Buffer = Buffer.alloc(0);

  /** Returns the bytes that form whole samples, and keeps an odd last byte for the next call. */
  push(chunk: Uint8Array): Buffer {
    const joined = Buffer.concat([this.#held, chunk]);
    const usable = joined.length - (joined.length % 2);
    this.#held = joined.subarray(usable);
    return joined.subarray(0, usable);
  }
}

/** The bytes as samples: a view where their position allows one, otherwise a copy. An odd last byte is dropped. */
export function asSamples(bytes: Uint8Array): Int16Array {
  const aligned = bytes.byteOffset % 2 === 0 ? bytes : new Uint8Array(bytes);
  return new Int16Array(aligned.buffer, aligned.byteOffset, Math.floor(aligned.byteLength / 2));
}

/** The samples as bytes, without a copy. */
export function asBuffer(samples: Int16Array): Buffer {
  return Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength);
}

/** Averages the channels of interleaved samples. An incomplete last frame is dropped. */
export function toMono(samples: Int16Array, channels: number): Int16Array {
  if (channels <= 1) return samples;
  const mono = new Int16Array(Math.floor(samples.length / channels));
  for (let frame = 0; frame < mono.length; frame++) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel++) sum += samples[frame * channels + channel] ?? 0;
    mono[frame] = Math.round(sum / channels);
  }
  return mono;
}

/**
 * Changes the sample rate by linear interpolation without a filter. Each call is independent, so chunks of a stream
 * may differ a little at their edges.
 */
export function resample(samples: Int16Array, from: number, to = RATE): Int16Array {
  if (from === to || samples.length === 0) return samples;
  const resampled = new Int16Array(Math.max(1, Math.round((samples.length * to) / from)));
  const step = from / to;
  const last = samples.length - 1;
  for (let i = 0; i < resampled.length; i++) {
    const position = i * step;
    const before = Math.floor(position);
    const left = samples[before] ?? 0;
    const right = samples[Math.min(last, before + 1)] ?? 0;
    resampled[i] = Math.round(left + (right - left) * (position - before));
  }
  return resampled;
}

/** Converts samples between -1 and 1. Louder ones are clipped, and NaN becomes silence. */
export function fromFloat(values: Float32Array): Int16Array {
  const samples = new Int16Array(values.length);
  for (let i = 0; i < values.length; i++) {
    const value = Math.min(1, Math.max(-1, values[i] ?? 0));
    // Storing truncates toward zero, and turns NaN into 0.
    samples[i] = value < 0 ? value * LOWEST : value * HIGHEST;
  }
  return samples;
}
