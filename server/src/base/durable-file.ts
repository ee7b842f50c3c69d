import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * Replaces a private file atomically. It is first written as `unfinished`. The content is flushed to the disk before
 * the rename, because the renamed file could otherwise be empty after a power cut.
 */
export function replaceDurably(path: string, unfinished: string, text: string): void {
  writePrivate(unfinished, text);
  renameSync(unfinished, path);
  flushFolder(dirname(path));
}

/** Writes a file that only its owner may read, and flushes it to the disk. Replaces an existing file. */
export function writePrivate(path: string, text: string): void {
  // A killed process may have left a file with another mode.
  rmSync(path, { force: true });
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Flushes the content of a file to the disk. */
export function flushFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Flushes the names in a folder to the disk, if the file system supports it. */
export function flushFolder(folder: string): void {
  try {
    const handle = openSync(folder, 'r');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  } catch {
    // Some file systems cannot flush a folder.
  }
}
