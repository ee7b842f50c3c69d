/**
 * Checks the entries of a data package, the file with which a data folder is moved from one installation to another.
 * Daemon, command line and desktop apply the same rules to the same list of entries. A package that breaks a rule is
 * refused completely. Symbolic links that can't be created safely are only skipped, and a top-level `.git` is ignored.
 *
 * Names are compared by `nameKey`, because a Mac or PC treats `README` and `Readme` as the same file. This check only
 * finds implausible packages. The daemon's extractor makes sure that nothing is written outside its folder.
 */

export interface TarEntry {
  /** The name as it is stored in the package. */
  name: string;
  /** `-` file, `d` folder, `l` symbolic link, `h` hard link. Anything else is a device, a FIFO or the like. */
  type: string;
  /** The bytes of a file's content. */
  size: number;
  /** The target of a symbolic or hard link. */
  linkTarget: string | null;
  /** The permission bits. Only the execute bits are used. */
  mode?: number;
}

/** A symbolic link that is not created. */
export interface SkippedLink {
  name: string;
  target: string;
  /** A German text for people. */
  reason: string;
}

export interface PackageAnalysis {
  /** Why the package is refused, in German. */
  error: string | null;
  skippedLinks: SkippedLink[];
  /** The positions of the skipped links in the list of entries. */
  skipIndices: Set<number>;
  /** The positions of the entries below `.git`. */
  ignoredIndices: Set<number>;
  /** A German sentence about the ignored entries. */
  ignoredNote: string | null;
}

export interface PackageSummary {
  /** The total size of all files, including ignored ones. */
  unpackedBytes: number;
  /** Whether the package contains the master key. */
  withKey: boolean;
  hasDb: boolean;
}

/** An entry for which a package is refused. */
export interface EntryProblem {
  index: number;
  /** A German text for people. */
  message: string;
}

export const MAX_UNPACKED_BYTES = 20 * 1024 ** 3;
export const NAME_MAX_BYTES = 4096;
const SEGMENT_MAX_BYTES = 255;
const DEPTH_MAX = 256;

/**
 * Reserved top-level names. A name that is equal to one of them according to `nameKey` must also be spelled like it.
 */
const RESERVED_TOP_NAMES = [
  'cli.token',
  'relay',
  'backups',
  'archive',
  'archiv',
  'import-pending',
  'import-code.json',
  'BACKUP.json',
  'norv.env',
  '.env',
  'setup-code.json',
  'einrichtung.json',
  'master.key',
  'norv.db',
] as const;

export const IGNORED_TOP_KEYS: ReadonlySet<string> = new Set(['.git']);

/**
 * The lock file of the running daemon in the data folder. While the lock is held, there are also files whose names
 * start with this one.
 */
export const DAEMON_LOCK = 'norvd.lock';

/**
 * The folder in the data folder of a lent Mac in which the desktop app keeps the files of the servers that use the Mac,
 * and the list of folders that they may read. It does not belong to the local installation.
 */
export const NODE_FOLDER = 'node';

const DATABASE = 'norv.db';
const MASTER_KEY = 'master.key';
const METADATA = 'BACKUP.json';
/** The number of characters of an overlong name that a message contains. */
const SHOWN_NAME = 120;

const RESERVED_BY_KEY: ReadonlyMap<string, string> = new Map(
  RESERVED_TOP_NAMES.map((name) => [nameKey(name), name]),
);
const PROTECTED_TOP_KEYS: ReadonlySet<string> = new Set([
  ...[...RESERVED_BY_KEY.keys()].filter((key) => key !== DATABASE),
  ...IGNORED_TOP_KEYS,
]);
const METADATA_KEY = nameKey(METADATA);

const NOT_CANONICAL = 'Ziel nicht in einfacher Form (nur ../ und ASCII-Namen)';
/** Also matches `..` after a name. That is detected later, when the target is resolved. */
const ASCII_PATH = /^[A-Za-z0-9._@+-]+(?:\/[A-Za-z0-9._@+-]+)*$/;

/** Returns the key for comparing names: two names with equal keys count as the same. */
export function nameKey(name: string): string {
  return name.normalize('NFKC').toLowerCase();
}

/**
 * Whether the top-level entry with this key belongs to the installation itself, so that an import must not replace it.
 */
export function isProtectedTopName(key: string): boolean {
  return (
    PROTECTED_TOP_KEYS.has(key) ||
    key.endsWith('.env') ||
    key === NODE_FOLDER ||
    key === DAEMON_LOCK ||
    key.startsWith(`${DAEMON_LOCK}.`)
  );
}

/**
 * Returns the name without `./` and a trailing slash, `''` for the root of the package, and null for a name that isn't
 * allowed.
 */
