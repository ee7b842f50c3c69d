import { type IncomingMessage, request as requestHttp } from 'node:http';
import { request as requestHttps } from 'node:https';
import { cut } from '@norv/shared/text';
import { localTarget } from './address.ts';
import { BlockedTarget } from './blocked.ts';
import { guardedLookup, guardedLookupWith, type Resolver } from './lookup.ts';

/** The time limit for the connection, the answer and the whole body, unless the caller sets one. */
const GUARD_DEFAULT_MS = 60_000;
/** How long a connection may stay open without receiving a byte. */
const GUARD_IDLE_MS = 300_000;
export const GUARD_MAX_BYTES = 16 * 1024 * 1024;

/**
 * Like `fetch`, but takes only an address and no `Request`, and only options that need no connection pool, cache or
 * cookies.
 */
export type GuardedFetch = (
  url: string | URL,
  options?: Pick<RequestInit, 'method' | 'headers' | 'body' | 'signal'>,
) => Promise<Response>;

const TOO_LARGE = 'Antwort zu groß';
const WITHOUT_BODY: ReadonlySet<number> = new Set([204, 205, 304]);

/** Creates a `fetch` that reaches only the public internet. */
export function guardedFetchWith({
  resolve: resolver,
  idleMs = GUARD_IDLE_MS,
}: {
  resolve?: Resolver;
  idleMs?: number;
} = {}): GuardedFetch {
  const lookup = resolver ? guardedLookupWith(resolver) : guardedLookup;

  return async (target, options = {}) => {
    if (typeof target !== 'string' && !(target instanceof URL)) {
      throw new TypeError('Request-Objekte gehen über den Wächter nicht — URL und Optionen übergeben.');
    }
    const reason = localTarget(target);
    if (reason) throw new BlockedTarget(`Ziel nicht erlaubt: ${reason}`);
    const url = new URL(target);

    const method = (options.method ?? 'GET').toUpperCase();
    const headers = new Headers(options.headers);
    const body = bytesOf(options.body, headers);
    if (body) headers.set('content-length', String(body.byteLength));
    if (!headers.has('accept-encoding')) headers.set('accept-encoding', 'identity');
    if (!headers.has('user-agent')) headers.set('user-agent', 'norv');
    const signal = options.signal ?? AbortSignal.timeout(GUARD_DEFAULT_MS);
    signal.throwIfAborted();

    return new Promise((resolve, reject) => {
      const request = (url.protocol === 'https:' ? requestHttps : requestHttp)(url, {
        method,
        headers: Object.fromEntries(headers),
        lookup,
        timeout: idleMs,
        // Use a new connection. A pooled one was checked for another request, and a proxy would do its own DNS lookup.
        agent: false,
      });
      let response: IncomingMessage | undefined;
      const stop = (error: unknown) => (response ?? request).destroy(error as Error);
      const abort = () => stop(signal.reason);
      signal.addEventListener('abort', abort, { once: true });
      request.on('timeout', () =>
        stop(new BlockedTarget(`Zeitlimit: ${Math.round(idleMs / 1000)} s ohne Antwort`)),
      );
      request.on('error', reject);
      request.on('close', () => {
        signal.removeEventListener('abort', abort);
        reject(new Error('Verbindung ohne Antwort geschlossen'));
      });
      request.on('response', (answer) => {
        response = answer;
        try {
          resolve(responseOf(answer, method));
        } catch (error) {
          answer.destroy();
          reject(error);
        }
      });
      request.end(body);
    });
  };
}

export const guardedFetch = guardedFetchWith();

/** Converts a body to bytes, and sets the content type if the caller has not. */
function bytesOf(body: RequestInit['body'], headers: Headers): Uint8Array | undefined {
  const typed = (type: string, text: string) => {
    if (!headers.has('content-type')) headers.set('content-type', `${type};charset=UTF-8`);
    return Buffer.from(text, 'utf8');
  };
  if (body === undefined || body === null) return undefined;
  if (typeof body === 'string') return typed('text/plain', body);
  if (body instanceof URLSearchParams) return typed('application/x-www-form-urlencoded', body.toString());
  if (body instanceof ArrayBuffer) return new Uint8Array(body);
  if (ArrayBuffer.isView(body)) return new Uint8Array(body.buffer, body.byteOffset, body.byteLength);
  throw new TypeError('Dieser Anfrage-Körper geht über den Wächter nicht (nur Text, Formular oder Bytes).');
}

/** Creates the response, whose body may still be arriving. Throws for answers that the guard refuses. */
function responseOf(answer: IncomingMessage, method: string): Response {
  const status = answer.statusCode ?? 0;
  // 304 is no redirect: it says that the caller's cached copy is still valid.
  if (status >= 300 && status < 400 && status !== 304) {
    const to = answer.headers.location ? ` nach ${cut(answer.headers.location, 200)}` : '';
    throw new BlockedTarget(`Weiterleitung${to} — der folgt Norvd bei dieser Verbindung nicht.`);
  }
  if (Number(answer.headers['content-length']) > GUARD_MAX_BYTES) throw new BlockedTarget(TOO_LARGE);

  const headers = new Headers();
  for (let i = 0; i + 1 < answer.rawHeaders.length; i += 2) {
    headers.append(answer.rawHeaders[i] ?? '', answer.rawHeaders[i + 1] ?? '');
  }
  const empty = method === 'HEAD' || WITHOUT_BODY.has(status);
  if (empty) answer.destroy();
  return new Response(empty ? null : bodyOf(answer), { status, statusText: answer.statusMessage, headers });
}

/** Streams the body and counts its bytes. Only a small part is held in memory. */
function bodyOf(answer: IncomingMessage): ReadableStream<Uint8Array> {
  let size = 0;
  return new ReadableStream<Uint8Array>(
    {
      start(controller) {
        answer.on('data', (chunk: Buffer) => {
          size += chunk.byteLength;
          if (size > GUARD_MAX_BYTES) {
            answer.destroy(new BlockedTarget(TOO_LARGE));
            return;
          }
          controller.enqueue(chunk);
          if ((controller.desiredSize ?? 0) <= 0) answer.pause();
        });
        answer.on('end', () => controller.close());
        answer.on('error', (error) => controller.error(error));
      },
      pull: () => void answer.resume(),
      cancel: () => void answer.destroy(),
    },
    new ByteLengthQueuingStrategy({ highWaterMark: 64 * 1024 }),
  );
}
