import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate } from 'node:timers/promises';
import { constants, createGzip } from 'node:zlib';
import { jsonHeaders } from './answers.ts';
import { wantsGzip } from './request.ts';

/** How many entries of a list are serialised at once. */
const ENTRIES = 50;
/** How many bytes are serialised between two pauses. This takes a few milliseconds. */
const SLICE_BYTES = 150_000;
/** Smaller answers arrive in one round trip anyway. */
const COMPRESSED_FROM_BYTES = 10_000;

/** A large JSON answer that is serialised in slices, because doing it at once would block all other requests. */
export class LargeJson<T = unknown> {
  /** The type of the data. The field exists only for the type check. */
  declare readonly data: T;
  readonly #slices: readonly Buffer[];

  private constructor(slices: readonly Buffer[]) {
    this.#slices = slices;
  }

  /** Serialises the data. Do not change it until the promise has resolved. */
  static async from<T extends object>(data: T): Promise<LargeJson<T>> {
    const slices: Buffer[] = [];
    let pieces: Buffer[] = [];
    let length = 0;
    for (const text of jsonPieces(data)) {
      // Converting each piece on its own is several times faster than joining the texts first.
      const piece = Buffer.from(text);
      pieces.push(piece);
      length += piece.length;
      if (length < SLICE_BYTES) continue;
      slices.push(Buffer.concat(pieces));
      pieces = [];
      length = 0;
      await yieldToEventLoop();
    }
    return new LargeJson([...slices, Buffer.concat(pieces)]);
  }

  /** Sends the answer, compressed if that saves the client time. Never rejects. */
  async send(response: ServerResponse): Promise<void> {
    const bytes = this.#slices.reduce((sum, { length }) => sum + length, 0);
    if (bytes >= COMPRESSED_FROM_BYTES && wantsGzip(response.req)) return this.#sendCompressed(response);
    response.writeHead(200, jsonHeaders(bytes)).cork();
    for (const slice of this.#slices) response.write(slice);
    response.end();
  }

  /** Node compresses in its thread pool. The event loop is busy per slice, so there should be few. */
  async #sendCompressed(response: ServerResponse): Promise<void> {
    const { 'content-length': _, ...headers } = jsonHeaders(0);
    response.writeHead(200, { ...headers, 'content-encoding': 'gzip' });
    try {
      await pipeline(Readable.from(this.#slices), createGzip({ level: constants.Z_BEST_SPEED }), response);
    } catch {
      // A client that disconnects is not an error.
      response.destroy();
    }
  }
}

/** Lets waiting requests run. One `setImmediate` may return before the event loop has polled the connections. */
export async function yieldToEventLoop(): Promise<void> {
  await setImmediate();
  await setImmediate();
}

/** Yields the pieces of the JSON text, which together equal the result of `JSON.stringify`. */
function* jsonPieces(data: object): Generator<string> {
  if (Array.isArray(data)) {
    yield* listPieces(data);
    return;
  }
  const members = Object.entries(data).filter(([, value]) => value !== undefined);
  yield '{';
  for (const [i, [name, value]] of members.entries()) {
    const head = `${i > 0 ? ',' : ''}${JSON.stringify(name)}:`;
    if (!Array.isArray(value)) {
      yield head + JSON.stringify(value);
      continue;
    }
    yield head;
    yield* listPieces(value);
  }
  yield '}';
}

function* listPieces(list: readonly unknown[]): Generator<string> {
  yield '[';
  for (let from = 0; from < list.length; from += ENTRIES) {
    if (from > 0) yield ',';
    yield JSON.stringify(list.slice(from, from + ENTRIES)).slice(1, -1);
  }
  yield ']';
}