export function parseEntryName(raw: string): string | null {
  if (raw === '' || isAbsolute(raw) || raw.includes('\0')) return null;
  if (raw === './' || raw === '.') return '';
  const start = raw.startsWith('./') ? 2 : 0;
  const name = raw.slice(start, raw.endsWith('/') ? -1 : undefined);
  const isValid = name.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
  return isValid ? name : null;
}

/** Like `parseEntryName`, for names that have passed the analysis. Throws for an invalid name. */
export function normalizeEntryName(raw: string): string {
  const name = parseEntryName(raw);
  if (name === null) throw new Error(`Unzulässiger Name im Paket: ${raw}`);
  return name;
}

/** Returns the limit that a path exceeds, in German, or null if it exceeds none. */
function pathLimitProblem(path: string): string | null {
  // A UTF-16 code unit takes at most three bytes, so short paths need not be measured.
  if (path.length * 3 > NAME_MAX_BYTES && utf8Length(path) > NAME_MAX_BYTES) {
    return `länger als ${NAME_MAX_BYTES} Bytes`;
  }
  const segments = path.split('/');
  if (segments.length > DEPTH_MAX) return `tiefer als ${DEPTH_MAX} Ebenen`;
  const isTooLong = (segment: string) =>
    segment.length * 3 > SEGMENT_MAX_BYTES && utf8Length(segment) > SEGMENT_MAX_BYTES;
  return segments.some(isTooLong) ? `Namensteil länger als ${SEGMENT_MAX_BYTES} Bytes` : null;
}

/**
 * Returns the target of a symbolic link, relative to the root of the package, or the reason why the link is skipped.
 * `from` is the folder of the link, and `symlinkKeys` contains the keys of all symbolic links in the package.
 */
function resolveSymlink(
  from: string,
  target: string,
  symlinkKeys: ReadonlySet<string>,
): { path: string } | { reason: string } {
  if (target === '') return { reason: 'leeres Ziel' };
  if (isAbsolute(target)) return { reason: 'absolutes Ziel' };
  const limit = pathLimitProblem(target);
  if (limit) return { reason: `Ziel ${limit}` };

  if (!ASCII_PATH.test(target)) return { reason: NOT_CANONICAL };
  const stack = from === '' ? [] : from.split('/');
  let descended = false;
  for (const segment of target.split('/')) {
    if (segment === '.') return { reason: NOT_CANONICAL };
    if (segment === '..') {
      if (descended) return { reason: NOT_CANONICAL };
      if (stack.pop() === undefined) return { reason: 'Ziel außerhalb des Pakets' };
      continue;
    }
    descended = true;
    stack.push(segment);
    if (symlinkKeys.has(nameKey(stack.join('/')))) return { reason: 'Weg über einen anderen Link' };
  }
  return { path: stack.join('/') };
}

/**
 * Checks a package by all of its entries, in their order in the package. Only uploads are limited in size: pass
 * `Infinity` for a file that was named on the command line.
 */
export function analyzePackage(
  entries: readonly TarEntry[],
  maxUnpackedBytes = MAX_UNPACKED_BYTES,
): PackageAnalysis {
  const judged = new JudgedPackage(entries);
  const [problem] = judged.problems();
  const failed = (error: string): PackageAnalysis => ({
    error,
    skippedLinks: [],
    skipIndices: new Set(),
    ignoredIndices: judged.ignored,
    ignoredNote: null,
  });
  if (problem) return failed(problem.message);
  if (!judged.hasDatabase) return failed('Das ist kein Norvd-Paket (norv.db fehlt).');
  if (judged.totalBytes > maxUnpackedBytes) {
    const total = (judged.totalBytes / 1e9).toFixed(1);
    return failed(
      `Paket ausgepackt zu groß (${total} GB, höchstens ${Math.floor(maxUnpackedBytes / 1024 ** 3)} GB).`,
    );
  }
  const ignoredNames = [...judged.ignoredNames].join(', ');
  return {
    error: null,
    skippedLinks: [...judged.skipped.values()],
    skipIndices: new Set(judged.skipped.keys()),
    ignoredIndices: judged.ignored,
    ignoredNote: ignoredNames
      ? `Nicht übernommen: ${ignoredNames} (die Versionsgeschichte der Konfiguration beginnt neu)`
      : null,
  };
}

/** Returns the reason why a package with these entries is refused, or null if it is accepted. */
export function checkPackageEntries(entries: readonly TarEntry[]): string | null {
  return analyzePackage(entries).error;
}

/**
 * Returns the entries that break a rule, so that a backup can leave them out. It only reports the first rule that is
 * broken, and the remaining entries may break a later one: repeat the call without the refused entries until it returns
 * none.
 */
export function refusedEntries(entries: readonly TarEntry[]): EntryProblem[] {
  return [...new JudgedPackage(entries).problems()];
}

