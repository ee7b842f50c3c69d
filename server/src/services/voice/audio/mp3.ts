import { asBuffer, fromFloat, resample } from './pcm.ts';

/** Decodes a stream of MP3 bytes piece by piece to mono PCM at `RATE`. Call `free` at the end. */
export class Mp3Stream {
  readonly #decoder: import('mpg123-decoder').MPEGDecoder;

  private constructor(decoder: import('mpg123-decoder').MPEGDecoder) {
    this.#decoder = decoder;
  }

  /** Loads the decoder, which only MP3 answers need. */
  static async open(): Promise<Mp3Stream> {
    const { MPEGDecoder } = await import('mpg123-decoder');
    const decoder = new MPEGDecoder();
    await decoder.ready;
    return new Mp3Stream(decoder);
  }

  /** Decodes a chunk, and returns the sound that is complete. It may be empty. */
  push(chunk: Uint8Array): Buffer {
    const { channelData, samplesDecoded, sampleRate } = this.#decoder.decode(chunk);
    // The sample rate is unknown until a frame is complete.
    if (samplesDecoded === 0 || sampleRate === 0) return Buffer.alloc(0);
    const mono = new Float32Array(samplesDecoded);
    for (const channel of channelData) {
      for (let i = 0; i < samplesDecoded; i++) {
        mono[i] = (mono[i] ?? 0) + (channel[i] ?? 0) / channelData.length;
      }
    }
    return asBuffer(resample(fromFloat(mono), sampleRate));
  }

  free(): void {
    this.#decoder.free();
  }
}
