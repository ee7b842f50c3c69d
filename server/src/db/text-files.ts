import { isUtf8 } from 'node:buffer';
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import { writingFiles } from './outage.ts';

/** Why a file in another encoding counts as broken. */
export const NOT_UTF8 =
  'Die Datei ist nicht als UTF-8 gespeichert — öffne sie in einem Editor und speichere sie als UTF-8.';

/** The text of a file; a missing one is the empty text. Bytes that are not UTF-8 become replacement characters. */
export function readText(path: string): string {
  return readBytes(path).toString();
}

/**
 * Throws `HttpError` 409 if the file is not valid UTF-8. Call it before changing a file that people also edit with
 * other programs: writing back what `readText` returned would destroy its umlauts.
 */
export function assertUtf8(path: string): void {
  if (!isUtf8(readBytes(path))) throw new HttpError(409, `${basename(path)}: ${NOT_UTF8}`);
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

/** The content of a file; a missing one is empty. */
export function readBytes(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return Buffer.alloc(0);
    throw error;
  }
}
