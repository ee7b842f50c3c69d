/** Checks the paths of the files area. They are relative to the data folder, with `/` between their names. */

import { existsSync, readdirSync } from 'node:fs';
import { join, relative } from 'node:path';
import { trimTrailing } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import { foldName, realPath, symlinkOnPath } from '#base/safe-fs/index.ts';
import { liesInside } from '#base/safe-fs/open.ts';

const ROOTS = ['projects', 'work', 'members', 'rounds', 'outside'];
const HIDDEN_NAMES = ['.git', '.ds_store', '.gitkeep'];

/** An existing entry. `rel` has the names as they are on disk. */
export interface Located {
  abs: string;
  rel: string;
}

export function notFound(): HttpError {
  return new HttpError(404, 'Nicht gefunden');
}

export function trimSlashes(path: string): string {
  return trimTrailing(path.replace(/^\/+/, ''), '/');
}

/** The names of a path in the form in which a case-insensitive file system compares them. */
export function foldedNames(rel: string): string[] {
  return rel.split('/').map(foldName);
}

/**
 * Returns the absolute path of an existing entry that is reached without a link. Does not check who may see it. Throws
 * `HttpError` otherwise.
 */
function resolvePath(dataDir: string, path: string): string {
  const rel = trimSlashes(path);
  if (!rel) throw new HttpError(400, 'Pfad fehlt');
  const names = rel.split('/');
  if (!isWellFormed(rel)) throw new HttpError(400, 'Ungültiger Pfad');
  if (!ROOTS.includes(names[0] ?? '')) throw new HttpError(403, 'Außerhalb der Dateien');
  if (names.some(isHidden)) throw new HttpError(403, 'Geschützt');

  const abs = join(dataDir, rel);
  // Links are refused before existence is tested, or the answer would tell whether a link's target exists.
  if (orNotFound(() => symlinkOnPath(abs, dataDir))) {
    throw new HttpError(403, 'Außerhalb der Dateien (Verknüpfung)');
  }
  if (!existsSync(abs)) throw notFound();
  if (!liesInside(realRelative(dataDir, abs))) throw new HttpError(403, 'Außerhalb der Dateien');
  return abs;
}

/**
 * Does the same as `resolvePath` and also returns the names on disk, which may differ in case from the requested
 * ones.
 */
export function locate(dataDir: string, path: string): Located {
  const requested = trimSlashes(path);
  const rel = realRelative(dataDir, resolvePath(dataDir, requested));
  // Any other difference means that a folder was swapped for a link since the check.
  if (foldName(rel) !== foldName(requested)) throw notFound();
  return { abs: join(dataDir, rel), rel };
}

/** Whether the entry lies at exactly this path at the moment, with no link on the way. */
export function isStable(dataDir: string, rel: string): boolean {
  const abs = join(dataDir, rel);
  try {
    return !symlinkOnPath(abs, dataDir) && realPath(abs) === join(realPath(dataDir), rel);
  } catch {
    return false;
  }
}

/** The names in a folder without the hidden ones. Null unless the folder is stable before and after the read. */
export function readNames(dataDir: string, rel: string): string[] | null {
  if (!isWellFormed(rel) || !isStable(dataDir, rel)) return null;
  try {
    const names = readdirSync(join(dataDir, rel));
    return isStable(dataDir, rel) ? names.filter((name) => !isHidden(name)) : null;
  } catch {
    return null;
  }
}

function isWellFormed(rel: string): boolean {
  return rel.split('/').every((name) => name !== '' && name !== '.' && name !== '..');
}

function isHidden(name: string): boolean {
  return HIDDEN_NAMES.includes(foldName(name));
}

function realRelative(dataDir: string, abs: string): string {
  return orNotFound(() => relative(realPath(dataDir), realPath(abs)));
}

/**
 * Turns an error of the file system into a 404. It throws for an entry that has just vanished, and for a name that is
 * too long or contains a NUL.
 */
function orNotFound<T>(read: () => T): T {
  try {
    return read();
  } catch {
    throw notFound();
  }
}
