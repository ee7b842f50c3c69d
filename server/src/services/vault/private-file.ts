import { chmodSync, linkSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { flushFolder, writePrivate } from '#base/durable-file.ts';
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
  flushFolder(dirname(path));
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
  flushFolder(dirname(path));
  return true;
}

function writeBeside(path: string, text: string): string {
  const unfinished = `${path}.${process.pid}.tmp`;
  writePrivate(unfinished, text);
  return unfinished;
}
