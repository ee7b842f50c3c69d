/** Decodes the headers of a tar archive, and refuses all variants that Norvd's packages do not use. */
import { NAME_MAX_BYTES } from '@norv/shared/installation/package-check';

export const BLOCK_BYTES = 512;

/** Thrown when a package is refused. The message is German and begins with "Ungültiges Paket: ". */
export class TarFormatError extends Error {
  constructor(problem: string) {
    super(`Ungültiges Paket: ${problem}`);
  }
}

/** `x` extends the next header, `L` and `K` carry the name and link target of the next entry. */
export type MetaKind = 'x' | 'L' | 'K';

export interface Header {
  /** The type flag as one character. */
  flag: string;
  name: string;
  linkTarget: string | null;
  size: number;
  mode: number;
}

export type PaxFields = ReadonlyMap<string, string>;

const PAX_KEYS: ReadonlySet<string> = new Set([
  'path',
  'linkpath',
  'size',
  'mtime',
  'atime',
  'ctime',
  'uid',
  'gid',
  'uname',
  'gname',
  'comment',
  'charset',
  'hdrcharset',
]);
const PAX_MAX_BYTES = 64 * 1024;
/** The bit in the first byte of a size that marks a binary number instead of octal text. */
const BINARY_NUMBER = 0x80;
const SPACE = 0x20;
const NEWLINE = 0x0a;

export function readHeader(block: Buffer): Header {
  // In the sum, the eight bytes of the checksum field count as spaces.
  let sum = 8 * SPACE;
  for (let at = 0; at < BLOCK_BYTES; at++) {
    if (at < 148 || at >= 156) sum += block[at] ?? 0;
  }
  if (octal(block, 148, 8, 'Prüfsumme') !== sum) throw new TarFormatError('Kopf-Prüfsumme stimmt nicht');
  if (block.toString('latin1', 257, 262) !== 'ustar') throw new TarFormatError('kein ustar-Kopf');

  const prefix = text(block, 345, 155);
  const name = text(block, 0, 100);
  return {
    flag: block.toString('latin1', 156, 157),
    name: prefix ? `${prefix}/${name}` : name,
    linkTarget: text(block, 157, 100) || null,
    size: sizeOf(block),
    mode: octal(block, 100, 8, 'Modus'),
  };
}

/** Refuses meta headers whose data would take too much memory. */
export function checkMetaSize(kind: MetaKind, size: number): void {
  if (kind === 'x') {
    if (size > PAX_MAX_BYTES) throw new TarFormatError('PAX-Kopf zu groß');
  } else if (size > NAME_MAX_BYTES + 1) {
    throw nameTooLong();
  }
}

/** The text of a long name or long link target, which ends at the first zero byte. */
export function readCString(data: Buffer): string {
  return text(data, 0, data.length);
}

/** The records of an extended header, each "<length> <key>=<value>\n". */
export function readPax(data: Buffer): PaxFields {
  const found = new Map<string, string>();
  for (let start = 0; start < data.length; ) {
    const space = data.indexOf(SPACE, start);
    if (space < 0) throw new TarFormatError('PAX-Datensatz ohne Länge');
    const length = data.toString('latin1', start, space);
    if (!isNumber(length) || length === '0') throw new TarFormatError('PAX-Länge ungültig');
    const end = start + Number(length);
    if (end > data.length || end <= space + 1 || data[end - 1] !== NEWLINE) {
      throw new TarFormatError('PAX-Datensatz abgeschnitten');
    }
    const record = data.toString('utf8', space + 1, end - 1);
    const equals = record.indexOf('=');
    if (equals <= 0) throw new TarFormatError('PAX-Datensatz ohne Schlüssel');
    const key = record.slice(0, equals);
    if (!PAX_KEYS.has(key)) throw new TarFormatError(`PAX-Schlüssel „${key}“ nicht erlaubt`);
    found.set(key, record.slice(equals + 1));
    start = end;
  }
  const size = found.get('size');
  if (size !== undefined && !(isNumber(size) && Number.isSafeInteger(Number(size)))) {
    throw new TarFormatError('PAX-Größe ungültig');
  }
  for (const key of ['path', 'linkpath']) {
    if (Buffer.byteLength(found.get(key) ?? '') > NAME_MAX_BYTES) throw nameTooLong();
  }
  return found;
}

function nameTooLong(): TarFormatError {
  return new TarFormatError(`Name länger als ${NAME_MAX_BYTES} Bytes`);
}

function text(data: Buffer, offset: number, length: number): string {
  const field = data.subarray(offset, offset + length);
  const end = field.indexOf(0);
  return field.toString('utf8', 0, end < 0 ? length : end);
}

/** A decimal number without leading zeros. */
function isNumber(digits: string): boolean {
  return /^(?:0|[1-9]\d*)$/.test(digits);
}

function sizeOf(block: Buffer): number {
  const first = block[124] ?? 0;
  if (first < BINARY_NUMBER) return octal(block, 124, 12, 'Größe');
  if (first !== BINARY_NUMBER) throw new TarFormatError('negative oder ungültige Größe');
  const size = BigInt(`0x${block.toString('hex', 125, 136)}`);
  if (size > BigInt(Number.MAX_SAFE_INTEGER)) throw new TarFormatError('Größe außerhalb des Bereichs');
  return Number(size);
}

function octal(block: Buffer, offset: number, length: number, field: string): number {
  const digits = block
    .toString('latin1', offset, offset + length)
    .replace(/[\0 ]+$/, '')
    .replace(/^ +/, '');
  if (!/^[0-7]*$/.test(digits)) throw new TarFormatError(`${field} ist keine Oktalzahl`);
  // The field has at most twelve octal digits, which always give a safe integer.
  return Number.parseInt(digits || '0', 8);
}
