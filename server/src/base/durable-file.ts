import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * Replaces a private file at once. `unfinished` is the name under which it is written. Its content reaches the disk before
 * the rename: after a power cut, a renamed file could otherwise be empty.
 */
export function replaceDurably(path: string, unfinished: string, text: string): void {
  writePrivate(unfinished, text);
  renameSync(unfinished, path);
  flushFolder(dirname(path));
}

/** Writes a file that only its owner may read, with its content on the disk. An earlier file of that name goes. */
export function writePrivate(path: string, text: string): void {
  // A file that a killed process left there may have another mode.
  rmSync(path, { force: true });
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Makes sure that the content of a file is on the disk. */
export function flushFile(path: string): void {
  const file = openSync(path, 'r+');
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Makes sure that the names in a folder are on the disk, where the system can do that. */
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
