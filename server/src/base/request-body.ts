import type { IncomingMessage } from 'node:http';
import { HttpError } from './http-error.ts';

/**
 * The maximal nesting depth of a JSON body. A few thousand levels would overflow the stack of recursive functions,
 * including `JSON.stringify`.
 */
const DEPTH_MAX = 128;

export const INCOMPLETE = 'Die Anfrage kam nicht vollständig an.';

/** Reads a request's body as text. Throws if it is longer than `max` UTF-16 code units. */
export function readText(request: IncomingMessage, max: number): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = '';
    // Let the stream decode the text, because a character may be split between two chunks.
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
    request.on('error', (error) => reject(toBrokenConnectionError(error)));
  });
}

/** Parses JSON. Throws for a value that is too deeply nested to be processed safely. */
export function parseJsonBody(text: string): unknown {
  if (nestsDeeper(text, DEPTH_MAX)) {
    throw new HttpError(400, `Zu tief verschachtelt (höchstens ${DEPTH_MAX} Ebenen).`);
  }
  try {
    return JSON.parse(text);
  } catch {
    throw new HttpError(400, 'Ungültiges JSON');
  }
}

/** Measures the depth in the text, because even parsing a million levels takes long. */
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

/** Converts a broken connection to a client error. Otherwise anybody could fill the log with errors of the daemon. */
export function toBrokenConnectionError(error: Error): HttpError {
  return error instanceof HttpError ? error : new HttpError(400, INCOMPLETE);
}
