/**
 * A small client for a browser's remote control (the Chrome DevTools Protocol).
 *
 * An agent can run its own program on the browser's port, so answers are not trusted: redirects are not followed,
 * answers are limited in size and time, and only the path of a WebSocket address is used.
 */

import { get } from 'node:http';
import { type Fields, fields, listOf, parseJson } from '@norv/shared/json';
import { WebSocket } from 'ws';
import { parseUrl } from './url.ts';

/** The address of a browser's remote control, and the headers for every request to it. */
export interface CdpEndpoint {
  /** For example `http://127.0.0.1:49321`. */
  url: string;
  headers: Record<string, string>;
}

const JSON_MAX_BYTES = 2 * 1024 * 1024;
const MESSAGE_MAX_BYTES = 16 * 1024 * 1024;

/**
 * Fetches a path such as `/json/list` and parses the answer, which is undefined if it is not JSON. Rejects on a
 * status other than 2xx, on an oversized answer and after `timeoutMs`.
 */
export function cdpGet({ url, headers }: CdpEndpoint, path: string, timeoutMs: number): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const options = { headers, agent: false, signal: AbortSignal.timeout(timeoutMs) };
    const request = get(url + path, options, (response) => {
      const fail = (reason: string) => {
        reject(new Error(`Fernsteuerung des Browsers: ${reason}`));
        request.destroy();
      };
      response.on('error', reject);
      const { statusCode = 0 } = response;
      if (statusCode < 200 || statusCode > 299) return fail(`HTTP ${statusCode}`);
      const chunks: Buffer[] = [];
      let bytes = 0;
      response.on('data', (chunk: Buffer) => {
        bytes += chunk.length;
        if (bytes > JSON_MAX_BYTES) fail('Antwort zu groß');
        else chunks.push(chunk);
      });
      response.on('end', () => resolve(parseJson(Buffer.concat(chunks).toString())));
    });
    request.on('error', reject);
    // An answer that switches protocols ends the request without a response and without an error.
    request.on('upgrade', (_response, socket) => {
      socket.destroy();
      reject(new Error('Fernsteuerung des Browsers: HTTP 101'));
    });
  });
}

/** The open pages, the one in front first, without the developer tools. Rejects like `cdpGet`. */
export async function cdpPages(endpoint: CdpEndpoint, timeoutMs: number): Promise<Fields[]> {
  return listOf(await cdpGet(endpoint, '/json/list', timeoutMs))
    .map(fields)
    .filter(
      ({ type, url }) => type === 'page' && !(typeof url === 'string' && url.startsWith('devtools://')),
    );
}

/** The address at the endpoint for a `webSocketDebuggerUrl` that the browser reported. Null if that is no address. */
export function cdpSocketUrl({ url }: CdpEndpoint, reported: unknown): string | null {
  const pathname = typeof reported === 'string' ? parseUrl(reported)?.pathname : undefined;
  // Without the leading slash, a path such as "@example.org" would change the host.
  return pathname?.startsWith('/') ? url.replace(/^http/, 'ws') + pathname : null;
}

/** Opens a socket to an address from `cdpSocketUrl`. The caller listens for `error` and sets its own time limit. */
export function openCdpSocket(socketUrl: string, headers: Record<string, string>): WebSocket {
  return new WebSocket(socketUrl, {
    headers,
    followRedirects: false,
    maxPayload: MESSAGE_MAX_BYTES,
    perMessageDeflate: false,
  });
}

/** Sends one command over a socket of its own and returns its `result`. Null on any failure and after `timeoutMs`. */
export function cdpCall(
  socketUrl: string,
  headers: Record<string, string>,
  command: { method: string; params: object },
  timeoutMs: number,
): Promise<unknown> {
  return new Promise((resolve) => {
    const socket = openCdpSocket(socketUrl, headers);
    const finish = (result: unknown) => {
      clearTimeout(timer);
      socket.removeAllListeners('message');
      socket.terminate();
      resolve(result ?? null);
    };
    const timer = setTimeout(finish, timeoutMs);
    socket.on('open', () => socket.send(JSON.stringify({ id: 1, ...command })));
    socket.on('message', (data) => {
      const message = fields(parseJson(String(data)));
      if (message.id === 1) finish(message.result);
    });
    socket.on('error', () => finish(null));
    socket.on('close', () => finish(null));
  });
}
