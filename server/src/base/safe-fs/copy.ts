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
  utimesSync,
  writeSync,
} from 'node:fs';
import { resolve } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { inParent } from './entries.ts';
import {
  closing,
  FOLDER_MODE,
  type FolderAccess,
  folderAccess,
  joinBytes,
  type Name,
  type OpenFolder,
  tryTo,
} from './handles.ts';

/**
 * Copies and removes whole trees in folders that containers can write. Paths are given as in the other functions of
 * `safe-fs`. Copies go to a new folder of the daemon that no container mounts.
 */

/**
 * An entry of a copied or listed tree. `path` is relative to the top of the tree, and `size` is 0 unless the entry is a
 * file.
 */
export interface TreeEntry {
  path: string;
  kind: 'dir' | 'file' | 'link';
  size: number;
}

export interface CopyOptions {
  /** The folder to which folders and files are copied. It must not exist yet. */
  dest?: string;
  /** Whether the copy replaces the original: links are then copied as links, and files keep their times. */
  exact?: boolean;
  maxEntries?: number;
  /** The maximal total size of all files. */
  maxBytes?: number;
  /** Called for each file, after it was counted and before it is copied. */
  onFile?(path: string): void;
}

/** Thrown if the tree exceeds a limit. */
export class TreeTooLarge extends Error {}

/** Thrown if a file changed while it was copied, or could not be written. */
export class TreeChanged extends Error {}

/**
 * The maximal depth. The functions are recursive and keep each level open, so a deeper tree could exhaust the stack or
 * the file descriptors.
 */
const MAX_DEPTH = 200;

/**
 * The maximal number of passes of a removal, in case another process keeps adding levels. Each pass removes up to
 * `MAX_DEPTH` levels.
 */
const MAX_REMOVE_PASSES = 100;

/**
 * Lists a tree and copies it if `dest` is given. Links are listed but never followed. `skip` gets the path below the
 * top of the tree. If this throws, the copy is unusable.
 */
export function copyTreeSafely(
  trusted: string,
  rel: readonly string[],
  skip: (path: string) => boolean,
  { dest, exact = false, maxEntries = Infinity, maxBytes = Infinity, onFile }: CopyOptions = {},
  access: FolderAccess = folderAccess,
): TreeEntry[] {
  const entries: TreeEntry[] = [];
  let bytes = 0;
  function count(path: string, kind: TreeEntry['kind'], size = 0): void {
    entries.push({ path, kind, size });
    bytes += size;
    if (entries.length > maxEntries) throw new TreeTooLarge(`mehr als ${maxEntries} Einträge`);
    if (bytes > maxBytes) throw new TreeTooLarge(`mehr als ${sizeText(maxBytes)}`);
  }

  function walk(folder: OpenFolder, prefix: string, target: Name | undefined, depth: number): void {
    assertDepth(depth);
    for (const name of folder.names()) {
      const path = prefix + name.toString();
      if (skip(path)) continue;
      const to = target && joinBytes(target, name);
      folder.entry(name, (entry) => {
        if (entry.status.isSymbolicLink()) {
          count(path, 'link');
          if (to && exact) symlinkSync(readlinkSync(folder.at(name), 'buffer'), to);
        }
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
          const { atimeMs, mtimeMs } = entry.status;
          if (exact) utimesSync(to, Number(atimeMs) / 1000, Number(mtimeMs) / 1000);
        }
      });
    }
  }
  const top = dest === undefined ? undefined : resolve(dest);
  if (top) mkdirSync(top, FOLDER_MODE);
  access.withFolder(trusted, rel, false, (folder) => walk(folder, '', top, 0));
  return entries;
}

/**
 * Deletes an entry with everything in it. Returns true if it no longer exists. Returns false if something remains, for
 * example because another process keeps creating files in it, or if there is a link in the path. In that case nothing
 * is deleted.
 */
export function removeSafely(
  trusted: string,
  rel: readonly string[],
  access: FolderAccess = folderAccess,
): boolean {
  let hasMovedUp = true;

  function remove(folder: OpenFolder, name: Name, depth: number): boolean {
    // `unlink` neither follows links nor removes folders.
    if (tryTo(() => unlinkSync(folder.at(name)))) return true;
    try {
      if (depth > MAX_DEPTH) {
        // Move the rest of the tree up to the top, where the next pass finds it.
        access.withSecondFolder(trusted, rel, (at) => renameSync(folder.at(name), at(randomUUID())));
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
      if (inParent(trusted, rel, false, access, (folder, name) => remove(folder, name, 0))) return true;
    }
    return false;
  } catch (error) {
    return errorCode(error) === 'ENOENT';
  }
}

function assertDepth(depth: number): void {
  if (depth > MAX_DEPTH) throw new TreeTooLarge(`mehr als ${MAX_DEPTH} Ordnerebenen`);
}

/** Copies at most `size` bytes, even if the file grows meanwhile. Returns the number of copied bytes. */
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
