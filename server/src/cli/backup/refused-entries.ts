/**
 * Finds what a package must not hold before the archiver writes it. Agents may create any file in their folders, and a
 * single FIFO or a `Readme` beside a `README` would make a package that can never be imported.
 */
import { type BigIntStats, lstatSync, readdirSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { nameKey, refusedEntries, type TarEntry } from '@norv/shared/package-check';
import type { TarVariant } from '#base/system-tar.ts';

/** Begins the warning about an export with such entries. The desktop app looks for it. */
export const NOT_IMPORTABLE = 'Das Paket lässt sich so nicht einspielen.';

/** Leaves room for the folder in which an import unpacks the package. */
const PATH_MAX_BYTES = (process.platform === 'darwin' ? 1024 : 4096) - 200;

export interface Refused {
  /** Relative to the data folder. A folder stands for everything in it. */
  path: Buffer;
  /** Sockets are no data, and nobody misses them. */
  isSocket: boolean;
}

interface Found {
  path: Buffer;
  type: string;
  /** Device and inode number of a file with several names. */
  inode: string | null;
}

/**
 * The entries below these top-level names for which a package would be refused, or could not be unpacked. Of two names
 * that a Mac takes for one, the later is refused.
 */
export function findRefusedEntries(dataDir: string, topNames: readonly string[]): Refused[] {
  const found: Found[] = [];
  const refused: Refused[] = [];
  const visit = (path: Buffer) => {
    const status = statusOf(dataDir, path);
    if (status === 'too-long') refused.push({ path, isSocket: false });
    if (!status || status === 'too-long') return;
    if (status.isSocket()) {
      refused.push({ path, isSocket: true });
      return;
    }
    const hasOtherNames = !status.isDirectory() && status.nlink > 1n;
    found.push({
      path,
      type: typeOf(status),
      inode: hasOtherNames ? `${status.dev}:${status.ino}` : null,
    });
    if (!status.isDirectory()) return;
    for (const name of namesIn(dataDir, path)) visit(Buffer.concat([path, Buffer.from('/'), name]));
  };
  for (const name of topNames) visit(Buffer.from(name));
  return [...refused, ...judge(found)];
}

/** The rules are applied one after the other, each to what the previous ones have left. */
function judge(all: Found[]): Refused[] {
  const refused: Refused[] = [];
  let found = all;
  for (;;) {
    const entries = [...WRITTEN, ...found.map(toEntry())];
    const indices = new Set(refusedEntries(entries).map(({ index }) => index - WRITTEN.length));
    if (indices.size === 0) return refused;
    const isBelowRefused = belowLast();
    found = found.filter(({ path }, index) => {
      if (isBelowRefused(path)) return false;
      if (!indices.has(index)) return true;
      refused.push({ path, isSocket: false });
      isBelowRefused.begin(path);
      return false;
    });
  }
}

/** The entries that the writer adds to every package. They come first, so an entry of the same name is the one left out. */
const WRITTEN: readonly TarEntry[] = ['norv.db', 'BACKUP.json'].map((name) => ({
  name,
  type: '-',
  size: 0,
  linkTarget: null,
}));

/** Archivers write a file's further names as hard links to the first. */
function toEntry(): (found: Found) => TarEntry {
  const firstNames = new Map<string, string>();
  return ({ path, type, inode }) => {
    const name = path.toString();
    const first = inode === null ? undefined : firstNames.get(inode);
    if (inode !== null && first === undefined) firstNames.set(inode, name);
    if (first !== undefined) return { name, type: 'h', size: 0, linkTarget: first };
    return { name, type, size: 0, linkTarget: type === 'l' ? '-' : null };
  };
}

/** Whether a path lies in the folder that was refused last. Entries of a folder follow it directly. */
function belowLast() {
  let folder: Buffer | null = null;
  const isBelow = (path: Buffer) => folder !== null && path.subarray(0, folder.length).equals(folder);
  return Object.assign(isBelow, {
    begin(path: Buffer) {
      folder = Buffer.concat([path, Buffer.from('/')]);
    },
  });
}

/** The path as a line of the file that `tar -X` reads. It excludes exactly this entry, and what lies in it. */
export function exclusionPattern(path: Buffer, variant: TarVariant): Buffer {
  // GNU tar compares the whole name, which begins like this. bsdtar ignores the beginning, and has its own sign for it.
  const start = variant === 'bsd' ? '^./' : './';
  const escaped = path
    .toString('latin1')
    .replace(/[\\*?[$]/g, '\\$&')
    // A line can hold no line break. This range also matches the two control characters around it.
    .replaceAll('\n', '[\t-\v]')
    // GNU tar would drop blanks at the end of a line.
    .replace(/[ \t\v\f\r]$/, '[$&]');
  return Buffer.from(start + escaped, 'latin1');
}

function typeOf(status: BigIntStats): string {
  if (status.isFile()) return '-';
  if (status.isDirectory()) return 'd';
  return status.isSymbolicLink() ? 'l' : 'other';
}

/** Null for an entry that has just gone. */
function statusOf(dataDir: string, path: Buffer): BigIntStats | 'too-long' | null {
  if (path.length > PATH_MAX_BYTES - Buffer.byteLength(dataDir)) return 'too-long';
  try {
    return lstatSync(absolute(dataDir, path), { bigint: true });
  } catch (error) {
    return errorCode(error) === 'ENAMETOOLONG' ? 'too-long' : null;
  }
}

/** In a fixed order, so that the same one of two equal names is refused every night. */
function namesIn(dataDir: string, path: Buffer): Buffer[] {
  try {
    return readdirSync(absolute(dataDir, path), { encoding: 'buffer' }).sort(Buffer.compare);
  } catch {
    // The archiver reports a folder that cannot be read.
    return [];
  }
}

function absolute(dataDir: string, path: Buffer): Buffer {
  return Buffer.concat([Buffer.from(`${dataDir}/`), path]);
}

/** Whether this top-level entry is a repository, which an import ignores. */
export function isRepository(name: string): boolean {
  return nameKey(name) === '.git';
}
