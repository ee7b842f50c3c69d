import { closeSync, fchmodSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

interface FileOptions {
  /** Without a mode, only the owner may read the file. */
  mode?: number;
  /**
   * Whether to wait until the disk has stored the file. Without that, it could be empty after a power cut. False saves
   * time for files that nobody needs after one.
   */
  flush?: boolean;
}

/** Replaces a file atomically. The text is first written to `unfinished`, which is removed if that fails. */
export function replaceFile(path: string, unfinished: string, text: string, options: FileOptions = {}): void {
  try {
    writeNewFile(unfinished, text, options);
    renameSync(unfinished, path);
  } catch (error) {
    rmSync(unfinished, { force: true });
    throw error;
  }
  if (options.flush !== false) flushFolder(dirname(path));
}

/**
 * Replaces a large private file atomically, without blocking the event loop. After a power cut, the path holds either
 * the old text or the new one.
 */
export async function replaceFileAsync(path: string, unfinished: string, text: string): Promise<void> {
  try {
    await rm(unfinished, { force: true });
    await writeFile(unfinished, text, { mode: 0o600, flush: true });
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}

/** Writes a file, or replaces one that nobody reads meanwhile. Use `replaceFile` for all other files. */
export function writeNewFile(path: string, text: string, { mode, flush = true }: FileOptions = {}): void {
  // A killed process may have left a file with another mode.
  rmSync(path, { force: true });
  const file = openSync(path, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    // The mode given to `openSync` would be restricted by the umask.
    if (mode !== undefined) fchmodSync(file, mode);
    if (flush) fsyncSync(file);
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
