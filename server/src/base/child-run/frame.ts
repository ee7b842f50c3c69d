/** The frame on the answer pipe: the payload's length as an unsigned 32-bit big-endian number, then the payload. */
import { deserialize } from 'node:v8';
import { errorText } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { payloadProblem } from './payload-cost.ts';

/** The child's descriptor of the answer pipe. */
export const ANSWER_FD = 4;

const HEADER_BYTES = 4;
const MIB = 1024 * 1024;

/**
 * The largest payload in bytes for each kind of child: the largest content plus room for its envelope. The numbers
 * are literal, because children load this file and must not load the modules that own those limits.
 */
export const ANSWER_MAX = {
  Vorschau: 26 * MIB,
  Office: 26 * MIB,
  Markdown: 2_000_000 + 64 * 1024,
  Datenpaket: 64 * 1024,
} satisfies Record<string, number>;

/** The kind of a child. It names the child in the log and selects its answer limit. */
export type ChildLabel = keyof typeof ANSWER_MAX;

export function frameHeader(payloadBytes: number): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.writeUInt32BE(payloadBytes);
  return header;
}

/** Collects one frame from the chunks of a pipe, and never holds more than `maxBytes` of payload. */
export class FrameReader {
  /** All bytes seen so far, the header included. */
  receivedBytes = 0;
  private readonly maxBytes: number;
  private header: Buffer = Buffer.alloc(0);
  private announcedBytes: number | undefined;
  private chunks: Buffer[] = [];

  constructor(maxBytes: number) {
    this.maxBytes = maxBytes;
  }

  /** Takes the next chunk, and returns the reason when the frame has become unusable. */
  push(chunk: Buffer): string | undefined {
    this.receivedBytes += chunk.length;
    let payload = chunk;
    if (this.announcedBytes === undefined) {
      const missing = HEADER_BYTES - this.header.length;
      this.header = Buffer.concat([this.header, chunk.subarray(0, missing)]);
      if (this.header.length < HEADER_BYTES) return undefined;
      this.announcedBytes = this.header.readUInt32BE();
      if (this.announcedBytes > this.maxBytes)
        return `${this.announcedBytes} Bytes angekündigt, höchstens ${this.maxBytes}`;
      payload = chunk.subarray(missing);
    }
    if (this.receivedBytes - HEADER_BYTES > this.announcedBytes) return 'mehr Bytes als angekündigt';
    if (payload.length > 0) this.chunks.push(payload);
    return undefined;
  }

  /** Deserialises the payload at the end of the pipe. Returns undefined when the frame is incomplete. */
  read(): { message: unknown } | { why: string } | undefined {
    if (this.announcedBytes !== this.receivedBytes - HEADER_BYTES) return undefined;
    const payload = Buffer.concat(this.chunks);
    const why = payloadProblem(payload);
    if (why) return { why };
    try {
      return { message: deserialize(payload) };
    } catch (error) {
      return { why: cut(errorText(error), 120) };
    }
  }

  /** Releases the stored payload. */
  discard(): void {
    this.chunks = [];
  }
}
