import { createReadStream } from 'node:fs';
import { createGunzip } from 'node:zlib';
import { errorText } from '@norv/shared/errors';
import { parseEntryName, type TarEntry } from '@norv/shared/installation/package-check';
import { dataRanges } from './holes.ts';
import { TarFormatError } from './tar-header.ts';
import { DEFAULT_TAR_LIMITS, type OnEntry, type TarLimits, TarParser } from './tar-parser.ts';

export interface TarListing {
  /** In the order of the archive. */
  entries: TarEntry[];
  /** The content of the requested files, by their normalised name. */
  captured: Map<string, Buffer>;
  /** The space that the unpacked files take. Parts with only zeros become holes and take none. */
  neededBytes: number;
}

/** Larger files are not captured. */
const CAPTURE_MAX_BYTES = 1024 * 1024;
const CHUNK_BYTES = 256 * 1024;

/**
 * Lists all entries of a package, and returns the content of the small files named in `capture`. All errors are
 * `TarFormatError`s.
 */
export async function listTarGz(
  file: string,
  capture: readonly string[] = [],
  limits: TarLimits = DEFAULT_TAR_LIMITS,
): Promise<TarListing> {
  const captured = new Map<string, Buffer>();
  let neededBytes = 0;
  const onEntry: OnEntry = ({ name: raw, type, size }) => {
    if (type !== '-') return undefined;
    const name = capture.length > 0 && size <= CAPTURE_MAX_BYTES ? parseEntryName(raw) : null;
    const isCaptured = name !== null && capture.includes(name);
    const pieces: Buffer[] = [];
    let received = 0;
    return {
      write(chunk) {
        for (const { start, end } of dataRanges(chunk, received)) neededBytes += end - start;
        received += chunk.length;
        if (isCaptured) pieces.push(Buffer.from(chunk));
      },
      end() {
        if (isCaptured) captured.set(name, Buffer.concat(pieces));
      },
    };
  };
  return { entries: await walkTarGz(file, onEntry, limits), captured, neededBytes };
}

/**
 * Reads a whole package. All errors are `TarFormatError`s, including those of the sinks. Only an interruption throws the
 * signal's reason.
 */
export async function walkTarGz(file: string, onEntry: OnEntry, limits: TarLimits): Promise<TarEntry[]> {
  const source = createReadStream(file, { highWaterMark: CHUNK_BYTES });
  const content = createGunzip({ chunkSize: CHUNK_BYTES });
  source.on('error', (error) => content.destroy(error));
  source.pipe(content);
  const parser = new TarParser(onEntry, limits);
  try {
    for await (const chunk of content) {
      limits.signal?.throwIfAborted();
      parser.push(chunk);
    }
    parser.finish();
    return parser.entries;
  } catch (error) {
    limits.signal?.throwIfAborted();
    throw error instanceof TarFormatError ? error : new TarFormatError(errorText(error));
  } finally {
    parser.close();
    source.destroy();
    content.destroy();
  }
}