export function summarizeEntries(entries: readonly TarEntry[]): PackageSummary {
  const summary: PackageSummary = { unpackedBytes: 0, withKey: false, hasDb: false };
  for (const { name: raw, type, size } of entries) {
    if (type !== '-') continue;
    summary.unpackedBytes += size;
    const name = parseEntryName(raw);
    if (name === DATABASE) summary.hasDb = true;
    else if (name !== null && nameKey(name) === MASTER_KEY) summary.withKey = true;
  }
  return summary;
}

/** Returns a short notice about links that were not created, or null if there are none. */
export function describeSkippedLinks(skipped: readonly SkippedLink[], max = 5): string | null {
  if (skipped.length === 0) return null;
  const subject = skipped.length === 1 ? 'Verknüpfung wurde' : 'Verknüpfungen wurden';
  const links = skipped.slice(0, max).map(({ name, target, reason }) => `${name} -> ${target} (${reason})`);
  const more = skipped.length > max ? ' …' : '';
  return `${skipped.length} ${subject} nicht übernommen: ${links.join('; ')}${more}`;
}

/** Formats a time in UTC for names of files and folders, which is also valid on Windows: `2026-03-01T08-15-00`. */
export function fileStamp(now = new Date()): string {
  return now.toISOString().replace(/[:.]/g, '-').slice(0, 19);
}

/** An entry whose name is compared with the others. Ignored entries are not. */
interface Judged {
  index: number;
  name: string;
  key: string;
  entry: TarEntry;
}

/**
 * Applies the rules to a list of entries. Each rule relies on the ones before it. The fields are only complete after
 * `problems` has ended without finding any.
 */
class JudgedPackage {
  readonly ignored = new Set<number>();
  readonly ignoredNames = new Set<string>();
  readonly skipped = new Map<number, SkippedLink>();
  hasDatabase = false;
  totalBytes = 0;
  readonly #entries: readonly TarEntry[];
  readonly #judged: Judged[] = [];
  /** The type of the last entry with this key. */
  readonly #types = new Map<string, string>();
  readonly #parents = new Set<string>();

  constructor(entries: readonly TarEntry[]) {
    this.#entries = entries;
  }

  /** Yields all problems of the first rule that finds any. */
  *problems(): Generator<EntryProblem> {
    const rules = [
      () => this.#checkNames(),
      () => this.#checkDuplicates(),
      () => this.#checkParents(),
      () => this.#checkContents(this.#judgeLinks()),
    ];
    for (const check of rules) {
      let isBroken = false;
      for (const problem of check()) {
        isBroken = true;
        yield problem;
      }
      if (isBroken) return;
    }
  }

