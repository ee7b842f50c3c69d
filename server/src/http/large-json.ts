import type { ServerResponse } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import { jsonHeaders } from './answers.ts';

/** How many entries of a list are serialised at once. */
const ENTRIES = 50;
/** How many bytes are serialised between two pauses. This takes a few milliseconds. */
const SLICE_BYTES = 150_000;

/** A large JSON answer that is serialised in slices, because doing it at once would block all other requests. */
export class LargeJson<T = unknown> {
  /** The type of the data. The field exists only for the type check. */
  declare readonly data: T;
  readonly #pieces: readonly Buffer[];
  readonly #bytes: number;

  private constructor(pieces: readonly Buffer[], bytes: number) {
    this.#pieces = pieces;
    this.#bytes = bytes;
  }

  /** Serialises the data. Do not change it until the promise has resolved. */
  static async from<T extends object>(data: T): Promise<LargeJson<T>> {
    const pieces: Buffer[] = [];
    let length = 0;
    let paused = 0;
    for (const text of jsonPieces(data)) {
      const piece = Buffer.from(text);
      pieces.push(piece);
      length += piece.length;
      if (length - paused < SLICE_BYTES) continue;
      paused = length;
      await yieldToEventLoop();
    }
    return new LargeJson(pieces, length);
  }

  send(response: ServerResponse): void {
    response.writeHead(200, jsonHeaders(this.#bytes)).cork();
    for (const piece of this.#pieces) response.write(piece);
    response.end();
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
