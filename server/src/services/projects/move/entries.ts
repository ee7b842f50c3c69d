/** Determines the type of entries below the projects folder, without ever following a link there. */

import { lstatSync, type Stats } from 'node:fs';
import { join, posix } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { fields } from '@norv/shared/json';
import { foldName, symlinkOnPath } from '#base/safe-fs/index.ts';
import { names } from '#base/safe-fs/open.ts';
import type { Projects } from '../index.ts';
import type { Names } from './staged-move.ts';

export type EntryKind =
  | { kind: 'absent' }
  /** The entry is a link or lies behind one. */
  | { kind: 'link' }
  /** A part of the path exists but is not a folder. */
  | { kind: 'blocked' }
  | { kind: 'dir' | 'other' }
  | { kind: 'file'; size: number };

export function entryKind({ root }: Projects, entry: Names): EntryKind {
  const path = join(root, ...entry);
  const status = statsOf(path);
  if (status === null) return { kind: 'absent' };
  if (symlinkOnPath(path, root)) return { kind: 'link' };
  if (status === 'blocked') return { kind: 'blocked' };
  if (!status) return { kind: 'absent' };
  if (status.isDirectory()) return { kind: 'dir' };
  return status.isFile() ? { kind: 'file', size: status.size } : { kind: 'other' };
}

/**
 * Splits a path from a result card into names below the project folder. Null when it leads out of the folder. Cards can
 * contain anything.
 */
export function cardPath(raw: unknown): string[] | null {
  if (typeof raw !== 'string' || raw.includes('\0')) return null;
  const path = posix.normalize(raw.replaceAll('\\', '/'));
  if (path === '.' || path === '..' || path.startsWith('../') || posix.isAbsolute(path)) return null;
  return names(path);
}

/** The path of one file on a result card. */
export function pathOf(file: unknown): unknown {
  return fields(file).path;
}

/** Names as a file system that ignores case compares them. */
export function fold(entry: Names): string {
  return foldName(entry.join('/'));
}

export function hasGitPart(entry: Names): boolean {
  return entry.some((name) => foldName(name) === '.git');
}

/** Returns the status of an entry. Null for a name that is too long for any entry. */
function statsOf(path: string): Stats | 'blocked' | undefined | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    const code = errorCode(error) ?? '';
    if (code === 'ENAMETOOLONG') return null;
    if (code === 'ENOTDIR' || code === 'ELOOP') return 'blocked';
    throw error;
  }
}
