/**
 * The parser for packages. Checking and unpacking both use it, so they always see the same entries. An archive with
 * anything unexpected is refused, because a reader that skips or repairs something could miss an entry that another
 * reader finds.
 */
import { MAX_UNPACKED_BYTES, type TarEntry } from '@norv/shared/installation/package-check';
import { trimTrailing } from '@norv/shared/text';
import {
  BLOCK_BYTES,
  checkMetaSize,
  type Header,
  type MetaKind,
  type PaxFields,
  readCString,
  readHeader,
  readPax,
  TarFormatError,
} from './tar-header.ts';

export interface TarLimits {
  maxEntries: number;
  /** The most zero bytes after the end of the archive. */
  maxTrailingBytes: number;
  /** The largest total size of all files. */
  maxUnpackedBytes: number;
  /** Aborted when nobody needs the result any more. */
  signal?: AbortSignal;
}

/** Receives the content of one entry in order. `end` is called exactly once. */
export interface EntrySink {
  write(chunk: Buffer): void;
  end(): void;
}

/** Called when the header of an entry has been read. Without a sink the content is skipped. */
export type OnEntry = (entry: TarEntry, index: number) => EntrySink | undefined;

const ENTRY_TYPES: ReadonlyMap<string, string> = new Map([
  ['0', '-'],
  ['\0', '-'],
  ['5', 'd'],
  ['2', 'l'],
  ['1', 'h'],
]);
const ZEROS = Buffer.alloc(64 * 1024);
const NO_PAX: PaxFields = new Map();

interface MetaHeader {
  kind: MetaKind;
  pieces: Buffer[];
}

export class TarParser {
  readonly entries: TarEntry[] = [];
  readonly #onEntry: OnEntry;
  readonly #limits: TarLimits;
  /** Bytes that do not fill a block yet. */
  #leftover: Buffer = Buffer.alloc(0);
  #zeroBlocks = 0;
  #trailingBytes = 0;
  #totalBytes = 0;
  /** The remaining bytes of the current entry: first its content, then the zeros that fill its last block. */
  #dataLeft = 0;
  #fillLeft = 0;
  #sink: EntrySink | undefined;
  #meta: MetaHeader | undefined;
  /** The names and sizes that meta headers give for the next entry. */
  #pax = NO_PAX;
  #longName: string | undefined;
  #longLink: string | undefined;
  readonly #folders = new Set<string>();

  constructor(onEntry: OnEntry, limits: TarLimits) {
    this.#onEntry = onEntry;
    this.#limits = limits;
  }

  /** Reads the next piece of the archive. Throws for everything unexpected. */
  push(chunk: Buffer): void {
    const data = this.#leftover.length > 0 ? Buffer.concat([this.#leftover, chunk]) : chunk;
    let at = 0;
    while (at < data.length) {
      if (this.#hasEnded) {
        this.#checkTrailing(data.subarray(at));
        at = data.length;
      } else if (this.#dataLeft > 0) {
        const piece = data.subarray(at, at + this.#dataLeft);
        at += piece.length;
        this.#takeContent(piece);
      } else if (this.#fillLeft > 0) {
        const fill = data.subarray(at, at + this.#fillLeft);
        if (!isZero(fill)) throw new TarFormatError('Auffüllung nicht leer');
        at += fill.length;
        this.#fillLeft -= fill.length;
      } else if (data.length - at < BLOCK_BYTES) {
        break;
      } else {
        this.#readBlock(data.subarray(at, at + BLOCK_BYTES));
        at += BLOCK_BYTES;
      }
    }
    // Copy the rest, so that the memory of the whole chunk can be released.
    this.#leftover = Buffer.from(data.subarray(at));
  }

  /** Call at the end of the archive. Throws if it is incomplete. */
  finish(): void {
    if (!this.#hasEnded) throw new TarFormatError('Archiv endet ohne Abschluss (zwei Null-Blöcke fehlen)');
  }

  /** Ends a sink that is still open after a failure. */
  close(): void {
    const sink = this.#sink;
    this.#sink = undefined;
    try {
      sink?.end();
    } catch {
      // Ignore this error, because the earlier one that led here is reported.
    }
  }

  get #hasEnded(): boolean {
    return this.#zeroBlocks === 2;
  }

  #checkTrailing(bytes: Buffer): void {
    this.#trailingBytes += bytes.length;
    if (this.#trailingBytes > this.#limits.maxTrailingBytes) {
      throw new TarFormatError('zu viel Füllung nach dem Archivende');
    }
    if (!isZero(bytes)) throw new TarFormatError('Daten nach dem Archivende');
  }

  #readBlock(block: Buffer): void {
    if (isZero(block)) {
      this.#zeroBlocks++;
      const hasPending = this.#pax.size > 0 || this.#longName !== undefined || this.#longLink !== undefined;
      if (this.#hasEnded && hasPending) {
        throw new TarFormatError('Ende nach einem Meta-Kopf ohne Eintrag');
      }
      return;
    }
    if (this.#zeroBlocks > 0) throw new TarFormatError('Daten nach einem Null-Block');
    const header = readHeader(block);
    const { flag } = header;
    if (flag === 'x' || flag === 'L' || flag === 'K') this.#beginMeta(flag, header.size);
    else this.#beginEntry(header);
  }

  #beginMeta(kind: MetaKind, size: number): void {
    const isPending = {
      x: this.#pax.size > 0,
      L: this.#longName !== undefined,
      K: this.#longLink !== undefined,
    };
    if (isPending[kind]) throw new TarFormatError('doppelter Meta-Kopf');
    checkMetaSize(kind, size);
    this.#meta = { kind, pieces: [] };
    this.#expect(size);
  }