  *#checkNames(): Generator<EntryProblem> {
    for (const [index, entry] of this.#entries.entries()) {
      const message = this.#nameProblem(entry, index);
      if (message) yield { index, message };
    }
  }

  #nameProblem(entry: TarEntry, index: number): string | null {
    const { name: raw, type } = entry;
    if (raw.includes('\\')) return `Name mit \\ nicht unterstützt: ${raw}`;
    if (isAbsolute(raw)) return `Absoluter Pfad im Paket: ${raw}`;
    if (raw.includes('\0')) return 'NUL im Namen';
    const name = parseEntryName(raw);
    if (name === null) {
      return raw.split('/').includes('..')
        ? `Pfad mit „..“ im Paket: ${raw}`
        : `Unzulässiger Name im Paket („.“ oder leeres Segment): ${raw}`;
    }
    const limit = name && pathLimitProblem(name);
    if (limit) return `Name ${limit}: ${raw.slice(0, SHOWN_NAME)}…`;
    if (!'-dlh'.includes(type)) return `Nicht erlaubter Eintrag (Gerät, FIFO o. Ä.) im Paket: ${raw}`;
    if (name === '') return type === 'd' ? null : `Ungültiger Eintrag im Paket: ${raw}`;

    const key = nameKey(name);
    const top = firstSegment(name);
    const topKey = firstSegment(key);
    if (IGNORED_TOP_KEYS.has(topKey)) {
      this.ignored.add(index);
      this.ignoredNames.add(top);
      return null;
    }
    const reserved = RESERVED_BY_KEY.get(topKey);
    if (reserved !== undefined && reserved !== top) {
      return `Name täuscht einen geschützten Namen vor (${reserved}): ${raw}`;
    }
    if (topKey === MASTER_KEY && (type !== '-' || name !== top)) {
      return `master.key muss im Paket eine gewöhnliche Datei sein: ${raw}`;
    }
    this.#judged.push({ index, name, key, entry });
    return null;
  }

  *#checkDuplicates(): Generator<EntryProblem> {
    for (const { index, key, entry } of this.#judged) {
      const earlier = this.#types.get(key);
      if (earlier !== undefined && !(earlier === 'd' && entry.type === 'd')) {
        yield {
          index,
          message:
            key === METADATA_KEY
              ? 'BACKUP.json kommt im Paket doppelt vor — der Datenordner enthielt eine eigene BACKUP.json. Diese Datei entfernen und neu exportieren.'
              : `Eintrag doppelt im Paket (auch Groß-/Kleinschreibung und Unicode-Form zählen): ${entry.name}`,
        };
      }
      this.#types.set(key, entry.type);
    }
  }

  *#checkParents(): Generator<EntryProblem> {
    for (const { key } of this.#judged) {
      // If a folder is already known, all folders above it are too. This keeps the work linear in the length of all
      // names.
      for (let end = key.lastIndexOf('/'); end > 0; end = key.lastIndexOf('/', end - 1)) {
        const parent = key.slice(0, end);
        if (this.#parents.has(parent)) break;
        this.#parents.add(parent);
      }
    }
    for (const { index, key, entry } of this.#judged) {
      if ((entry.type === '-' || entry.type === 'h') && this.#parents.has(key)) {
        yield { index, message: `Name ist zugleich Datei und Ordner im Paket: ${entry.name}` };
      }
    }
  }

  /** Returns the keys of all links that will be created. */
  #judgeLinks(): Set<string> {
    const keysOf = (type: string) =>
      new Set(this.#judged.filter(({ entry }) => entry.type === type).map(({ key }) => key));
    const symlinks = keysOf('l');
    const created = keysOf('h');
    for (const { index, name, key, entry } of this.#judged) {
      if (entry.type !== 'l') continue;
      const target = entry.linkTarget ?? '';
      const resolved = resolveSymlink(name.slice(0, Math.max(0, name.lastIndexOf('/'))), target, symlinks);
      const reason =
        'reason' in resolved ? resolved.reason : this.#targetProblem(key, nameKey(resolved.path));
      if (reason === null) created.add(key);
      else this.skipped.set(index, { name, target, reason });
    }
    return created;
  }

  /** Returns why the link `from` may not point to this entry, or null if it may. */
  #targetProblem(from: string, key: string): string | null {
    const top = firstSegment(key);
    const isProtected = isProtectedTopName(top) && !isInSameArchive(from, key);
    if (key === '' || isProtected || top.startsWith(DATABASE)) {
      return 'Ziel ist eine geschützte Datei (z. B. master.key, cli.token, relay/, .git, *.env)';
    }
    const type = this.#types.get(key);
    const exists = type === undefined ? this.#parents.has(key) : '-dh'.includes(type);
    return exists ? null : 'Ziel ist kein Eintrag dieses Pakets';
  }

  *#checkContents(links: ReadonlySet<string>): Generator<EntryProblem> {
    const files = new Set<string>();
    for (const { index, name, key, entry } of this.#judged) {
      const { name: raw, type, size, linkTarget } = entry;
      if (links.size > 0 && hasParentIn(key, links)) {
        yield { index, message: `Eintrag unterhalb eines Links im Paket: ${raw}` };
        continue;
      }
      if (type === 'h') {
        const target = parseEntryName(linkTarget ?? '');
        const targetKey = target === null ? null : nameKey(target);
        if (targetKey === null || !files.has(targetKey)) {
          yield { index, message: `Hardlink auf etwas außerhalb des Pakets: ${raw} -> ${linkTarget ?? ''}` };
        } else if (targetKey === MASTER_KEY) {
          yield { index, message: `Hardlink mit master.key ist nicht erlaubt: ${raw}` };
        }
      }
      if (type !== '-') continue;
      if (!Number.isSafeInteger(size) || size < 0) {
        yield { index, message: `Ungültige Größe im Paket: ${raw}` };
        continue;
      }
      files.add(key);
      this.totalBytes += size;
      if (name === DATABASE) this.hasDatabase = true;
    }
  }
}

function isAbsolute(name: string): boolean {
  return name.startsWith('/') || /^[A-Za-z]:/.test(name) || name.includes('\\');
}

/** Whether both entries are in the same folder of the archive, such as the work of one deleted agent. */
function isInSameArchive(one: string, other: string): boolean {
  const folder = /^archive\/[^/]+\//.exec(one)?.[0];
  return folder !== undefined && other.startsWith(folder);
}

function firstSegment(name: string): string {
  const end = name.indexOf('/');
  return end < 0 ? name : name.slice(0, end);
}

function hasParentIn(key: string, folders: ReadonlySet<string>): boolean {
  for (let end = key.indexOf('/'); end > 0; end = key.indexOf('/', end + 1)) {
    if (folders.has(key.slice(0, end))) return true;
  }
  return false;
}

function utf8Length(text: string): number {
  let bytes = 0;
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0;
    bytes += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
  }
  return bytes;
}
