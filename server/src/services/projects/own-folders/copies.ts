/**
 * The copies of one own folder's files, from which the content comes back that an agent has replaced or deleted.
 *
 * A refresh compares the folder with the copies, and copies only what has changed since. It copies no file that git
 * has, none in a folder that git ignores, and none above the limits, beyond which the files that people changed last
 * count. The list of copies names only complete ones, so a refresh that is killed is repeated by the next one.
 */

import { randomBytes } from 'node:crypto';
import { constants, mkdirSync, readFileSync, statfsSync } from 'node:fs';
import { copyFile, readdir, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { Slices } from '#base/async/slices.ts';
import { replaceFileAsync } from '#base/files/durable-file.ts';
import { statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';
import { committedFiles, ignoredFolders } from '#services/node/project-folders/device-git.ts';
import { FREE_MIN_BYTES, type KeptVersions } from '#services/node/project-folders/kept-versions.ts';
import {
  fileHash,
  fileStatus,
  listMirrorFiles,
  SAME_TIME_MS,
  stampOf,
} from '#services/node/project-folders/mirror-files.ts';

/** The largest file that is copied. A few videos would otherwise take the place of all documents. */
const FILE_MAX_BYTES = 50 * 1024 ** 2;
/** The most bytes of all copies of a folder. */
const COPIES_MAX_BYTES = 2 * 1024 ** 3;
/** The daemon's other work uses the same few threads for its files. */
const COPIED_AT_ONCE = 2;
/** A refresh that is killed loses the copies of this time. */
const SAVE_INTERVAL_MS = 5_000;

const LIST_FILE = 'list.json';

interface Copy {
  /** The state of the file when it was copied (`stampOf`). Empty if it may have changed in the same moment. */
  stamp: string;
  size: number;
  /** The name of the copy. */
  name: string;
}

interface FoundFile {
  stamp: string;
  size: number;
  mtimeMs: number;
}

export interface Refreshed {
  /** The names of the versions that were kept, in the folder `KeptVersions.place`. */
  kept: string[];
  /** Those of the kept files that the folder no longer has. */
  removed: string[];
  /** The replaced or deleted files that have to wait for room. Their copies stay for the next refresh. */
  held: string[];
}

export class FolderCopies {
  readonly folder: string;
  readonly #home: string;
  readonly #maxBytes: number;
  /** By relative path. */
  #copies: Map<string, Copy> | null = null;
  /** The names of copies that the stored list may still contain. */
  #obsolete: string[] = [];
  #savedMs = 0;

  /** `home` is the folder for the copies. */
  constructor(folder: string, home: string, maxBytes = COPIES_MAX_BYTES) {
    this.folder = folder;
    this.#home = home;
    this.#maxBytes = maxBytes;
  }

  /**
   * Brings the copies up to date. If agents may have worked since the last refresh, the content of each file that was
   * replaced or deleted is kept first. `versionsFor` is asked for the place once the files are listed, and returns null
   * if only people have worked. Run one refresh at a time.
   */
  async refresh(versionsFor: () => KeptVersions | null): Promise<Refreshed> {
    const isNew = mkdirSync(this.#home, { recursive: true, mode: 0o700 }) !== undefined;
    if (isNew || this.#copies === null) this.#copies = await this.#load();
    const copies = this.#copies;
    const found = await this.#list();
    const versions = versionsFor();
    const result: Refreshed = versions
      ? await this.#keepReplaced(versions, copies, found)
      : { kept: [], removed: [], held: [] };

    const held = new Set(result.held);
    const wanted = await this.#choose(copies, found);
    for (const path of copies.keys()) if (!wanted.has(path) && !held.has(path)) this.#drop(path);
    const changed = [...wanted].filter(([path, { stamp }]) => {
      return !held.has(path) && copies.get(path)?.stamp !== stamp;
    });
    // Makes room before the new copies need it.
    if (this.#obsolete.length > 0) await this.#save();
    const next = changed.values();
    const copyNext = async () => {
      for (const [path, file] of next) {
        await this.#copy(path, file);
        if (Date.now() - this.#savedMs > SAVE_INTERVAL_MS) await this.#save();
      }
    };
    await Promise.all(Array.from({ length: COPIED_AT_ONCE }, copyNext));
    if (changed.length > 0) await this.#save();
    return result;
  }

  /** Keeps the content of each file that is gone or has another content, unless it was only moved. */
  async #keepReplaced(
    versions: KeptVersions,
    copies: ReadonlyMap<string, Copy>,
    found: ReadonlyMap<string, FoundFile>,
  ): Promise<Refreshed> {
    const kept: string[] = [];
    const removed: string[] = [];
    const held: string[] = [];
    const replaced = [...copies].filter(([path, { stamp }]) => found.get(path)?.stamp !== stamp);
    const isNew = ([path, { stamp }]: [string, FoundFile]) => copies.get(path)?.stamp !== stamp;
    const isThere = replaced.length > 0 ? contentSearch(this.folder, [...found].filter(isNew)) : null;
    for (const [path, { stamp, size, name }] of replaced) {
      // A file that is only ignored now, or lies behind the end of a long list, is still there.
      const now = found.get(path) ?? this.#find(path);
      if (now?.stamp === stamp) continue;
      const hash = await fileHash(this.#home, name);
      if (hash === null || (await isThere?.(hash, size))) continue;
      try {
        kept.push(relative(versions.place, await versions.keepCopy(path, hash, join(this.#home, name))));
        if (!now) removed.push(path);
      } catch (error) {
        console.warn(`[norvd] Ersetzte Fassung von ${path} nicht aufgehoben:`, errorText(error));
        held.push(path);
      }
    }
    return { kept, removed, held };
  }

  /** Lists the folder's files, except those in folders that git ignores. */
  async #list(): Promise<Map<string, FoundFile>> {
    const ignored = new Set((await ignoredFolders(this.folder)).map((path) => join(this.folder, path)));
    const allowed = (path: string) => !ignored.has(path);
    const found = new Map<string, FoundFile>();
    const slices = new Slices();
    for (const path of await listMirrorFiles(this.folder, { useGit: false, keepsNames: true, allowed })) {
      const file = this.#find(path);
      if (file) found.set(path, file);
      await slices.pause();
    }
    return found;
  }

  /** Returns null for anything that is no file, or can't be read. */
  #find(path: string): FoundFile | null {
    const status = fileStatus(join(this.folder, path));
    return status
      ? { stamp: stampOf(status), size: Number(status.size), mtimeMs: Number(status.mtimeMs) }
      : null;
  }

  /** Returns the files that need a copy. Those that were changed last come first, and count if not all have room. */
  async #choose(
    copies: ReadonlyMap<string, Copy>,
    found: ReadonlyMap<string, FoundFile>,
  ): Promise<Map<string, FoundFile>> {
    const committed = await committedFiles(this.folder);
    const { bavail, bsize } = statfsSync(this.#home);
    const used = [...copies.values()].reduce((sum, { size }) => sum + size, 0);
    let bytesLeft = Math.min(this.#maxBytes, used + bavail * bsize - FREE_MIN_BYTES);
    const files = [...found].filter(
      ([path, { size }]) => size > 0 && size <= FILE_MAX_BYTES && !committed.has(path),
    );
    const wanted = new Map<string, FoundFile>();
    for (const [path, file] of files.sort(([, a], [, b]) => b.mtimeMs - a.mtimeMs)) {
      if (file.size > bytesLeft) continue;
      bytesLeft -= file.size;
      wanted.set(path, file);
    }
    return wanted;
  }

  /**
   * Copies a file. If it changes meanwhile, its earlier copy stays: an agent may already be at work, and the next
   * refresh then finds the change.
   */
  async #copy(path: string, { stamp, size }: FoundFile): Promise<void> {
    const source = join(this.folder, path);
    const name = randomBytes(8).toString('hex');
    const copy = join(this.#home, name);
    try {
      if (this.#find(path)?.stamp !== stamp || symlinkOnPath(source, this.folder)) return;
      await copyFile(source, copy, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      const status = statusOf(source);
      if (!status || stampOf(status) !== stamp) return await rm(copy, { force: true });
      this.#drop(path);
      const isSettled = Date.now() - Number(status.ctimeMs) > SAME_TIME_MS;
      this.#copies?.set(path, { stamp: isSettled ? stamp : '', size, name });
    } catch {
      // Unreadable, or removed in this moment. One file without a copy must not leave the others without theirs.
      await rm(copy, { force: true });
    }
  }

  #drop(path: string): void {
    const copy = this.#copies?.get(path);
    if (!copy) return;
    this.#copies?.delete(path);
    this.#obsolete.push(copy.name);
  }

  /** Stores the list, and then removes the copies that it no longer names. */
  async #save(): Promise<void> {
    this.#savedMs = Date.now();
    const obsolete = this.#obsolete.splice(0);
    const list = join(this.#home, LIST_FILE);
    await replaceFileAsync(
      list,
      `${list}.${randomBytes(4).toString('hex')}`,
      JSON.stringify([...(this.#copies ?? [])]),
    );
    for (const name of obsolete) await rm(join(this.#home, name), { force: true });
  }

  /** Reads the list. Copies that a kill or a power cut has left incomplete don't count, and are removed. */
  async #load(): Promise<Map<string, Copy>> {
    const copies = new Map(readList(join(this.#home, LIST_FILE)));
    const slices = new Slices();
    for (const [path, { name, size }] of copies) {
      if (Number(statusOf(join(this.#home, name))?.size ?? -1) !== size) copies.delete(path);
      await slices.pause();
    }
    const names = new Set([LIST_FILE, ...[...copies.values()].map(({ name }) => name)]);
    for (const name of await readdir(this.#home)) {
      if (!names.has(name)) await rm(join(this.#home, name), { force: true });
    }
    return copies;
  }
}

/** Returns a function that says whether one of these files has this content. */
function contentSearch(folder: string, found: readonly (readonly [string, FoundFile])[]) {
  const bySize = new Map<number, string[]>();
  for (const [path, { size }] of found) {
    const paths = bySize.get(size);
    if (paths) paths.push(path);
    else bySize.set(size, [path]);
  }
  const hashes = new Map<string, string | null>();
  return async (hash: string, size: number): Promise<boolean> => {
    for (const path of bySize.get(size) ?? []) {
      if (!hashes.has(path)) hashes.set(path, await fileHash(folder, path));
      if (hashes.get(path) === hash) return true;
    }
    return false;
  };
}

function readList(path: string): [string, Copy][] {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    return [];
  }
}
