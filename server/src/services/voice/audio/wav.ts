/** Reads and writes WAV files with 16-bit PCM. */

import { RATE } from './pcm.ts';

const HEADER_BYTES = 44;

export interface Wav {
  /** Samples per second. */
  rate: number;
  channels: number;
  /** Interleaved. */
  samples: Int16Array;
}

/**
 * Reads a whole file; null unless it is a 16-bit PCM WAV. Streamed files declare a placeholder length, so the samples
 * end with the file if the declared length is longer.
 */
export function readWav(file: Uint8Array): Wav | null {
  const bytes = Buffer.from(file.buffer, file.byteOffset, file.byteLength);
  const name = (offset: number) => bytes.toString('latin1', offset, offset + 4);
  if (bytes.length < HEADER_BYTES || name(0) !== 'RIFF' || name(8) !== 'WAVE') return null;

  let format = { rate: 0, channels: 0, bits: 0 };
  for (let offset = 12; offset + 8 <= bytes.length; ) {
    const start = offset + 8;
    const length = bytes.readUInt32LE(offset + 4);
    if (name(offset) === 'fmt ') {
      if (start + 16 > bytes.length) return null;
      format = {
        channels: bytes.readUInt16LE(start + 2),
        rate: bytes.readUInt32LE(start + 4),
        bits: bytes.readUInt16LE(start + 14),
      };
    }
    if (name(offset) === 'data') {
      const { rate, channels, bits } = format;
      if (bits !== 16 || rate === 0 || channels === 0) return null;
      // A copy, because the samples may begin at an odd position.
      const data = new Uint8Array(bytes.subarray(start, start + length));
      return { rate, channels, samples: new Int16Array(data.buffer, 0, Math.floor(data.length / 2)) };
    }
    offset = start + length + (length % 2);
  }
  return null;
}

/** The size of the file that `wavFrom` creates. */
export function wavSize(pcmBytes: number): number {
  return HEADER_BYTES + pcmBytes;
}

/** Wraps mono samples at `RATE` into a WAV file. */
export function wavFrom(pcm: Uint8Array): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.write('RIFF', 0, 'latin1');
  header.writeUInt32LE(36 + pcm.length, 4);
  header.write('WAVEfmt ', 8, 'latin1');
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(RATE * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36, 'latin1');
  header.writeUInt32LE(pcm.length, 40);
  return Buffer.concat([header, pcm]);
}
