import { type IncomingMessage, request as sendRequest } from 'node:http';
import { isIP } from 'node:net';
import { b64, unb64 } from '@norv/nostr/base64';
import { CONTENT_MAX_BYTES, CONTENT_TOO_LARGE, type NostrRequest } from '@norv/nostr/messages';
import { parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import { HttpError } from '#base/http-error.ts';
import type { Answer } from './requests.ts';

export interface Daemon {
  /** The address to which the daemon's HTTP server is bound. */
  host: string;
  port: () => number;
  /** Proves to the server that a call comes from this process. */
  secret: string;
}

const LARGE = 1024 * 1024;
const IDLE_MS = 5 * 60_000;
const TYPE_MAX = 200;
const BINARY = 'application/octet-stream';

/** Headers that have to be passed on so that a file can be shown safely. */
const FILE_HEADERS = ['content-security-policy', 'x-dns-prefetch-control', 'x-content-type-options'];

/**
 * Repeats a device's request on the daemon's own HTTP server, which answers as if the device had connected itself.
 * Throws an `HttpError` when there is no usable answer. `beforeLarge` is called once 1 MB has arrived, and the rest is
 * read when its promise resolves.
 */
export async function internalCall(
  { host, port, secret }: Daemon,
  deviceId: string,
  call: Omit<NostrRequest, 'id'>,
  beforeLarge: () => Promise<unknown>,
): Promise<Answer> {
  const bytes = bodyOf(call);
  if (bytes && bytes.length > CONTENT_MAX_BYTES) throw new HttpError(413, CONTENT_TOO_LARGE);
  const { method, path, raw } = call;
  const headers = {
    ...raw?.headers,
    ...(bytes && {
      'content-type': raw ? cut(raw.contentType, TYPE_MAX) || BINARY : 'application/json',
      'content-length': bytes.length,
    }),
    'x-norv-internal': secret,
    'x-norv-device': deviceId,
    'sec-fetch-site': 'same-origin',
  };
  // The local address of a connection has to be an IP address, not a name such as "localhost".
  const localAddress = isIP(host) ? host : undefined;
  return new Promise((resolve, reject) => {
    const sent = sendRequest({ host, port: port(), localAddress, method, path, headers, agent: false });
    const fail = (error: HttpError) => {
      reject(error);
      sent.destroy();
    };
    sent.setTimeout(IDLE_MS, () => fail(new HttpError(504, 'Zeitüberschreitung')));
    sent.on('error', (error) => reject(new HttpError(502, error.message)));
    sent.on('response', (response) => {
      const pieces: Buffer[] = [];
      let size = 0;
      response.on('data', (piece: Buffer) => {
        const wasLarge = size > LARGE;
        size += piece.length;
        if (size > CONTENT_MAX_BYTES) return fail(new HttpError(413, CONTENT_TOO_LARGE));
        pieces.push(piece);
        if (wasLarge || size <= LARGE) return;
        response.pause();
        beforeLarge().then(() => response.resume(), fail);
      });
      response.on('error', (error) => reject(new HttpError(502, error.message)));
      response.on('end', () => {
        if (size <= CONTENT_MAX_BYTES) resolve(readAnswer(response, Buffer.concat(pieces)));
      });
    });
    sent.end(bytes);
  });
}

function bodyOf({ method, body, raw }: Omit<NostrRequest, 'id'>): Buffer | undefined {
  if (raw) return unb64(raw.b64);
  if (method === 'GET' || body === undefined) return undefined;
  try {
    return Buffer.from(JSON.stringify(body));
  } catch {
    // A few thousand nested levels overflow the stack.
    throw new HttpError(400, 'Ungültige Anfrage');
  }
}

function readAnswer({ statusCode: status = 502, headers }: IncomingMessage, bytes: Buffer): Answer {
  const contentType = headers['content-type'] ?? BINARY;
  if (contentType.startsWith('application/json')) {
    const body = bytes.length === 0 ? null : parseJson(bytes.toString());
    return body === undefined ? { status: 502, body: { error: 'Ungültige Antwort' } } : { status, body };
  }
  const kept = FILE_HEADERS.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]]));
  const file = {
    contentType,
    b64: b64(bytes),
    ...(kept.length > 0 && { headers: Object.fromEntries(kept) }),
  };
  return { status, file };
}
