/** The maximum amount of data in one message, unless a single file is larger. */
const CHUNK_BYTES = 32 * 1024 * 1024;

/** Splits a list into parts of at most `CHUNK_BYTES`. A larger item gets its own part. */
export function* chunks<T>(items: Iterable<T>, sizeOf: (item: T) => number): Generator<T[]> {
  let chunk: T[] = [];
  let bytes = 0;
  for (const item of items) {
    const size = sizeOf(item);
    if (chunk.length > 0 && bytes + size > CHUNK_BYTES) {
      yield chunk;
      chunk = [];
      bytes = 0;
    }
    chunk.push(item);
    bytes += size;
  }
  if (chunk.length > 0) yield chunk;
}