  #beginEntry({ flag, name, linkTarget, size: headerSize, mode }: Header): void {
    if (flag === 'g') throw new TarFormatError('globaler PAX-Kopf nicht erlaubt');
    const type = ENTRY_TYPES.get(flag);
    if (type === undefined) throw new TarFormatError(`Eintragstyp „${flag}“ nicht erlaubt`);

    const pax = this.#pax;
    const size = Number(pax.get('size') ?? headerSize);
    const isFile = type === '-';
    const isLink = type === 'l' || type === 'h';
    const entry: TarEntry = {
      name: pax.get('path') ?? this.#longName ?? name,
      type,
      size: isFile ? size : 0,
      linkTarget: isLink ? (pax.get('linkpath') ?? this.#longLink ?? linkTarget) : null,
      mode,
    };
    this.#pax = NO_PAX;
    this.#longName = undefined;
    this.#longLink = undefined;

    if (!isFile && (headerSize !== 0 || size !== 0)) {
      throw new TarFormatError(`${entry.name}: Ordner/Link mit Daten`);
    }
    this.#totalBytes += entry.size;
    const { maxUnpackedBytes, maxEntries } = this.#limits;
    if (this.#totalBytes > maxUnpackedBytes) {
      throw new TarFormatError(`ausgepackt über ${Math.floor(maxUnpackedBytes / 1024 ** 3)} GB`);
    }
    if (type === 'd') {
      // Archivers write the header of a folder twice if the folder was named twice.
      const folder = trimTrailing(entry.name, '/');
      if (this.#folders.has(folder)) return;
      this.#folders.add(folder);
    }
    if (this.entries.length >= maxEntries) throw new TarFormatError(`mehr als ${maxEntries} Einträge`);
    this.entries.push(entry);
    this.#sink = this.#onEntry(entry, this.entries.length - 1);
    this.#expect(size);
  }

  #expect(size: number): void {
    this.#dataLeft = size;
    this.#fillLeft = (BLOCK_BYTES - (size % BLOCK_BYTES)) % BLOCK_BYTES;
    if (size === 0) this.#endContent();
  }

  #takeContent(piece: Buffer): void {
    if (this.#meta) this.#meta.pieces.push(Buffer.from(piece));
    else this.#sink?.write(piece);
    this.#dataLeft -= piece.length;
    if (this.#dataLeft === 0) this.#endContent();
  }

  #endContent(): void {
    const [meta, sink] = [this.#meta, this.#sink];
    this.#meta = undefined;
    this.#sink = undefined;
    if (meta) this.#readMeta(meta);
    sink?.end();
  }

  #readMeta({ kind, pieces }: MetaHeader): void {
    const data = Buffer.concat(pieces);
    if (kind === 'x') this.#pax = readPax(data);
    else if (kind === 'L') this.#longName = readCString(data);
    else this.#longLink = readCString(data);
  }
}

/** The limits of an upload. */
export const DEFAULT_TAR_LIMITS: TarLimits = {
  maxEntries: 2_000_000,
  maxTrailingBytes: 1024 * 1024,
  maxUnpackedBytes: MAX_UNPACKED_BYTES,
};

function isZero(bytes: Buffer): boolean {
  for (let at = 0; at < bytes.length; at += ZEROS.length) {
    const piece = bytes.subarray(at, at + ZEROS.length);
    if (!piece.equals(ZEROS.subarray(0, piece.length))) return false;
  }
  return true;
}
