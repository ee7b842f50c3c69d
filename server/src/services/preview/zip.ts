/**
 * Reads untrusted ZIP archives in memory and without a library. Unpacking always stops at the given limit, whatever
 * size the archive declares. ZIP64 and encrypted members are not supported.
 */
import { constants, inflateRawSync } from 'node:zlib';
import { errorCode } from '@norv/shared/errors';
import { decode } from '#base/decode-text.ts';

/** One record of the central directory. The sizes are declared by the archive and may be wrong. */
export interface ZipEntry {
  path: string;
  size: number;
  compressedSize: number;
  method: number;
  /** The position of the member's local header. */
  offset: number;
  dir: boolean;
}

/** `invalid`: damaged or not the expected format. `too-large`: a limit was reached. `unsupported`: ZIP64 or a method. */
export type ZipErrorCode = 'invalid' | 'too-large' | 'unsupported';

/** The failure of every preview reader. Its German message is shown to people. */
export class ZipError extends Error {
  override readonly name = 'ZipError';
  readonly code: ZipErrorCode;

  constructor(code: ZipErrorCode, message: string, options?: ErrorOptions) {
    super(message, options);
    this.code = code;
  }
}

const ZIP_ENTRIES_MAX = 20_000;

const END_RECORD = Buffer.from('PK\x05\x06', 'latin1');
const END_RECORD_BYTES = 22;
const COMMENT_MAX = 0xffff;
const CENTRAL_HEADER = 0x02014b50;
const CENTRAL_HEADER_BYTES = 46;
const LOCAL_HEADER = 0x04034b50;
const LOCAL_HEADER_BYTES = 30;
const UTF8_NAME_FLAG = 0x0800;
/** The letters of the bytes 0x80 to 0x9F. */
const CODE_PAGE_850 = 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒ';
/** Values that refer to the real ones in a ZIP64 record. */
const ZIP64_COUNT = 0xffff;
const ZIP64_VALUE = 0xffffffff;
const STORED = 0;
const DEFLATED = 8;

/** Lists the archive in the order of its directory. Nothing is unpacked. */
export function readZipEntries(archive: Buffer): ZipEntry[] {
  const end = findEndRecord(archive);
  const count = archive.readUInt16LE(end + 10);
  const directorySize = archive.readUInt32LE(end + 12);
  const directoryOffset = archive.readUInt32LE(end + 16);
  if (count === ZIP64_COUNT || directoryOffset === ZIP64_VALUE) throw zip64();
  if (count > ZIP_ENTRIES_MAX) throw new ZipError('too-large', `Zu viele Einträge (${count})`);
  if (directoryOffset + directorySize > archive.length) {
    throw new ZipError('invalid', 'Verzeichnis außerhalb der Datei');
  }

  const entries: ZipEntry[] = [];
  for (let at = directoryOffset; entries.length < count; ) {
    if (!hasHeader(archive, at, CENTRAL_HEADER, CENTRAL_HEADER_BYTES)) {
      throw new ZipError('invalid', 'Verzeichnis beschädigt');
    }
    const nameStart = at + CENTRAL_HEADER_BYTES;
    const nameEnd = nameStart + archive.readUInt16LE(at + 28);
    const hasUtf8Name = (archive.readUInt16LE(at + 8) & UTF8_NAME_FLAG) !== 0;
    const name = archive.subarray(nameStart, nameEnd);
    const path = hasUtf8Name ? name.toString() : unmarkedName(name);
    const entry = {
      path,
      size: archive.readUInt32LE(at + 24),
      compressedSize: archive.readUInt32LE(at + 20),
      method: archive.readUInt16LE(at + 10),
      offset: archive.readUInt32LE(at + 42),
      dir: path.endsWith('/'),
    };
    if ([entry.size, entry.compressedSize, entry.offset].includes(ZIP64_VALUE)) throw zip64();
    entries.push(entry);
    at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32);
  }
  return entries;
}

/**
 * Decodes a name whose encoding the archive doesn't declare. Macs write UTF-8 there, Windows its code page 850, and some
 * programs Latin-1, which has no letters where that code page has most umlauts.
 */
