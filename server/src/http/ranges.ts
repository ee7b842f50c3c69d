import { closeSync, createReadStream, fstatSync, type ReadStream } from 'node:fs';
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';

/** A part of a file, both ends included. */
export interface ByteRange {
  first: number;
  last: number;
}

/**
 * The part that a `range` header asks for. Null is the whole file, also where the header asks for several parts or
 * can't be read.
 */
export function byteRange(header: string | undefined, size: number): ByteRange | 'unsatisfiable' | null {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!from && !to) return null;
  const first = from ? Number(from) : Math.max(0, size - Number(to));
  const last = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return first >= size || first > last ? 'unsatisfiable' : { first, last };
}

// These take over the descriptor: it is closed whatever happens.

/** The size of an opened file. Closes it only when that can't be told. */
export function openedSize(fd: number): number {
  try {
    return fstatSync(fd).size;
  } catch (error) {
    closeSync(fd);
    throw error;
  }
}

/** Answers with an opened file. */
export function streamFile(
  response: ServerResponse,
  fd: number,
  headers: OutgoingHttpHeaders,
): Promise<void> {
  return stream(response, 200, headers, createReadStream('', { fd }));
}

/** Answers with that part of an opened file which the request asks for. */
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
  // Never beyond the announced end, however much the file grows meanwhile.
  const part = createReadStream('', { fd, start: first, end: last });
  await stream(response, range ? 206 : 200, described, part);
  // It became shorter. The reader would wait for the rest for ever.
  if (part.bytesRead < length) response.req.destroy();
}

/** A reader that went away is nobody's error. */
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
