import { randomUUID } from 'node:crypto';
import {
  constants,
  fstatSync,
  mkdirSync,
  openSync,
  readlinkSync,
  readSync,
  renameSync,
  rmdirSync,
  symlinkSync,
  unlinkSync,
  writeSync,
} from 'node:fs';
import { resolve } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { inParent } from './entries.ts';
import {
  closing,
  FOLDER_MODE,
  type HeldFolder,
  type Name,
  statusOf,
  tryTo,
  under,
  WAY,
  type Way,
} from './handles.ts';

/*
 * Whole trees in places that containers can write, addressed as in safe-fs. Copies go to a new folder of the
 * daemon outside every mount.
 */

/** An entry of a walked tree; `path` starts below the top of the tree, `size` is 0 unless it is a file. */
export interface TreeEntry {
  path: string;
  kind: 'dir' | 'file' | 'link';
  size: number;
}

export interface CopyOptions {
  /** Folders and files are copied here while they are counted, links are not. Must not exist yet. */
  dest?: string;
  maxEntries?: number;
  /** The most that all files together may hold. */
  maxBytes?: number;
  /** With each file, between counting and copying it. */
  onFile?(path: string): void;
}

/** The tree holds more than was allowed. */
export class TreeTooLarge extends Error {}

/** A file did not stay as it was while it was copied, or could not be written. */
export class TreeChanged extends Error {}

/** The walks are recursive and keep each level open, so a deeper tree could exhaust the stack or the descriptors. */
const MAX_DEPTH = 200;

/** Bounds a removal against a process that keeps adding levels. Each pass removes up to `MAX_DEPTH` of them. */
const MAX_REMOVE_PASSES = 100;

/**
 * Copies a folder with the links in it as they are. `skip` decides by the name alone, at every depth. Raises, and
 * leaves an incomplete copy, when anything but a vanished entry cannot be copied.
 */
export function snapshot(
  trusted: string,
  rel: readonly string[],
  dest: string,
  skip: (name: string) => boolean,
  way: Way = WAY,
): void {
  const top = resolve(dest);
  if (statusOf(top)) throw new Error('Ziel gibt es schon');

  function copy(folder: HeldFolder, target: Name, depth: number): void {
    assertDepth(depth);
    for (const name of folder.names()) {
      if (skip(name.toString('latin1'))) continue;
      const to = under(target, name);
      folder.entry(name, (entry) => {
        if (entry.status.isSymbolicLink()) copyLink(folder, name, to);
        if (entry.status.isFile()) {
          closing(entry.open(), (file) =>
            copyFile(file, to, Number(entry.status.size), Number(entry.status.mode)),
          );
        }
        if (entry.status.isDirectory()) {
          entry.folder((inner) => {
            mkdirSync(to, 0o755);
            copy(inner, to, depth + 1);
          });
        }
      });
    }
  }
  way.hold(trusted, rel, false, (folder) => {
    mkdirSync(top, 0o700);
    copy(folder, top, 0);
  });
}

/**
 * Lists a tree, links included but never followed, and copies it on request. `skip` decides by the path below the
 * top. When it raises, nothing of the copy counts.
 */
