import {
  chmodSync,
  closeSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { writingFiles } from '#db/outage.ts';

/** Takes every permission but the owner's from a file. Where a file system refuses, the mode stays. */
export function makePrivate(path: string): void {
  try {
    if (statSync(path).mode & 0o077) chmodSync(path, 0o600);
  } catch {}
}

/** Writes a file that only its owner may read: the whole text is there or none of it, even after a power cut. */
export function replacePrivate(path: string, text: string): void {
  writingFiles(() => renameSync(writeBeside(path, text), path));
  flush(dirname(path));
}

/** The same for a file that must not exist yet: false when another process was faster, whose file then stays. */
export function createPrivate(path: string, text: string): boolean {
  const unfinished = writeBeside(path, text);
  try {
    linkSync(unfinished, path);
    rmSync(unfinished);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') {
      rmSync(unfinished);
      return false;
    }
    // This file system knows no second names.
    renameSync(unfinished, path);
  }
  flush(dirname(path));
  return true;
}

function writeBeside(path: string, text: string): string {
  const unfinished = `${path}.${process.pid}.tmp`;
  // What a killed process with the same id left may have another mode.
  rmSync(unfinished, { force: true });
  const file = openSync(unfinished, 'wx', 0o600);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  return unfinished;
}

/** A folder holds the names of its files: without this a renamed file can be gone after a power cut. */
function flush(folder: string): void {
  try {
    const handle = openSync(folder, 'r');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  } catch {
    // Not every system can flush a folder.
  }
}
