import { parseJson } from '@norv/shared/json';
import { unb64 } from './base64.ts';
import { type Envelope, PART_BYTES, PARTS_MAX } from './envelope.ts';

interface Incomplete {
  sender: string;
  /** When its last part has arrived. */
  since: number;
  count: number;
  bytes: number;
  parts: Map<number, Buffer>;
}

/** How long to wait for the next part. */
const REASSEMBLY_MS = 60_000;
/** The maximum size of a sender's unfinished messages together, which is enough for seven of the largest. */
const SENDER_MAX_BYTES = 7 * PARTS_MAX * PART_BYTES;
/** The maximum for all senders together, because a hostile relay could invent any number of them. */
const TOTAL_MAX_BYTES = 2 * SENDER_MAX_BYTES;

/** Joins the parts of messages, which may arrive in any order. */
export class Unpacker {
  readonly #reassemblyMs: number;
  /** Unfinished messages by sender and message id. The one that has waited longest for its next part is the first. */
  readonly #incomplete = new Map<string, Incomplete>();
  readonly #bytesBySender = new Map<string, number>();
  #totalBytes = 0;

  constructor(reassemblyMs = REASSEMBLY_MS) {
    this.#reassemblyMs = reassemblyMs;
  }

  /**
   * Adds an envelope. Returns the payload if the message is now complete, which may be null, and undefined while parts
   * are missing.
   */
  add(sender: string, envelope: Envelope): unknown {
    if ('p' in envelope) return envelope.p;
    const { i, t, n, d } = envelope;
    if (!isPart(t, n) || typeof d !== 'string') return undefined;
    this.#forgetOld();
    const key = `${sender} ${i}`;
    const message = this.#incomplete.get(key) ?? this.#begin(key, sender, n);
    const bytes = unb64(d);
    if (message.count !== n || message.parts.has(t) || !this.#reserve(message, bytes.length))
      return undefined;
    message.parts.set(t, bytes);
    message.since = Date.now();
    this.#incomplete.delete(key);
    this.#incomplete.set(key, message);
    if (message.parts.size < n) return undefined;
    this.#forget(key, message);
    const inOrder = [...message.parts].sort(([a], [b]) => a - b).map(([, part]) => part);
    return parseJson(Buffer.concat(inOrder).toString());
  }

  #begin(key: string, sender: string, count: number): Incomplete {
    const message = { sender, since: Date.now(), count, bytes: 0, parts: new Map<number, Buffer>() };
    this.#incomplete.set(key, message);
    return message;
  }

  #reserve(message: Incomplete, bytes: number): boolean {
    const held = (this.#bytesBySender.get(message.sender) ?? 0) + bytes;
    const isTooMuch = held > SENDER_MAX_BYTES || this.#totalBytes + bytes > TOTAL_MAX_BYTES;
    if (bytes > PART_BYTES || isTooMuch) return false;
    this.#totalBytes += bytes;
    this.#bytesBySender.set(message.sender, held);
    message.bytes += bytes;
    return true;
  }

  #forgetOld(): void {
    const now = Date.now();
    for (const [key, message] of this.#incomplete) {
      if (now - message.since <= this.#reassemblyMs) break;
      this.#forget(key, message);
    }
  }

  #forget(key: string, { sender, bytes }: Incomplete): void {
    this.#incomplete.delete(key);
    this.#totalBytes -= bytes;
    const left = (this.#bytesBySender.get(sender) ?? 0) - bytes;
    if (left > 0) this.#bytesBySender.set(sender, left);
    else this.#bytesBySender.delete(sender);
  }
}

function isPart(t: unknown, n: number): t is number {
  return Number.isInteger(n) && n <= PARTS_MAX && Number.isInteger(t) && Number(t) >= 0 && Number(t) < n;
}
