/**
 * Finds entries that a package must not contain, before the archiver writes it. Agents can create any file in their
 * folders, and a single FIFO or a `Readme` beside a `README` would make the package impossible to import.
 */
import { type BigIntStats, lstatSync, readdirSync } from 'node:fs';
import { errorCode } from '@norv/shared/errors';
import { nameKey, refusedEntries, type TarEntry } from '@norv/shared/installation/package-check';

/** The beginning of the warning about an export with such entries. The desktop app searches for it. */
export const NOT_IMPORTABLE = 'Das Paket lässt sich so nicht einspielen.';

/** The maximal length of a path. It leaves room for the folder in which an import unpacks the package. */
const PATH_MAX_BYTES = (process.platform === 'darwin' ? 1024 : 4096) - 200;

/** A file from this size on is hollow if less than one percent of it is on the disk. File systems can compress the rest. */
const HOLLOW_MIN_BYTES = 10_000_000_000n;
const HOLLOW_DIVISOR = 100n;
const BLOCK_BYTES = 512n;

export interface Refused {
  /** The path relative to the data folder. A refused folder includes everything in it. */
  path: Buffer;
  /**
   * - `unrestorable`: an import could not create the entry
   * - `socket`: sockets contain no data, so leaving them out needs no warning
   * - `hollow`: an almost empty file, such as a new disk image, which would take hours to pack
   */
  reason: 'unrestorable' | 'socket' | 'hollow';
}

interface Found {
  path: Buffer;
  type: string;
  /** The device and inode number of a file with several hard links. */
  inode: string | null;
}

/**
 * Returns the entries below these top-level names for which a package would be refused or could not be unpacked. If a
 * Mac treats two names as equal, the later one is refused.
 */
export function findRefusedEntries(dataDir: string, topNames: readonly string[]): Refused[] {
  const found: Found[] = [];
  const refused: Refused[] = [];
  const visit = (path: Buffer) => {
    const status = statusOf(dataDir, path);
    if (status === 'too-long') refused.push({ path, reason: 'unrestorable' });
    if (!status || status === 'too-long') return;
    if (status.isSocket()) {
      refused.push({ path, reason: 'socket' });
      return;
    }
    if (isHollow(status)) {
      refused.push({ path, reason: 'hollow' });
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

/** Applies one rule after the other, each to the entries that the previous ones have accepted. */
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
      refused.push({ path, reason: 'unrestorable' });
      isBelowRefused.begin(path);
      return false;
    });
  }
}

/**
 * The entries that are added to packages. They come first, so that a data folder's entry with the same name is the
 * refused one.
 */
const WRITTEN: readonly TarEntry[] = ['norv.db', 'BACKUP.json', 'master.key'].map((name) => ({
  name,
  type: '-',
  size: 0,
  linkTarget: null,
}));

/**
 * Converts an entry to the form in which bsdtar stores it: a file's further names become hard links to the first. GNU tar
 * stores its content again, for which the rules are no stricter.
 */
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

/** Checks whether a path is in the folder that was refused last. The entries of a folder come directly after it. */
function belowLast() {
  let folder: Buffer | null = null;
  const isBelow = (path: Buffer) => folder !== null && path.subarray(0, folder.length).equals(folder);
  return Object.assign(isBelow, {
    begin(path: Buffer) {
      folder = Buffer.concat([path, Buffer.from('/')]);
    },
  });
}

/**
 * Formats a path as a line of the file for the option `-X` of GNU tar. The pattern excludes exactly this entry and
 * everything in it.
 */
export function exclusionPattern(path: Buffer): Buffer {
  const escaped = path
    .toString('latin1')
    .replace(/[\\*?[$]/g, '\\$&')
    // A line can't contain a line break, so use a range that includes it. It also matches the two neighbouring control
    // characters.
    .replaceAll('\n', '[\t-\v]')
    // Whitespace at the end of a line is removed, so put it in brackets.
    .replace(/[ \t\v\f\r]$/, '[$&]');
  return Buffer.from(`./${escaped}\n`, 'latin1');
}

function isHollow(status: BigIntStats): boolean {
  const { size, blocks } = status;
  return status.isFile() && size > HOLLOW_MIN_BYTES && blocks * BLOCK_BYTES < size / HOLLOW_DIVISOR;
}

function typeOf(status: BigIntStats): string {
  if (status.isFile()) return '-';
  if (status.isDirectory()) return 'd';
  return status.isSymbolicLink() ? 'l' : 'other';
}

/** The status of an entry, or null if it has just vanished. */
function statusOf(dataDir: string, path: Buffer): BigIntStats | 'too-long' | null {
  if (path.length > PATH_MAX_BYTES - Buffer.byteLength(dataDir)) return 'too-long';
  try {
    return lstatSync(absolute(dataDir, path), { bigint: true });
  } catch (error) {
    return errorCode(error) === 'ENAMETOOLONG' ? 'too-long' : null;
  }
}

/** Lists a folder in a fixed order, so that each night the same one of two equal names is refused. */
function namesIn(dataDir: string, path: Buffer): Buffer[] {
  try {
    return readdirSync(absolute(dataDir, path), { encoding: 'buffer' }).sort(Buffer.compare);
  } catch {
    // Ignore an unreadable folder here, because the archiver will report it.
    return [];
  }
}

function absolute(dataDir: string, path: Buffer): Buffer {
  return Buffer.concat([Buffer.from(`${dataDir}/`), path]);
}

/**
 * Names the entries below these paths for an archiver that reads its list with `--null`, each folder's in a fixed order.
 * A path that comes again is left out, like the `omitted` ones. Entries are found only shortly before they are named.
 */
export function* entriesToPack(
  dataDir: string,
  paths: readonly string[],
  omitted: readonly Buffer[],
): Generator<Buffer> {
  const done = new Set(omitted.map((path) => path.toString('latin1')));
  function* visit(path: Buffer): Generator<Buffer> {
    if (done.has(path.toString('latin1'))) return;
    yield Buffer.concat([Buffer.from('./'), path, Buffer.from('\0')]);
    const status = statusOf(dataDir, path);
    if (!status || status === 'too-long' || !status.isDirectory()) return;
    for (const name of namesIn(dataDir, path)) yield* visit(Buffer.concat([path, Buffer.from('/'), name]));
  }
  for (const path of paths) {
    yield* visit(Buffer.from(path));
    done.add(Buffer.from(path).toString('latin1'));
  }
}

/** Whether this top-level entry is a git repository, which an import ignores. */
export function isRepository(name: string): boolean {
  return nameKey(name) === '.git';
}
