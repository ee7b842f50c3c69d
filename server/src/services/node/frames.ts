/**
 * Encodes and decodes the messages between hub and node. Each is a WebSocket text frame with one JSON object, which
 * contains binary data as base64 in the field `b64`.
 *
 * Archives can have hundreds of megabytes. `encodeFrame` therefore writes `b64` last and directly into the frame, and
 * `decodeFrame` extracts it before parsing the rest, so that the data never exists as a string as well.
 */

import { type Fields, isRecord, parseJson } from '@norv/shared/json';

export const FRAME_MAX_BYTES = 512 * 1024 * 1024;

/**
 * Limits the parsed text of a frame, because parsing blocks the process. The base64 data at the end does not count.
 * `parts` is the number of commas and opening brackets outside strings. Each costs time and memory, so that a list of
 * empty objects takes far longer than a text of the same length.
 */
export interface FrameLimits {
  bytes: number;
  parts: number;
}

/** The list of 500,000 files has fewer parts. */
const LONGEST: FrameLimits = { bytes: FRAME_MAX_BYTES, parts: 3_000_000 };
/** For all messages of a node except lists of files. The largest ones hold a text, such as a screenshot. */
export const SHORT_FRAME: FrameLimits = { bytes: 1024 * 1024, parts: 50_000 };
const COMMA = 0x2c;
const BRACKET = 0x5b;
const BRACE = 0x7b;

/** A message whose fields are not checked yet. `bytes` is the decoded field `b64`, if there is one. */
export interface Frame {
  t: string;
  fields: Fields;
  bytes?: Buffer;
}

/** A multiple of 12, so that neither encoding nor decoding splits a base64 group. */
const BLOCK_BYTES = 12 * 64 * 1024;
const BYTES_KEY = Buffer.from(',"b64":"');
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

export function encodeFrame(message: { t: string }, bytes?: Uint8Array): Buffer {
  const head = JSON.stringify(message);
  if (!bytes) return Buffer.from(head);
  const start = Buffer.from(head.slice(0, -1) + BYTES_KEY.toString());
  const frame = Buffer.allocUnsafe(start.length + Math.ceil(bytes.length / 3) * 4 + 2);
  let end = start.copy(frame);
  const source = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  for (let at = 0; at < source.length; at += BLOCK_BYTES) {
    end += frame.write(source.toString('base64', at, at + BLOCK_BYTES), end, 'latin1');
  }
  frame.write('"}', end, 'latin1');
  return frame;
}

/** Decodes a frame. Returns null unless it is an object with a text `t` and within the limits. */
export function decodeFrame(data: Buffer, { bytes, parts }: FrameLimits = LONGEST): Frame | null {
  const textStart = trailingBytesAt(data);
  const textBytes = textStart ?? data.length;
  if (textBytes > bytes || hasMoreParts(data.subarray(0, textBytes), parts)) return null;
  const head =
    textStart === null ? data.toString() : `${data.toString('utf8', 0, textStart - BYTES_KEY.length)}}`;
  const { t, b64, ...fields }: Fields = recordIn(head);
  if (typeof t !== 'string') return null;
  if (textStart !== null) return { t, fields, bytes: decodeBase64(data.subarray(textStart, -2)) };
  return { t, fields, ...(typeof b64 === 'string' && { bytes: Buffer.from(b64, 'base64') }) };
}

/** The id of the request that a frame answers, read without parsing the frame. Null if it is no answer. */
export function answeredRequest(data: Buffer): string | null {
  return /^\{"t":"response","id":"([^"\\]{1,100})"/.exec(data.toString('latin1', 0, 200))?.[1] ?? null;
}

function hasMoreParts(text: Buffer, max: number): boolean {
  if (text.length <= max) return false;
  let parts = 0;
  let isInString = false;
  for (let at = 0; at < text.length; at++) {
    const byte = text[at];
    if (byte === BACKSLASH) at++;
    else if (byte === QUOTE) isInString = !isInString;
    else if (!isInString && (byte === COMMA || byte === BRACE || byte === BRACKET) && ++parts > max)
      return true;
  }
  return false;
}

/**
 * Returns where the base64 text begins if the frame ends with it, else null. Quotes inside JSON strings are escaped, so
 * this byte sequence can only be a key. If the key belonged to an inner object, the part before it would not parse.
 */
function trailingBytesAt(data: Buffer): number | null {
  if (data.length < BYTES_KEY.length + 2 || data.toString('latin1', data.length - 2) !== '"}') return null;
  const start = data.lastIndexOf(QUOTE, data.length - 3) + 1;
  const key = data.subarray(Math.max(0, start - BYTES_KEY.length), start);
  // Escaped characters have to be decoded by the JSON parser.
  return key.equals(BYTES_KEY) && !data.includes(BACKSLASH, start) ? start : null;
}

function decodeBase64(text: Buffer): Buffer {
  // The blocks of an unpadded text would end within a base64 group.
  if (text.length % 4 !== 0) return Buffer.from(text.toString('latin1'), 'base64');
  const bytes = Buffer.allocUnsafe((text.length / 4) * 3);
  let end = 0;
  for (let at = 0; at < text.length; at += BLOCK_BYTES) {
    end += bytes.write(text.toString('latin1', at, at + BLOCK_BYTES), end, 'base64');
  }
  return bytes.subarray(0, end);
}

function recordIn(text: string): Fields {
  const value = parseJson(text);
  return isRecord(value) ? value : {};
}
