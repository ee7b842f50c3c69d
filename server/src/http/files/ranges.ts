import { closeSync, createReadStream, fstatSync, type ReadStream } from 'node:fs';
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { charsetOf } from '#base/decode-text.ts';
import { readAll } from '#base/safe-fs/index.ts';

/** A part of a file, including both positions. */
export interface ByteRange {
  first: number;
  last: number;
}

/**
 * The part that a `range` header requests. Null means the whole file, also if the header is invalid or requests several
 * parts.
 */
export function byteRange(header: string | undefined, size: number): ByteRange | 'unsatisfiable' | null {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!from && !to) return null;
  const first = from ? Number(from) : Math.max(0, size - Number(to));
  const last = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return first >= size || first > last ? 'unsatisfiable' : { first, last };
}

// The following functions take over the file descriptor and close it, even if they fail.

/** The size of an opened file. Unlike the other functions, closes the descriptor only if it fails. */
export function openedSize(fd: number): number {
  return closedOnError(fd, () => fstatSync(fd).size);
}

/**
 * The content type of an opened text file, by the encoding of its beginning. Closes the descriptor only if it fails.
 */
export function openedTextType(fd: number): string {
  return closedOnError(fd, () => {
    const beginning = readAll(fd, BEGINNING_BYTES);
    return textType(beginning, beginning.length === BEGINNING_BYTES);
  });
}

const BEGINNING_BYTES = 64 * 1024;

/** The content type of a text. Without the encoding, browsers show wrong characters for the umlauts of UTF-8. */
export function textType(text: Uint8Array, isCutOff = false): string {
  return `text/plain; charset=${charsetOf(text, isCutOff)}`;
}

function closedOnError<T>(fd: number, read: () => T): T {
  try {
    return read();
  } catch (error) {
    closeSync(fd);
    throw error;
  }
}

/** Sends an opened file as the answer. */
export function streamFile(
  response: ServerResponse,
  fd: number,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  return stream(response, 200, headers, createReadStream('', { fd }));
}

/** Sends the part of an opened file that the request asks for. */
export async function streamPart(
  response: ServerResponse,
  fd: number,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  const size = openedSize(fd);
  const range = byteRange(response.req.headers.range, size);
  if (range === 'unsatisfiable') {
    closeSync(fd);
    response.writeHead(416, { 'content-range': `bytes */${size}` }).end();
    return;
  }
  const { first, last } = range ?? { first: 0, last: size - 1 };
  const length = last - first + 1;
  const described = {
    ...headers,
    'accept-ranges': 'bytes',
    'content-length': length,
    ...(range && { 'content-range': `bytes ${first}-${last}/${size}` }),
  };
  if (length === 0) {
    closeSync(fd);
    response.writeHead(200, described).end();
    return;
  }
  // Limit the length, because the file may grow in the meantime.
  const part = createReadStream('', { fd, start: first, end: last });
  await stream(response, range ? 206 : 200, described, part);
  // The file has become shorter. End the connection, or the client would wait for the rest for ever.
  if (part.bytesRead < length) response.req.destroy();
}

/** Streams the file. A client that disconnects is not an error. */
async function stream(
  response: ServerResponse,
  status: number,
  headers: OutgoingHttpHeaders,
  file: ReadStream,
): Promise<void> {
  try {
    response.writeHead(status, headers);
    await pipeline(file, response);
  } catch (error) {
    file.destroy();
    if (!response.headersSent) throw error;
    response.destroy();
  }
}
