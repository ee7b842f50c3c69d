import type { IncomingMessage } from 'node:http';
import { HttpError } from './http-error.ts';

/** The deepest JSON body. Some thousand levels overflow the stack of whoever walks them, `JSON.stringify` included. */
const DEPTH_MAX = 128;

export const INCOMPLETE = 'Die Anfrage kam nicht vollständig an.';

/** Reads at most `max` UTF-16 code units. */
export function readText(request: IncomingMessage, max: number): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = '';
    // As a stream of text: a letter may be split between two pieces.
    request.setEncoding('utf8');
    request.on('data', function add(piece: string) {
      text += piece;
      if (text.length <= max) return;
      text = '';
      request.off('data', add);
      request.resume();
      reject(new HttpError(413, 'Zu groß'));
    });
    request.on('end', () => resolve(text));
    request.on('error', (error) => reject(brokenOff(error)));
  });
}

/** Any value that is flat enough to be walked, stored and sent on. */
export function parseJson(text: string): unknown {
  if (nestsDeeper(text, DEPTH_MAX)) {
    throw new HttpError(400, `Zu tief verschachtelt (höchstens ${DEPTH_MAX} Ebenen).`);
  }
  try {
    return JSON.parse(text);
  } catch {
    throw new HttpError(400, 'Ungültiges JSON');
  }
}

/** Counted in the text: building a million levels takes long, too. */
function nestsDeeper(json: string, max: number): boolean {
  let depth = 0;
  let inText = false;
  for (let at = 0; at < json.length && depth <= max; at++) {
    const sign = json[at];
    if (sign === '"') inText = !inText;
    else if (sign === '\\') at++;
    else if (!inText && (sign === '[' || sign === '{')) depth++;
    else if (!inText && (sign === ']' || sign === '}')) depth--;
  }
  return depth > max;
}

/** A sender who goes away is no failure of the daemon: anybody could fill the log with them. */
export function brokenOff(error: Error): HttpError {
  return error instanceof HttpError ? error : new HttpError(400, INCOMPLETE);
}