function unmarkedName(name: Buffer): string {
  const { charset, text } = decode(name, false);
  if (charset === 'utf-8') return text;
  return Array.from(name, (byte) =>
    byte === 0xe1 ? 'ß' : (CODE_PAGE_850[byte - 0x80] ?? String.fromCharCode(byte)),
  ).join('');
}

/** Unpacks one member of at most `max` bytes. A larger one throws `too-large`. */
export function readZipFile(archive: Buffer, entry: ZipEntry, max: number): Buffer {
  if (entry.size > max) throw tooLarge(entry);
  const data = packedData(archive, entry);
  if (entry.method === STORED) return Buffer.from(data);
  const limit = Math.max(1, Math.min(entry.size || max, max));
  const unpacked = inflate(data, limit, entry);
  if (!unpacked) throw tooLarge(entry);
  return unpacked;
}

/** Unpacks a member that declares at most `max` bytes, or about the first `max` bytes of a larger one. */
export function readZipPrefix(archive: Buffer, entry: ZipEntry, max: number): { data: Buffer; cut: boolean } {
  if (entry.size <= max) return { data: readZipFile(archive, entry, max), cut: false };
  const data = packedData(archive, entry);
  if (entry.method === STORED) return { data: Buffer.from(data.subarray(0, max)), cut: true };
  // Unpack a shorter part of the input. Deflate expands at most about 1000 times, so this takes few attempts.
  for (let length = data.length; length > 0; length = Math.floor(length / 2)) {
    const unpacked = inflate(data.subarray(0, length), max, entry, constants.Z_SYNC_FLUSH);
    if (unpacked) return { data: unpacked, cut: true };
  }
  throw unreadable(entry);
}

function findEndRecord(archive: Buffer): number {
  const searchStart = Math.max(0, archive.length - END_RECORD_BYTES - COMMENT_MAX);
  const tail = archive.subarray(searchStart);
  const found =
    tail.length < END_RECORD_BYTES ? -1 : tail.lastIndexOf(END_RECORD, tail.length - END_RECORD_BYTES);
  if (found < 0) throw new ZipError('invalid', 'Kein ZIP (Verzeichnis fehlt)');
  return searchStart + found;
}

/** The member's bytes as they are in the archive. Checks the method, and the length of stored data. */
function packedData(archive: Buffer, { path, size, compressedSize, method, offset }: ZipEntry): Buffer {
  if (!hasHeader(archive, offset, LOCAL_HEADER, LOCAL_HEADER_BYTES)) {
    throw new ZipError('invalid', `${path}: Kopf fehlt`);
  }
  // Read both lengths from the local header, because they may differ from those in the directory.
  const start =
    offset + LOCAL_HEADER_BYTES + archive.readUInt16LE(offset + 26) + archive.readUInt16LE(offset + 28);
  const data = archive.subarray(start, start + compressedSize);
  if (method === STORED && data.length !== size) throw new ZipError('invalid', `${path}: abgeschnitten`);
  if (method !== STORED && method !== DEFLATED) {
    throw new ZipError('unsupported', `${path}: Kompression ${method} nicht unterstützt`);
  }
  return data;
}

function hasHeader(archive: Buffer, at: number, signature: number, bytes: number): boolean {
  return at + bytes <= archive.length && archive.readUInt32LE(at) === signature;
}

/** Unpacks data. Returns undefined as soon as the output exceeds `max` bytes. */
function inflate(data: Buffer, max: number, entry: ZipEntry, finishFlush?: number): Buffer | undefined {
  try {
    return inflateRawSync(data, { maxOutputLength: max, finishFlush });
  } catch (error) {
    if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') return undefined;
    throw unreadable(entry);
  }
}

function zip64(): ZipError {
  return new ZipError('unsupported', 'ZIP64 wird nicht unterstützt');
}

function tooLarge({ path }: ZipEntry): ZipError {
  return new ZipError('too-large', `${path}: entpackt zu groß`);
}

function unreadable({ path }: ZipEntry): ZipError {
  return new ZipError('invalid', `${path}: nicht lesbar`);
}
