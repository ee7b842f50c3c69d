/**
 * The copies of one own folder's files, from which the content comes back that an agent has replaced or deleted.
 *
 * A copy has the path and the time of its file, so a file that differs in size or time has changed since. One that was
 * only touched may have changed, too: programs can give an edited recording its earlier date. Files that git has are not
 * copied, nor ignored folders that programs fill, nor anything above the limits. Beyond these, the files that people
 * changed last count, and half of the room is for documents. All others, such as long recordings, get a second name while
 * a run works (`hold`).
 */

import { closeSync, constants, fstatSync, linkSync, mkdirSync, renameSync, utimesSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { errorText } from '@norv/shared/errors';
import { Slices } from '#base/async/slices.ts';
import { spareBytes } from '#base/files/free-space.ts';
import { anchoredCopy, handlePath, tryTo } from '#base/safe-fs/handles.ts';
import { statusOf, symlinkOnPath } from '#base/safe-fs/index.ts';
import { TRANSFER_MAX_BYTES } from '#services/node/folders/index.ts';
import type { KeptVersions } from '#services/node/project-folders/kept-versions.ts';
import {
  fileHash,
  fileStatus,
  listMirrorFiles,
  openMirrorFile,
} from '#services/node/project-folders/mirror-files.ts';
import { isOpenInOffice } from '#services/node/project-folders/write-back.ts';
import { missingFolder } from '../paths.ts';
import { coveredByGit } from './git-files.ts';

/** Larger files get only the room that all others leave. A few videos would otherwise take the place of documents. */
export const LARGE_FILE_BYTES = 50 * 1024 ** 2;
/** The most bytes of all copies of a folder. They also never take more than half of the disk's free space. */
const COPIES_MAX_BYTES = 2 * 1024 ** 3;
/** Most documents are smaller than this, and most photos and scans are larger. */
const DOCUMENT_MAX_BYTES = 1024 ** 2;
/** Programs such as editors store there, every few seconds, what a person has open. */
const IN_HIDDEN_FOLDER = /(^|\/)\.[^/]+\//;
/** The most files without a copy that get a second name. The largest ones count, such as recordings and videos. */
const HELD_MAX = 2_000;
/** The daemon's other work uses the same few threads for its files. */
const COPIED_AT_ONCE = 2;

/**
 * The time of a copy whose file was replaced, and which waits for room among the kept versions. No other file has it,
 * while many from archives and cameras have the time 0.
 */
const WAITING = 1;
/** The time of a copy that is no longer needed. */
const OUTDATED = -1;

interface FileState {
  size: number;
  /** When the content was last changed, in milliseconds. */
  time: number;
  /** When the system last noted any change of the file, in milliseconds. Programs cannot set it. */
  touched: number;
  /** Whether agents were at work when it was changed. Unknown after a restart. */
  isAgents?: boolean;
}

/** The state of files, by their relative path. */
export type Files = ReadonlyMap<string, FileState>;

export interface Replaced {
  /** The names of the versions that were kept, in the folder `KeptVersions.place`. Without agents' and programs' own. */
  kept: string[];
  /** Those of the kept files that the folder no longer has. */
  removed: string[];
  /** The files whose copies now wait for room. */
  waiting: string[];
  /** The replaced and deleted files whose earlier content exists nowhere any more. */
  lost: string[];
  /** The replaced files that an office program has open. It still shows the earlier content. */
  open: string[];
}

export class FolderCopies {
  readonly folder: string;
  readonly #home: string;
  readonly #files: string;
  readonly #maxBytes: number;
  #copies = new Map<string, FileState>();
  /** The files that have no copy, because they are too large or too many, or were not copied yet. */
  #uncopied = new Map<string, FileState>();
  /** The files whose versions people have read of, each with the day's folder of kept versions. */
  readonly #told = new Set<string>();

  /** `home` is the folder for the copies. */
  constructor(folder: string, home: string, maxBytes = COPIES_MAX_BYTES) {
    this.folder = folder;
    this.#home = home;
    this.#files = join(home, 'files');
    this.#maxBytes = maxBytes;
  }

  /**
   * Lists the files that need a copy, without those of `coveredByGit`. Returns null while the folder is not there,
   * because all files would look deleted.
   */
  async list(): Promise<Files | null> {
    if (missingFolder(this.folder) !== null) return null;
    const isNew = mkdirSync(this.#files, { recursive: true, mode: 0o700 }) !== undefined;
    if (isNew) this.#copies.clear();
    await this.#load();
    return await listFiles(this.folder, await coveredByGit(this.folder, this.#home));
  }

  /** Finds the copies of before a restart. */
  async #load(): Promise<void> {
    if (this.#copies.size === 0) this.#copies = await listFiles(this.#files);
  }

  /**
   * Keeps the earlier content of each file that is gone or has another content, unless it was only moved. With
   * `areDrafts`, deleted files leave room for what people have written, too: agents create many files for a moment.
   */
  async keepReplaced(found: Files, versions: KeptVersions, areDrafts = false): Promise<Replaced> {
    await this.#load();
    const result: Replaced = { kept: [], removed: [], waiting: [], lost: [], open: [] };
    const byState = new Map([...found].map(([path, file]) => [stateKey(file), path]));
    for (const [path, copy] of this.#copies) {
      // A file that git has or ignores now, or that lies behind the end of a long list, is still there.
      const now = found.get(path) ?? stateOf(this.folder, path);
      if (isCurrent(copy, now)) continue;
      // A file that was moved or changed in place. Its second name has no earlier content.
      if (this.#isSecondName(path)) continue;
      const isProgramsOwn = IN_HIDDEN_FOLDER.test(path);
      const isDraft = areDrafts || (now !== undefined && (copy.isAgents === true || isProgramsOwn));
      // People read only once a day of a file that agents change after each turn. They have to, because a person may
      // have saved this version while an agent was at work elsewhere in the folder.
      const line = join(versions.place, path);
      const isNews = !isDraft || !(isProgramsOwn || this.#told.has(line));
      const hash = await fileHash(this.#files, path);
      const places = [path, byState.get(stateKey(copy)) ?? path];
      const hashes = await Promise.all(places.map((place) => fileHash(this.folder, place)));
      this.#copies.set(path, { ...copy, time: OUTDATED });
      try {
        if (hash !== null && !hashes.includes(hash)) {
          const source = join(this.folder, path);
          const isOpen = now !== undefined && (await isOpenInOffice(source));
          if (isOpen) result.open.push(path);
          const version = await versions.keepCopy(path, hash, join(this.#files, path), isDraft);
          if (!now) result.removed.push(path);
          if (isNews) result.kept.push(relative(versions.place, version));
          this.#told.add(line);
          // Saving there would replace the new version with the earlier one.
          if (isOpen) await versions.keepCopy(path, hashes[0] ?? '', source);
        }
      } catch (error) {
        console.warn(`[norvd] Ersetzte Fassung von ${path} nicht aufgehoben:`, errorText(error));
        if (isDraft) continue;
        if (copy.time !== WAITING) result.waiting.push(path);
        this.#copies.set(path, { ...copy, time: WAITING });
        setTime(join(this.#files, path), WAITING);
      }
    }
    const slices = new Slices();
    for (const [path, file] of this.#uncopied) {
      await slices.pause();
      const now = found.get(path) ?? stateOf(this.folder, path);
      if (isSame(now, file) || byState.has(stateKey(file))) continue;
      const heldTime = this.#copies.get(path)?.time;
      const isKept = heldTime === OUTDATED || heldTime === WAITING;
      const line = join(versions.place, path);
      if (isKept || file.isAgents || this.#told.has(line)) continue;
      this.#told.add(line);
      result.lost.push(path);
    }
    return result;
  }

  /**
   * Copies what has changed, and removes the copies that are no longer needed, except those that wait for room.
   * `isAgents` says whether agents were at work since the last update.
   */
  async update(found: Files, isAgents = false): Promise<void> {
    const wanted = this.#choose(found);
    const slices = new Slices();
    const uncopied = new Map<string, FileState>();
    for (const [path, file] of found) {
      const last = this.#uncopied.get(path);
      const hasCopy =
        wanted.has(path) && isCurrent(this.#copies.get(path), file) && !this.#isSecondName(path);
      const isUncopied = file.size > 0 && !hasCopy;
      if (isUncopied) uncopied.set(path, last && isSame(last, file) ? last : { ...file, isAgents });
      await slices.pause();
    }
    this.#uncopied = uncopied;
    for (const [path, { time }] of this.#copies) {
      if (time === WAITING) wanted.delete(path);
      else if (!wanted.has(path)) await this.#remove(path);
    }
    const changed = [...wanted].filter(([path]) => uncopied.has(path)).values();
    const copyNext = async (_: unknown, worker: number) => {
      const part = join(this.#home, `part-${worker}`);
      for (const [path, file] of changed) await this.#copy(path, { ...file, isAgents }, part);
    };
    await Promise.all(Array.from({ length: COPIED_AT_ONCE }, copyNext));
  }

  /**
   * Call when a run begins to work. Until the next update, files without a copy have a second name here. That takes no
   * room, and the content outlives a deletion or a replacement, but no change within the file. Another disk has none.
   */
  async hold(): Promise<void> {
    const slices = new Slices();
    const largest = [...this.#uncopied].sort(([, a], [, b]) => b.size - a.size).slice(0, HELD_MAX);
    for (const [path, file] of largest) {
      const [source, held] = [join(this.folder, path), join(this.#files, path)];
      tryTo(() => {
        if (symlinkOnPath(source, this.folder) || !isSame(stateOf(this.folder, path), file)) return;
        mkdirSync(dirname(held), { recursive: true });
        linkSync(source, held);
        this.#copies.set(path, file);
      });
      await slices.pause();
    }
  }

  /**
   * Returns the files that get a copy, and those first that were changed last. If not all have room, half of it is for
   * documents: the photos of one year would otherwise take the place of all older contracts and templates.
   */
  #choose(found: Files): Map<string, FileState> {
    const copies = [...this.#copies].filter(([path]) => !this.#uncopied.has(path));
    const used = copies.reduce((sum, [, { size }]) => sum + size, 0);
    const room = Math.min(this.#maxBytes, (used + spareBytes(this.#home)) / 2);
    const files = [...found].filter(([, { size }]) => size > 0 && size <= TRANSFER_MAX_BYTES);
    files.sort(([, a], [, b]) => b.time - a.time);
    const wanted = new Map<string, FileState>();
    let bytes = 0;
    const choose = (candidates: typeof files, limit: number) => {
      for (const [path, file] of candidates) {
        if (wanted.has(path) || bytes + file.size > limit) continue;
        bytes += file.size;
        wanted.set(path, file);
      }
    };
    choose(
      files.filter(([, { size }]) => size <= DOCUMENT_MAX_BYTES),
      room / 2,
    );
    choose(
      files.filter(([, { size }]) => size <= LARGE_FILE_BYTES),
      room,
    );
    choose(files, room);
    return wanted;
  }

  /**
   * Copies a file by way of `part`, so that a kill leaves no incomplete copy. If the file changes meanwhile, its earlier
   * copy stays: an agent may already be at work, and the next refresh then finds the change.
   */
  async #copy(path: string, file: FileState, part: string): Promise<void> {
    const source = openMirrorFile(this.folder, path);
    if (source === null) return;
    try {
      // A file without blocks is only in the cloud on a Mac. Reading it would download it, and `hold` leaves it alone.
      if (process.platform === 'darwin' && fstatSync(source).blocks === 0) {
        this.#uncopied.delete(path);
        return;
      }
      await rm(part, { force: true });
      // An agent may put a pipe or a link in the file's place at any moment.
      const from = anchoredCopy ? handlePath(source) : join(this.folder, path);
      await copyFile(from, part, constants.COPYFILE_FICLONE);
      if (!isSame(stateOf(this.folder, path), file)) return;
      setTime(part, file.time);
      await this.#remove(path);
      mkdirSync(dirname(join(this.#files, path)), { recursive: true });
      renameSync(part, join(this.#files, path));
      this.#copies.set(path, { ...file, ...stateOf(this.#files, path) });
      this.#uncopied.delete(path);
    } catch (error) {
      // One file without a copy must not leave the others without theirs.
      console.warn(`[norvd] ${join(this.folder, path)} nicht kopiert:`, errorText(error));
    } finally {
      closeSync(source);
    }
  }

  /** Whether `hold` has given the file a second name here, and the folder still has it. */
  #isSecondName(path: string): boolean {
    return Number(statusOf(join(this.#files, path))?.nlink) > 1;
  }

  /** Removes what has this path among the copies, which may also be an emptied folder. */
  async #remove(path: string): Promise<void> {
    await rm(join(this.#files, path), { recursive: true, force: true });
    this.#copies.delete(path);
  }
}

/** `skipped` contains the relative paths of files and folders. */
async function listFiles(folder: string, skipped?: ReadonlySet<string>): Promise<Map<string, FileState>> {
  const allowed = (path: string) => !skipped?.has(path.slice(folder.length + 1));
  const files = new Map<string, FileState>();
  const slices = new Slices();
  for (const path of await listMirrorFiles(folder, { useGit: false, keepsNames: true, allowed })) {
    const file = stateOf(folder, path);
    if (file) files.set(path, file);
    await slices.pause();
  }
  return files;
}

/** Returns undefined for anything that is no file, or can't be read. */
function stateOf(folder: string, path: string): FileState | undefined {
  const status = fileStatus(join(folder, path));
  if (!status) return undefined;
  return { size: Number(status.size), time: Number(status.mtimeMs), touched: Number(status.ctimeMs) };
}

function setTime(path: string, time: number): void {
  // The system cuts off fractions, so the middle of the millisecond is certain to return the same one.
  const seconds = (time + 0.5) / 1000;
  utimesSync(path, seconds, seconds);
}

function isSame(one: FileState | undefined, other: FileState | undefined): boolean {
  return one?.size === other?.size && one?.time === other?.time;
}

/** Whether a copy certainly has the present content of its file. */
function isCurrent(copy: FileState | undefined, file: FileState | undefined): boolean {
  return isSame(copy, file) && Number(file?.touched) < Number(copy?.touched);
}

function stateKey({ size, time }: FileState): string {
  return `${size} ${time}`;
}
