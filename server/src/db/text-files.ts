import { isUtf8 } from 'node:buffer';
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorCode } from '@norv/shared/errors';
import { HttpError } from '#base/http-error.ts';
import { guardFileWrite } from './outage.ts';

/** The message for a file that is not valid UTF-8. */
export const NOT_UTF8 =
  'Die Datei ist nicht als UTF-8 gespeichert — öffne sie in einem Editor und speichere sie als UTF-8.';

/** Reads a text file; a missing one gives an empty text. Bytes that are not UTF-8 become replacement characters. */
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
 * Replaces a file atomically: even if the process is killed, the path holds either the complete old text or the
 * complete new one. The text is first written to a hidden temporary file, which editors and the data folder's git
 * versions ignore.
 */
export function writeText(path: string, text: string): void {
  const unfinished = join(dirname(path), `.${basename(path)}.tmp`);
  guardFileWrite(() => {
    const mode = statSync(path, { throwIfNoEntry: false })?.mode;
    mkdirSync(dirname(path), { recursive: true });
    // A failed attempt may have left the temporary file with a mode that forbids writing.
    rmSync(unfinished, { force: true });
    writeFileSync(unfinished, text, { mode, flush: true });
    renameSync(unfinished, path);
  });
}

/** Appends a line end, unless the text already has one or is empty. */
export function withLineEnd(text: string): string {
  return text === '' || text.endsWith('\n') ? text : `${text}\n`;
}

export function unixLines(text: string): string {
  return text.replaceAll('\r\n', '\n');
}

/** Reads a file; a missing one gives an empty buffer. */
export function readBytes(path: string): Buffer {
  // Most agents have no memory file. Asking first is much faster than an error with its stack.
  if (!statSync(path, { throwIfNoEntry: false })) return Buffer.alloc(0);
  try {
    return readFileSync(path);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') return Buffer.alloc(0);
    throw error;
  }
}
