import { promisify } from 'node:util';
import { crc32, deflateRaw, deflateRawSync } from 'node:zlib';

export interface ZipEntry {
  /** The path inside the archive, with `/` between its segments and none in front. */
  name: string;
  data: Uint8Array;
}

/** An entry with the bytes that go into the archive. */
interface PackedEntry {
  name: Buffer;
  method: number;
  crc: number;
  size: number;
  body: Uint8Array;
}

const LOCAL_HEADER = 0x04034b50;
const CENTRAL_HEADER = 0x02014b50;
const END_RECORD = 0x06054b50;
const VERSION = 20;
/**
 * Declares the archive as made on Unix. `unzip` would otherwise convert the names from a DOS code page, even if they
 * are marked as UTF-8.
 */
const MADE_BY = (3 << 8) | VERSION;
/** The file type and permissions (regular file, mode 644), which are in the upper half of the external attributes. */
const FILE_ATTRIBUTES = 0o100644 * 0x10000;
const UTF8_NAME_FLAG = 0x0800;
const STORED = 0;
const DEFLATED = 8;

const deflateRawAsync = promisify(deflateRaw);

/**
 * Packs the files into a ZIP archive, in the given order. Every entry carries the local time of `date`, and the same
 * files with the same date give the same bytes. There is no ZIP64: more than 65,535 files or 4 GiB throw.
 */
export function zipFiles(files: readonly ZipEntry[], date = new Date()): Buffer {
  return assemble(
    files.map((file) => packEntry(file, deflateRawSync(file.data))),
    date,
  );
}

/** Returns the same archive as `zipFiles`, but compresses outside the event loop. Use this one in the daemon. */
export async function zipFilesAsync(files: readonly ZipEntry[], date = new Date()): Promise<Buffer> {
  const entries: PackedEntry[] = [];
  // Compress one entry at a time, so that the other threads of the pool stay free for file access.
  for (const file of files) entries.push(packEntry(file, await deflateRawAsync(file.data)));
  return assemble(entries, date);
}

function packEntry({ name, data }: ZipEntry, deflated: Uint8Array): PackedEntry {
  const shrinks = deflated.length < data.length;
  return {
    name: Buffer.from(name),
    method: shrinks ? DEFLATED : STORED,
    crc: crc32(data),
    size: data.length,
    body: shrinks ? deflated : data,
  };
}

function assemble(entries: readonly PackedEntry[], date: Date): Buffer {
  const modified = dosDateTime(date);
  const contents: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const entry of entries) {
    const fields = sharedFields(entry, modified);
    const local = localHeader(fields);
    contents.push(local, entry.name, entry.body);
    directory.push(centralHeader(fields, offset), entry.name);
    offset += local.length + entry.name.length + entry.body.length;
  }
  const directorySize = directory.reduce((sum, piece) => sum + piece.length, 0);
  return Buffer.concat([...contents, ...directory, endRecord(entries.length, directorySize, offset)]);
}

/** The 26 bytes that the local and the central header have in common. The extra field is always empty. */
function sharedFields(entry: PackedEntry, modified: number): Buffer {
  const fields = Buffer.alloc(26);
  fields.writeUInt16LE(VERSION, 0);
  fields.writeUInt16LE(entry.name.some((byte) => byte > 0x7f) ? UTF8_NAME_FLAG : 0, 2);
  fields.writeUInt16LE(entry.method, 4);
  fields.writeUInt32LE(modified, 6);
  fields.writeUInt32LE(entry.crc, 10);
  fields.writeUInt32LE(entry.body.length, 14);
  fields.writeUInt32LE(entry.size, 18);
  fields.writeUInt16LE(entry.name.length, 22);
  return fields;
}

function localHeader(fields: Buffer): Buffer {
  const header = Buffer.alloc(30);
  header.writeUInt32LE(LOCAL_HEADER, 0);
  header.set(fields, 4);
  return header;
}

function centralHeader(fields: Buffer, localHeaderOffset: number): Buffer {
  const header = Buffer.alloc(46);
  header.writeUInt32LE(CENTRAL_HEADER, 0);
  header.writeUInt16LE(MADE_BY, 4);
  header.set(fields, 6);
  header.writeUInt32LE(FILE_ATTRIBUTES, 38);
  header.writeUInt32LE(localHeaderOffset, 42);
  return header;
}

function endRecord(entryCount: number, directorySize: number, directoryOffset: number): Buffer {
  const record = Buffer.alloc(22);
  record.writeUInt32LE(END_RECORD, 0);
  record.writeUInt16LE(entryCount, 8);
  record.writeUInt16LE(entryCount, 10);
  record.writeUInt32LE(directorySize, 12);
  record.writeUInt32LE(directoryOffset, 16);
  return record;
}

/** The DOS date (upper half) and time (lower half). Both have no zone, so they come from the local fields. */
function dosDateTime(date: Date): number {
  const years = Math.max(0, date.getFullYear() - 1980);
  const day = (years << 9) | ((date.getMonth() + 1) << 5) | date.getDate();
  const time = (date.getHours() << 11) | (date.getMinutes() << 5) | (date.getSeconds() >> 1);
  return day * 0x10000 + time;
}
