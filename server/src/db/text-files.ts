import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { writingFiles } from './outage.ts';

/** The text of a file as it is stored; a missing one is the empty text. */
export function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return '';
    throw error;
  }
}

/**
 * Replaces a file: the old text stands there until the new one is whole, whenever the process ends. Editors and the
 * versions of the data folder pass over the name that it has until then.
 */
export function writeText(path: string, text: string): void {
  const unfinished = join(dirname(path), `.${basename(path)}.tmp`);
  writingFiles(() => {
    const mode = statSync(path, { throwIfNoEntry: false })?.mode;
    mkdirSync(dirname(path), { recursive: true });
    // One that a failed attempt left may have a mode in which it can't be written again.
    rmSync(unfinished, { force: true });
    writeFileSync(unfinished, text, { mode, flush: true });
    renameSync(unfinished, path);
  });
}

/** The same with a line end, unless the text has one or is empty. */
export function withLineEnd(text: string): string {
  return text === '' || text.endsWith('\n') ? text : `${text}\n`;
}

export function unixLines(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
