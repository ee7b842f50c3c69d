/**
 * Compact forms of embedding vectors. Signed bytes with one scale give a close approximation of the cosine, and one bit
 * per dimension gives a rough distance that is cheap enough to compare with every stored vector.
 */

import { endianness } from 'node:os';

export interface Quantized {
  /** One signed byte per dimension, -127 to 127. */
  int8: Int8Array;
  /** The value of one step of `int8`. */
  scale: number;
  /** One bit per dimension, set where the component is positive. */
  bin: Uint32Array;
}

/** The first `dim` components, scaled to length 1. Missing components count as 0, and a zero vector stays zero. */
export function normalizeVector(values: ArrayLike<number>, dim = values.length): Float32Array {
  const vector = new Float64Array(dim);
  let squares = 0;
  for (let i = 0; i < dim; i++) {
    const value = values[i] ?? 0;
    vector[i] = value;
    squares += value * value;
  }
  const norm = Math.sqrt(squares) || 1;
  return Float32Array.from(vector, (value) => value / norm);
}

export function quantize(vector: Float32Array): Quantized {
  let largest = 0;
  for (const value of vector) largest = Math.max(largest, Math.abs(value));
  const scale = largest / 127 || 1;
  const int8 = Int8Array.from(vector, (value) =>
    Math.max(-127, Math.min(127, Math.floor(value / scale + 0.5))),
  );
  return { int8, scale, bin: binarize(vector) };
}

export function binarize(vector: Float32Array): Uint32Array {
  const words = new Uint32Array(wordsFor(vector.length));
  vector.forEach((value, i) => {
    if (value > 0) words[i >>> 5] = (words[i >>> 5] ?? 0) | (1 << (i & 31));
  });
  return words;
}

/** How many 32-bit words hold one bit per dimension. */
export function wordsFor(dim: number): number {
  return Math.ceil(dim / 32);
}

/** Approximates the cosine of a normalised query and a quantised normalised vector. */
export function rerank(query: Float32Array, int8: Int8Array, scale: number): number {
  const length = Math.min(query.length, int8.length);
  let sum = 0;
  for (let i = 0; i < length; i++) sum += (query[i] ?? 0) * (int8[i] ?? 0);
  return sum * scale;
}

/** The number of set bits of a 32-bit word. */
export function popcount32(word: number): number {
  const pairs = word - ((word >>> 1) & 0x55555555);
  const nibbles = (pairs & 0x33333333) + ((pairs >>> 2) & 0x33333333);
  return Math.imul((nibbles + (nibbles >>> 4)) & 0x0f0f0f0f, 0x01010101) >>> 24;
}

/** The number of bits in which two binary vectors of equal length differ. */
export function hamming(a: Uint32Array, b: Uint32Array): number {
  let distance = 0;
  for (let i = 0; i < a.length; i++) distance += popcount32((a[i] ?? 0) ^ (b[i] ?? 0));
  return distance;
}

export function int8Blob(int8: Int8Array): Buffer {
  return Buffer.from(int8);
}

/** The words as bytes, least significant byte first on every machine. */
export function binBlob(bin: Uint32Array): Buffer {
  const blob = Buffer.alloc(bin.length * 4);
  bin.forEach((word, i) => {
    blob.writeUInt32LE(word, i * 4);
  });
  return blob;
}

export function blobInt8(blob: Uint8Array): Int8Array {
  return Int8Array.from(blob);
}

/** Copies the bytes, because the database's buffers may be reused and need not be aligned to words. */
export function blobBin(blob: Uint8Array): Uint32Array {
  const words = new Uint32Array(Math.ceil(blob.length / 4));
  const bytes = Buffer.from(words.buffer);
  bytes.set(blob);
  if (endianness() === 'BE') bytes.swap32();
  return words;
}
