import { createReadStream } from 'node:fs';
import { createGunzip } from 'node:zlib';
import { errorText } from '@norv/shared/errors';
import { parseEntryName, type TarEntry } from '@norv/shared/installation/package-check';
import { TarFormatError } from './tar-header.ts';
import { DEFAULT_TAR_LIMITS, type OnEntry, type TarLimits, TarParser } from './tar-parser.ts';

export interface TarListing {
  /** In the order of the archive. */
  entries: TarEntry[];
  /** The content of the requested files, by their normalised name. */
  captured: Map<string, Buffer>;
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
  const onEntry: OnEntry = ({ name: raw, type, size }) => {
    if (capture.length === 0 || type !== '-' || size > CAPTURE_MAX_BYTES) return undefined;
    const name = parseEntryName(raw);
    if (name === null || !capture.includes(name)) return undefined;
    const pieces: Buffer[] = [];
    return {
      write: (chunk) => pieces.push(Buffer.from(chunk)),
      end: () => captured.set(name, Buffer.concat(pieces)),
    };
  };
  return { entries: await walkTarGz(file, onEntry, limits), captured };
}

/** Reads a whole package. All errors are `TarFormatError`s, including those of the sinks. */
export async function walkTarGz(file: string, onEntry: OnEntry, limits: TarLimits): Promise<TarEntry[]> {
  const source = createReadStream(file, { highWaterMark: CHUNK_BYTES });
  const content = createGunzip({ chunkSize: CHUNK_BYTES });
  source.on('error', (error) => content.destroy(error));
  source.pipe(content);
  const parser = new TarParser(onEntry, limits);
  try {
    for await (const chunk of content) parser.push(chunk);
    parser.finish();
    return parser.entries;
  } catch (error) {
    throw error instanceof TarFormatError ? error : new TarFormatError(errorText(error));
  } finally {
    parser.close();
    source.destroy();
    content.destroy();
  }
}
