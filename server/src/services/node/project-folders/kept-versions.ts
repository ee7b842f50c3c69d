/**
 * Keeps the person's version of a file that an agent's change replaces or deletes, if it exists nowhere else. The kept
 * versions lie beside the node's or the daemon's own data and never in a project's folder, so no agent can reach them.
 */

import { constants, mkdirSync, readdirSync, rmSync, statfsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { tryTo } from '#base/safe-fs/handles.ts';
import { statusOf } from '#base/safe-fs/index.ts';
import { TRANSFER_MAX_BYTES } from '../folders/index.ts';
import { committedFiles } from './device-git.ts';
import { fileHash } from './mirror-files.ts';

/** The folder with the kept versions. People read its name in chats. */
const KEPT_DIR = 'ersetzte-dateien';
const KEPT_DAYS = 30;
const DAY_MS = 24 * 3_600_000;
const DAY_NAME = /^\d{4}-\d{2}-\d{2}$/;

/** The most bytes of all kept versions. Beyond it, the person's file stays where it is; see `keep`. */
const KEPT_MAX_BYTES = 4 * 1024 ** 3;
/** The part of it that drafts of agents and programs leave free. Some write a database anew every hour. */
const WITHOUT_DRAFTS_BYTES = KEPT_MAX_BYTES / 2;
/** The free space that has to remain on the disk. */
const FREE_MIN_BYTES = 1024 ** 3;
const VERSIONS_MAX = 1_000;

/** Thrown if a version cannot be kept because the disk is full, or the kept versions have reached their limit. */
export class NoRoom extends Error {
  constructor() {
    super('Kein Platz für die ersetzte Fassung');
  }
}

/** The versions that one write-back or one run keeps. */
export class KeptVersions {
  /** The folder for today's versions of this project. */
  readonly place: string;
  readonly #home: string;
  readonly #folder: string;
  #committed: Promise<ReadonlySet<string>> | null = null;
  #bytesLeft: number | null = null;

  /** `home` is the folder in which all kept versions lie, and `folder` the project's. */
  constructor(home: string, folder: string, now = new Date()) {
    this.#home = home;
    this.#folder = folder;
    this.place = join(home, KEPT_DIR, now.toISOString().slice(0, 10), basename(folder));
  }

  /**
   * Call before a file with this hash is replaced or deleted. Returns the path of the kept version, or null if none is
   * needed because git has the file. Throws if it cannot be kept: then the file must stay.
   */
  async keep(path: string, hash: string): Promise<string | null> {
    this.#committed ??= committedFiles(this.#folder);
    if ((await this.#committed).has(path)) return null;
    return await this.keepCopy(path, hash, join(this.#folder, path));
  }

  /**
   * Like `keep`, for a file that was replaced or deleted already. `source` has its content, which git lacks. With
   * `isDraft`, throws unless enough room is left for versions that people have written.
   */
  async keepCopy(path: string, hash: string, source: string, isDraft = false): Promise<string> {
    // Without its ending, a document would open in no program.
    const ending = extname(path);
    const size = statusOf(source)?.size;
    for (let number = 1; number <= VERSIONS_MAX; number++) {
      const copy = number === 1 ? path : `${path.slice(0, path.length - ending.length)}.${number}${ending}`;
      const target = join(this.place, copy);
      const existing = statusOf(target);
      // Versions of another size are not read again: a log that grows beside a run has hundreds.
      if (existing?.size === size && (await fileHash(this.place, copy)) === hash) return target;
      if (existing) continue;
      this.#reserve(Number(size ?? 0), isDraft ? WITHOUT_DRAFTS_BYTES : 0);
      mkdirSync(dirname(target), { recursive: true, mode: 0o700 });
      try {
        await copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
        // Such a large file's hash is that of its place, not of its content.
        if (Number(size) > TRANSFER_MAX_BYTES || (await fileHash(this.place, copy)) === hash) return target;
        throw new Error('Die Datei hat sich beim Aufheben geändert.');
      } catch (error) {
        rmSync(target, { force: true });
        throw error;
      }
    }
    throw new Error('Zu viele aufgehobene Fassungen');
  }

  #reserve(size: number, leftFree: number): void {
    if (this.#bytesLeft === null) {
      removeKeptVersions(this.#home);
      mkdirSync(this.place, { recursive: true, mode: 0o700 });
      const { bavail, bsize } = statfsSync(this.place);
      const used = sizeOf(join(this.#home, KEPT_DIR));
      this.#bytesLeft = Math.min(KEPT_MAX_BYTES - used, bavail * bsize - FREE_MIN_BYTES);
    }
    if (size > this.#bytesLeft - leftFree) throw new NoRoom();
    this.#bytesLeft -= size;
  }
}

/** Removes the versions in a home that were kept for long enough. Never throws. */
export function removeKeptVersions(home: string): void {
  const root = join(home, KEPT_DIR);
  const oldest = new Date(Date.now() - KEPT_DAYS * DAY_MS).toISOString().slice(0, 10);
  tryTo(() => {
    for (const name of readdirSync(root)) {
      if (DAY_NAME.test(name) && name < oldest) rmSync(join(root, name), { recursive: true, force: true });
    }
  });
}

function sizeOf(folder: string): number {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((file) => file.isFile());
  return files.reduce(
    (sum, { parentPath, name }) => sum + Number(statusOf(join(parentPath, name))?.size ?? 0),
    0,
  );
}
