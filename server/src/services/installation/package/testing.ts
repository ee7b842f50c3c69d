/** Writes tar archives block by block, so that tests can also build invalid ones. */
import { writeFileSync } from 'node:fs';
import { gzipSync } from 'node:zlib';
import { VERSION } from '@norv/shared/version';

export interface TarPart {
  name?: string;
  /** The type flag. */
  flag?: string;
  link?: string;
  prefix?: string;
  mode?: number;
  content?: string | Buffer;
  /** The size in the header, in place of the content's real size. */
  size?: Buffer | number;
  magic?: string;
  checksum?: string;
}

/** The two blocks that end an archive. */
export const TAR_END = Buffer.alloc(1024);

/** One header with its content. */
export function tarPart(part: TarPart): Buffer {
  const { name = '', flag = '0', link = '', prefix = '', mode = 0o644, magic = 'ustar\x0000' } = part;
  const content = Buffer.from(part.content ?? '');
  const size = part.size ?? content.length;
  const block = Buffer.alloc(512);
  block.write(name, 0, 100);
  block.write(mode.toString(8).padStart(7, '0'), 100);
  if (Buffer.isBuffer(size)) size.copy(block, 124);
  else block.write(size.toString(8).padStart(11, '0'), 124);
  block.write(flag, 156, 'latin1');
  block.write(link, 157, 100);
  block.write(magic, 257, 'latin1');
  block.write(prefix, 345, 155);
  block.write(' '.repeat(8), 148);
  const sum = block.reduce((total, byte) => total + byte, 0);
  block.write(part.checksum ?? `${sum.toString(8).padStart(6, '0')}\0 `, 148);
  return Buffer.concat([block, content, Buffer.alloc((512 - (content.length % 512)) % 512)]);
}

/** An extended header with these records. */
export function paxPart(records: Readonly<Record<string, string>>): Buffer {
  const lines = Object.entries(records).map(([key, value]) => {
    const rest = Buffer.byteLength(` ${key}=${value}\n`);
    // The length counts its own digits.
    let length = rest + String(rest).length;
    length = rest + String(length).length;
    return `${length} ${key}=${value}\n`;
  });
  return tarPart({ flag: 'x', content: lines.join('') });
}

export function writePackage(
  file: string,
  parts: readonly (TarPart | Buffer)[],
  end: Buffer = TAR_END,
): void {
  const blocks = parts.map((part) => (Buffer.isBuffer(part) ? part : tarPart(part)));
  writeFileSync(file, gzipSync(Buffer.concat([...blocks, end])));
}

/** The metadata that every package has. */
export function metadataPart(version = VERSION): TarPart {
  return {
    name: 'BACKUP.json',
    content: JSON.stringify({ version, stamp: new Date().toISOString(), withKey: false }),
  };
}