export function copyTreeSafely(
  trusted: string,
  rel: readonly string[],
  skip: (path: string) => boolean,
  { dest, maxEntries = Infinity, maxBytes = Infinity, onFile }: CopyOptions = {},
  way: Way = WAY,
): TreeEntry[] {
  const entries: TreeEntry[] = [];
  let bytes = 0;
  function count(path: string, kind: TreeEntry['kind'], size = 0): void {
    entries.push({ path, kind, size });
    bytes += size;
    if (entries.length > maxEntries) throw new TreeTooLarge(`mehr als ${maxEntries} Einträge`);
    if (bytes > maxBytes) throw new TreeTooLarge(`mehr als ${sizeText(maxBytes)}`);
  }

  function walk(folder: HeldFolder, prefix: string, target: Name | undefined, depth: number): void {
    assertDepth(depth);
    for (const name of folder.names()) {
      const path = prefix + name.toString();
      if (skip(path)) continue;
      const to = target && under(target, name);
      folder.entry(name, (entry) => {
        if (entry.status.isSymbolicLink()) count(path, 'link');
        if (entry.status.isDirectory()) {
          count(path, 'dir');
          entry.folder((inner) => {
            if (to) mkdirSync(to, FOLDER_MODE);
            walk(inner, `${path}/`, to, depth + 1);
          });
        }
        if (entry.status.isFile()) {
          const size = Number(entry.status.size);
          count(path, 'file', size);
          if (!to) return;
          onFile?.(path);
          closing(entry.open(), (file) => {
            const copied = copyFile(file, to, size, Number(entry.status.mode));
            if (copied !== size || fstatSync(file).size !== size) {
              throw new TreeChanged('eine Datei hat sich beim Kopieren geändert');
            }
          });
        }
      });
    }
  }
  const top = dest === undefined ? undefined : resolve(dest);
  if (top) mkdirSync(top, FOLDER_MODE);
  way.hold(trusted, rel, false, (folder) => walk(folder, '', top, 0));
  return entries;
}

/**
 * Deletes an entry with everything in it; true when it is gone or never was there. False when something remained,
 * such as what a process inside goes on creating, and when a link lies on the way: then nothing is touched.
 */
export function removeSafely(trusted: string, rel: readonly string[], way: Way = WAY): boolean {
  let hasMovedUp = true;

  function remove(folder: HeldFolder, name: Name, depth: number): boolean {
    // An unlink follows no link and takes no folder.
    if (tryTo(() => unlinkSync(folder.at(name)))) return true;
    try {
      if (depth > MAX_DEPTH) {
        // Move the rest of the tree up to the top, where the next pass finds it.
        way.beside(trusted, rel, (at) => renameSync(folder.at(name), at(randomUUID())));
        hasMovedUp = true;
        return true;
      }
      const emptied = folder.entry(name, (entry) => {
        const results = entry.folder((inner) =>
          inner.names().map((child) => remove(inner, child, depth + 1)),
        );
        rmdirSync(folder.at(name));
        return results.every(Boolean);
      });
      return emptied ?? true;
    } catch (error) {
      return errorCode(error) === 'ENOENT';
    }
  }

  try {
    for (let pass = 0; hasMovedUp && pass < MAX_REMOVE_PASSES; pass++) {
      hasMovedUp = false;
      if (inParent(trusted, rel, false, way, (folder, name) => remove(folder, name, 0))) return true;
    }
    return false;
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

function assertDepth(depth: number): void {
  if (depth > MAX_DEPTH) throw new TreeTooLarge(`mehr als ${MAX_DEPTH} Ordnerebenen`);
}

/** Copies a link as it is, unless it has vanished. */
export function copyLink(folder: HeldFolder, name: Name, to: Name): void {
  let text: Buffer;
  try {
    text = readlinkSync(folder.at(name), { encoding: 'buffer' });
  } catch (error) {
    // Gone, or no link any more.
    if (['ENOENT', 'EINVAL'].includes(errorCode(error) ?? '')) return;
    throw error;
  }
  symlinkSync(text, to);
}

/** Copies at most `size` bytes, however much the file grows meanwhile, and answers how many there were. */
function copyFile(source: number, to: Name, size: number, mode: number): number {
  const { O_WRONLY, O_CREAT, O_EXCL, O_NOFOLLOW } = constants;
  return closing(openSync(to, O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, mode & 0o777), (target) => {
    const block = Buffer.allocUnsafe(Math.max(1, Math.min(size, 1024 * 1024)));
    let copied = 0;
    while (copied < size) {
      const read = readSync(source, block, 0, Math.min(block.length, size - copied), copied);
      if (read === 0) break;
      for (let written = 0; written < read; ) {
        const part = writeSync(target, block, written, read - written);
        if (part === 0) throw new TreeChanged('eine Datei ließ sich nicht vollständig schreiben');
        written += part;
      }
      copied += read;
    }
    return copied;
  });
}

function sizeText(bytes: number): string {
  const MB = 1024 * 1024;
  return bytes >= MB ? `${Math.round(bytes / MB)} MB` : `${bytes} Bytes`;
}
