import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/**
 * Replaces a file atomically. It is first written as `unfinished`, which is removed if that fails. The content is
 * flushed to the disk before the rename, because the renamed file could otherwise be empty after a power cut. Without
 * a mode, only the owner may read the file.
 */
export function replaceDurably(path: string, unfinished: string, text: string, mode?: number): void {
  try {
    writeDurably(unfinished, text, mode);
    renameSync(unfinished, path);
  } catch (error) {
    rmSync(unfinished, { force: true });
    throw error;
  }
  flushFolder(dirname(path));
}

/**
 * Replaces a large private file atomically, without blocking the event loop. After a power cut, the path holds either
 * the old text or the new one.
 */
export async function replaceLarge(path: string, unfinished: string, text: string): Promise<void> {
  try {
    await rm(unfinished, { force: true });
    await writeFile(unfinished, text, { mode: 0o600, flush: true });
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}

/** Writes a file and flushes it to the disk. Replaces an existing file. Without a mode, only the owner may read it. */
export function writeDurably(path: string, text: string, mode?: number): void {
  // A killed process may have left a file with another mode.
  rmSync(path, { force: true });
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    // The mode given to `openSync` would be restricted by the umask.
    if (mode !== undefined) fchmodSync(file, mode);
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
