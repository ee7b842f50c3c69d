import {
  closeSync,
  ftruncateSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  symlinkSync,
  writeSync,
} from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import {
  analyzePackage,
  nameKey,
  normalizeEntryName,
  type SkippedLink,
  type TarEntry,
} from '@norv/shared/installation/package-check';
import { dataRanges } from './holes.ts';
import { listTarGz, walkTarGz } from './read.ts';
import { TarFormatError } from './tar-header.ts';
import { DEFAULT_TAR_LIMITS, type EntrySink, type TarLimits } from './tar-parser.ts';

export interface ExtractResult {
  entries: TarEntry[];
  skippedLinks: SkippedLink[];
  /** A German sentence about entries that are never unpacked. */
  ignoredNote: string | null;
}

const FOLDER_MODE = 0o755;
/**
 * Only the owner's bit says whether a file is executable. The group's bit is also set for every file to which agents'
 * containers have access through an access control list.
 */
const OWNER_EXECUTE_BIT = 0o100;
const CHANGED = 'Paket hat sich während des Entpackens geändert';

/**
 * Unpacks a package into a new, empty folder into which nothing else writes. The package is read twice: the first
 * pass checks its entries, and the second accepts only the same ones. After a failure the caller removes the folder.
 * All errors are `TarFormatError`s.
 */
export async function extractTarGz(
  file: string,
  dest: string,
  limits: TarLimits = DEFAULT_TAR_LIMITS,
): Promise<ExtractResult> {
  const { entries: expected } = await listTarGz(file, [], limits);
  const analysis = analyzePackage(expected, limits.maxUnpackedBytes);
  if (analysis.error) throw new TarFormatError(analysis.error);
  const { skipIndices, ignoredIndices, skippedLinks, ignoredNote } = analysis;

  mkdirSync(dest, { recursive: true, mode: FOLDER_MODE });
  const target = new TargetFolder(resolve(dest));
  const unpack = (entry: TarEntry, index: number) => {
    if (!isSameEntry(entry, expected[index])) throw new TarFormatError(CHANGED);
    return skipIndices.has(index) || ignoredIndices.has(index) ? undefined : target.create(entry);
  };
  const entries = await walkTarGz(file, unpack, limits);
  if (entries.length !== expected.length) throw new TarFormatError(CHANGED);
  return { entries, skippedLinks, ignoredNote };
}

function isSameEntry(entry: TarEntry, expected: TarEntry | undefined): boolean {
  return (
    entry.name === expected?.name &&
    entry.type === expected.type &&
    entry.linkTarget === expected.linkTarget &&
    entry.size === expected.size
  );
}

/** Creates entries below a folder, never through a link and never over something that exists. */
class TargetFolder {
  readonly #root: string;
  /** The folders that were checked to be no links. That stays true, because nothing else writes here. */
  readonly #folders: Set<string>;
  /** The relative names of the created files, by their `nameKey`. */
  readonly #files = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
    this.#folders = new Set([root]);
  }

  create(entry: TarEntry): EntrySink | undefined {
    const name = normalizeEntryName(entry.name);
    if (name === '') return undefined;
    const path = this.#pathOf(name);
    this.#makeParents(path);
    switch (entry.type) {
      case 'd':
        this.#makeFolder(path, `${name}: Ordner kollidiert mit vorhandenem Eintrag`);
        return undefined;
      case 'l':
        symlinkSync(entry.linkTarget ?? '', path);
        return undefined;
      case 'h':
        linkSync(this.#linkedFile(name, entry.linkTarget ?? ''), path);
        return undefined;
      default:
        return this.#createFile(name, path, entry);
    }
  }

  #pathOf(name: string): string {
    const path = join(this.#root, name);
    const inside = relative(this.#root, path);
    const isOutside = inside === '' || inside === '..' || inside.startsWith(`..${sep}`);
    if (isOutside || join(this.#root, inside) !== path) {
      throw new TarFormatError(`Pfad verlässt das Ziel: ${name}`);
    }
    return path;
  }

  #makeParents(path: string): void {
    const parent = dirname(path);
    if (this.#folders.has(parent)) return;
    this.#makeParents(parent);
    this.#makeFolder(parent, `Elternpfad ist kein Ordner: ${relative(this.#root, parent)}`);
  }

  #makeFolder(path: string, refusal: string): void {
    if (this.#folders.has(path)) return;
    const existing = lstatSync(path, { throwIfNoEntry: false });
    if (!existing) mkdirSync(path, { mode: FOLDER_MODE });
    else if (!existing.isDirectory()) throw new TarFormatError(refusal);
    this.#folders.add(path);
  }

  #linkedFile(name: string, target: string): string {
    const file = this.#files.get(nameKey(normalizeEntryName(target)));
    if (file === undefined) throw new TarFormatError(`${name}: Hardlink auf nicht entpackte Datei`);
    const path = this.#pathOf(file);
    if (!lstatSync(path, { throwIfNoEntry: false })?.isFile()) {
      throw new TarFormatError(`${name}: Hardlink-Ziel ist keine Datei`);
    }
    return path;
  }

  #createFile(name: string, path: string, { mode = 0, size }: TarEntry): EntrySink {
    const ownMode = mode & OWNER_EXECUTE_BIT ? 0o755 : 0o644;
    const file = openSync(path, 'wx', name === 'master.key' ? 0o600 : ownMode);
    this.#files.set(nameKey(name), name);
    let received = 0;
    return {
      write(chunk) {
        for (const { start, end } of dataRanges(chunk, received)) {
          // A write can be incomplete.
          for (let at = start; at < end; ) at += writeSync(file, chunk, at, end - at, received + at);
        }
        received += chunk.length;
      },
      end() {
        try {
          // The file may end with a hole.
          if (received > 0) ftruncateSync(file, received);
        } finally {
          closeSync(file);
        }
        if (received !== size) throw new TarFormatError(`${name}: Länge stimmt nicht`);
      },
    };
  }
}
