/**
 * Clones of repositories from which people pick skills. A clone is a folder in the clone root; its token serves one
 * import of the person who cloned. Tokens do not survive a restart, and the next start removes old folders.
 */

import { randomBytes } from 'node:crypto';
import { chmodSync, lstatSync, mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { HttpError } from '#base/http-error.ts';

export interface Clone {
  folder: string;
  url: string;
  commit: string;
  /** The branch or tag that update checks follow. */
  branch: string | null;
  /** In milliseconds. */
  expires: number;
  /** The member who cloned, or null for the owner. */
  by: string | null;
}

const CLONE_TTL_MS = 15 * 60_000;
const MAX_CLONES_PER_PERSON = 2;
/** Matches the temporary folders of this and earlier releases. */
const CLONE_FOLDER = /^norv-(?:skill|member)-git-[A-Za-z0-9]{6}$/;

export class Clones {
  /** The empty home folder for all git processes that run for members. */
  readonly memberHome: string;
  readonly #root: string;
  readonly #clones = new Map<string, Clone>();

  /** Creates the root folder, by default a temporary one, and removes what interrupted imports left there. */
  constructor(root = mkdtempSync(join(tmpdir(), 'norv-skills-'))) {
    this.#root = root;
    this.memberHome = join(root, 'home');
    for (const folder of [root, this.memberHome]) {
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      chmodSync(folder, 0o700);
    }
    cleanStaleClones(root);
    // Earlier releases cloned there.
    cleanStaleClones(tmpdir());
  }

  newFolder(): Promise<string> {
    return mkdtemp(join(this.#root, 'norv-skill-git-'));
  }

  /** Registers a finished clone and returns its token. Each person keeps only their newest clones. */
  add(clone: Omit<Clone, 'expires'>): string {
    for (const [token, { expires }] of this.#clones) if (expires <= Date.now()) this.remove(token);
    const token = randomBytes(9).toString('base64url');
    this.#clones.set(token, { ...clone, expires: Date.now() + CLONE_TTL_MS });
    const own = [...this.#clones].filter(([, { by }]) => by === clone.by);
    for (const [old] of own.slice(0, -MAX_CLONES_PER_PERSON)) this.remove(old);
    return token;
  }

  /** Takes the clone out of the registry, so that no other import can use it. The caller removes the folder. */
  take(token: string, by: string | null): Clone {
    const clone = this.#clones.get(token);
    if (clone && clone.expires <= Date.now()) this.remove(token);
    else if (clone && clone.by === by) {
      this.#clones.delete(token);
      return clone;
    }
    throw new HttpError(410, 'Import abgelaufen — bitte das Repo noch einmal prüfen.');
  }

  remove(token: string): void {
    const clone = this.#clones.get(token);
    this.#clones.delete(token);
    if (clone) void removeClone(clone.folder);
  }
}

/** Deletes a clone's folder beside the daemon's other work. Never rejects: the next start removes what is left. */
export async function removeClone(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch((error: unknown) =>
    console.warn('[norvd] Geklontes Repository nicht ganz gelöscht:', error),
  );
}

/** Begins to delete the clones that an interrupted daemon left in a folder, and returns their names. */
function cleanStaleClones(folder: string, time = Date.now()): string[] {
  const isStale = (name: string): boolean => {
    if (!CLONE_FOLDER.test(name)) return false;
    try {
      const status = lstatSync(join(folder, name));
      const isOwn = process.getuid === undefined || status.uid === process.getuid();
      return status.isDirectory() && isOwn && time - status.mtimeMs > CLONE_TTL_MS;
    } catch {
      return false;
    }
  };
  let names: string[];
  try {
    names = readdirSync(folder).filter(isStale);
  } catch {
    return [];
  }
  for (const name of names) void removeClone(join(folder, name));
  return names;
}
