/** Requests to outside services: German failure messages without the key, and answers of bounded size. */

import { errorCode, errorText } from '@norv/shared/errors';
import { parseJson } from '@norv/shared/json';
import { MASK } from '@norv/shared/mask';
import { headText } from './response-body.ts';

/** The maximal size of a JSON answer. It is enough for a provider's list of many thousand voices. */
const JSON_MAX_BYTES = 16_000_000;

/**
 * Replaces the key in a message. Providers repeat a key that they refuse, and the redactor does not know a key from the
 * environment. Call this before the message is cut: half a key would not be found.
 */
export function withoutKey(message: string, key: string | null | undefined): string {
  if (!key) return message;
  return message.replaceAll(key, MASK).replaceAll(encodeURIComponent(key.toWellFormed()), MASK);
}

/** Sends a request. If it fails, the German error message contains neither the address nor a header. */
export function request(url: string, init: RequestInit): Promise<Response> {
  return fetch(url, init).catch(failWithReason);
}

/** Parses the answer as JSON; undefined if it is invalid. Throws only if the connection breaks. */
export async function jsonAnswer(response: Response): Promise<unknown> {
  return parseJson(await headText(response, JSON_MAX_BYTES).catch(failWithReason));
}

/** The service has not answered, or can't carry out any request at the moment. The same request may work later. */
export class Unavailable extends Error {}

/** Replaces an error of `fetch` or of reading a body by one that says in German what happened. */
export function failWithReason(error: unknown): never {
  if (error instanceof DOMException) {
    const reason = error.name === 'TimeoutError' ? 'Zeitüberschreitung' : 'Abgebrochen';
    throw new Unavailable(reason, { cause: error });
  }
  const cause = error instanceof Error ? error.cause : undefined;
  const code = errorCode(cause);
  // Without a cause, `fetch` refused the request itself, and its message quotes the address or the header.
  if (!(cause instanceof Error) || code === 'ERR_INVALID_URL') {
    throw new Error('Adresse oder Kopfzeilen der Anfrage sind ungültig', { cause: error });
  }
  throw new Unavailable(`Keine Verbindung (${code ?? errorText(cause)})`, { cause: error });
}

/**
 * Encodes a value as one segment of an address. Throws for "." and "..", because encoding doesn't change them, and the
 * request would go to another path.
 */
export function urlPart(value: string): string {
  if (value === '.' || value === '..') throw new Error(`„${value}“ ist hier nicht möglich`);
  // `encodeURIComponent` throws for half a surrogate pair.
  return encodeURIComponent(value.toWellFormed());
}
