/** Reads the XML parts of an Excel or PowerPoint file, and limits how much is unpacked in total. */
import { posix } from 'node:path';
import { attr, elements, unprefix } from './xml.ts';
import { readZipEntries, readZipFile, readZipPrefix, type ZipEntry, ZipError } from './zip.ts';

const TARGET_MAX = 2048;

export interface PackageLimits {
  /** The total size of all parts that are read, in bytes. */
  unpackedMax: number;
  partMax: number;
  /** The error message when `unpackedMax` is exceeded. */
  exhausted: string;
  ignoreCase?: boolean;
}

export interface Relationship {
  type: string;
  /** The target's path inside the package. */
  path: string;
}

export class OfficePackage {
  readonly #archive: Buffer;
  readonly #limits: PackageLimits;
  readonly #entries: Map<string, ZipEntry>;
  #bytesLeft: number;

  constructor(archive: Buffer, limits: PackageLimits) {
    this.#archive = archive;
    this.#limits = limits;
    this.#bytesLeft = limits.unpackedMax;
    const entries = readZipEntries(archive).map((entry) => ({ entry, path: entry.path.replace(/^\/+/, '') }));
    // Add the exact names last, so that they take precedence over the lower-case ones.
    this.#entries = new Map([
      ...(limits.ignoreCase ? entries : []).map(({ entry, path }) => [path.toLowerCase(), entry] as const),
      ...entries.map(({ entry, path }) => [path, entry] as const),
    ]);
  }

  /** The part without the prefixes of its elements, or undefined if there is no such part. */
  read(path: string): string | undefined {
    const entry = this.#find(path);
    return entry && this.#text(readZipFile(this.#archive, entry, this.#nextMax()));
  }

  /** Like `read`, but a part above the size limit is cut there, unless the total limit is what stops it. */
  readBeginning(path: string): { xml: string; cut: boolean } | undefined {
    const entry = this.#find(path);
    if (!entry) return undefined;
    const max = this.#nextMax();
    const { data, cut } =
      this.#bytesLeft > max
        ? readZipPrefix(this.#archive, entry, max)
        : { data: readZipFile(this.#archive, entry, max), cut: false };
    return { xml: this.#text(data), cut };
  }

  /** The relationships of a part by id, without those that lead out of the package. */
  relationships(source: string): Map<string, Relationship> {
    const { dir, base } = posix.parse(source);
    const xml = this.read(posix.join(dir, '_rels', `${base}.rels`)) ?? '';
    const relationships = new Map<string, Relationship>();
    for (const { tag } of elements(xml, 'Relationship')) {
      if (attr(tag, 'TargetMode')?.toLowerCase() === 'external') continue;
      const [id, target] = [attr(tag, 'Id'), attr(tag, 'Target')];
      if (!id || !target || target.length > TARGET_MAX || relationships.has(id)) continue;
      const path = resolvePart(source, target);
      if (path !== undefined) relationships.set(id, { type: attr(tag, 'Type') ?? '', path });
    }
    return relationships;
  }

  #find(path: string): ZipEntry | undefined {
    const entry =
      this.#entries.get(path) ??
      (this.#limits.ignoreCase ? this.#entries.get(path.toLowerCase()) : undefined);
    return entry?.dir ? undefined : entry;
  }

  #nextMax(): number {
    if (this.#bytesLeft <= 0) throw new ZipError('too-large', this.#limits.exhausted);
    return Math.min(this.#bytesLeft, this.#limits.partMax);
  }

  #text(data: Buffer): string {
    this.#bytesLeft -= data.length;
    return unprefix(data.toString('utf8'));
  }
}

export function isOfType(name: string): (relationship: Relationship) => boolean {
  return ({ type }) => type.endsWith(`/${name}`);
}

/**
 * The path in the package to which a relationship of the part `source` points; undefined if it leads out of the
 * package.
 */
export function resolvePart(source: string, target: string): string | undefined {
  const decoded = percentDecoded(target);
  if (decoded.trim() === '' || /[\\\0]/.test(decoded)) return undefined;
  const segments = decoded.startsWith('/') ? [] : source.split('/').slice(0, -1);
  for (const segment of decoded.split('/')) {
    if (segment === '' || segment === '.') continue;
    if (segment !== '..') segments.push(segment);
    else if (segments.pop() === undefined) return undefined;
  }
  return segments.join('/') || undefined;
}

function percentDecoded(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    return target;
  }
}
