import { chmodSync, linkSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { flushFolder, replaceFile, writeNewFile } from '#base/files/durable-file.ts';
import { guardFileWrite } from '#db/outage.ts';

/** Restricts a file to its owner. Some file systems refuse that, and then the mode stays as it is. */
export function makePrivate(path: string): void {
  try {
    if (statSync(path).mode & 0o077) chmodSync(path, 0o600);
  } catch {}
}

/** Writes a file that only its owner may read. The replacement is atomic, even in a power cut. */
export function replacePrivate(path: string, text: string): void {
  guardFileWrite(() => replaceFile(path, unfinishedName(path), text));
}

/** Like `replacePrivate`, but never replaces a file. Returns false if another process has created it first. */
export function createPrivate(path: string, text: string): boolean {
  const unfinished = unfinishedName(path);
  writeNewFile(unfinished, text);
  try {
    linkSync(unfinished, path);
    rmSync(unfinished);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') {
      rmSync(unfinished);
      return false;
    }
    // The file system does not support hard links.
    renameSync(unfinished, path);
  }
  flushFolder(dirname(path));
  return true;
}

function unfinishedName(path: string): string {
  return `${path}.${process.pid}.tmp`;
}
