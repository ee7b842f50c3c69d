import type { IncomingMessage, ServerResponse } from 'node:http';
import { request as sendRequest } from 'node:https';
import { pipeline } from 'node:stream/promises';
import { nip98Header } from '@norv/nostr/http-auth';
import { UPLOAD_HEADERS } from '@norv/nostr/messages';
import { FILE_SECURITY_HEADERS } from '@norv/shared/sandbox';
import { trimTrailing } from '@norv/shared/text';
import { WebSocket } from 'ws';

/** Paths that a hidden server also serves directly, below `/file`, to devices that sign each request. */
const FILE_PATHS: readonly RegExp[] = [
  /^\/api\/tasks\/[^/]+\/file$/,
  /^\/api\/files\/file$/,
  /^\/api\/projects\/[^/]+\/file$/,
  /^\/api\/chats\/[^/]+\/attachments$/,
  /^\/api\/attachments\/[^/]+$/,
  /^\/api\/artifacts\/[^/]+\/raw$/,
  /^\/api\/screens\/[^/]+$/,
  /^\/computer\/[^/]+\/.+$/,
];

const SENT_HEADERS = ['content-type', 'range', 'x-norv-clipboard', ...UPLOAD_HEADERS];
const RETURNED_HEADERS = [
  'content-type',
  'content-disposition',
  'content-encoding',
  'content-length',
  'content-range',
  'accept-ranges',
  'cache-control',
  ...FILE_SECURITY_HEADERS,
];

/** How long a transfer may stand still. */
const IDLE_MS = 10 * 60_000;
/** A side of the live view isn't read further while the other side has this much unsent. */
const UNSENT_MAX_BYTES = 1024 * 1024;

/** A hidden server's own HTTPS address, for what is too large for the relay: files, and agents' screens. */
export class FileEndpoint {
  readonly #base: string;
  readonly #sk: string;

  /** `sk` is the device's secret key, which signs each request. */
  constructor(address: string, sk: string) {
    this.#base = `${trimTrailing(address, '/')}/file`;
    this.#sk = sk;
  }

  serves(path: string): boolean {
    return FILE_PATHS.some((known) => known.test(path));
  }

  /**
   * Answers a page's request with what the server answers. Resolves to false when nothing was answered yet and the
   * relay may know better: the server can't be reached, or has no such endpoint.
   */
  async pass(
    request: IncomingMessage,
    response: ServerResponse,
    target: string,
    content: Buffer,
  ): Promise<boolean> {
    const answer = await this.#send(request, response, target, content).catch(() => null);
    if (response.destroyed) return true;
    if (!answer) return false;
    if (answer.statusCode === 404 && !target.startsWith('/computer/')) {
      answer.destroy();
      return false;
    }
    const passed = RETURNED_HEADERS.flatMap((name) => {
      const value = answer.headers[name];
      return value === undefined ? [] : [[name, value]];
    });
    response.writeHead(answer.statusCode ?? 502, Object.fromEntries(passed));
    // A transfer that breaks off cuts the page's connection too, so that the page doesn't take the rest for the whole.
    await pipeline(answer, response).catch(() => response.destroy());
    return true;
  }

  /** Joins a page's socket with an agent's screen. When one side closes, the other one does too. */
  joinScreen(page: WebSocket, target: string): void {
    const address = this.#base + target;
    const screen = new WebSocket(address.replace(/^http/, 'ws'), 'binary', {
      headers: { authorization: nip98Header(this.#sk, address, 'GET') },
      perMessageDeflate: false,
    });
    // What the page sends meanwhile waits in its connection.
    page.pause();
    screen.on('open', () => page.resume());
    for (const [from, to] of [
      [page, screen],
      [screen, page],
    ] as const) {
      from.on('message', (data, binary) => pass(from, to, data as Buffer, binary));
      from.on('error', () => from.terminate());
      from.on('close', () => to.terminate());
    }
  }

  #send(
    { method = 'GET', headers }: IncomingMessage,
    response: ServerResponse,
    target: string,
    content: Buffer,
  ): Promise<IncomingMessage> {
    const address = this.#base + target;
    const passed = SENT_HEADERS.flatMap((name) => (headers[name] ? [[name, headers[name]]] : []));
    const hasContent = method !== 'GET' && method !== 'HEAD';
    return new Promise((resolve, reject) => {
      const sent = sendRequest(address, {
        method,
        headers: {
          ...Object.fromEntries(passed),
          ...(hasContent && { 'content-length': content.length }),
          // A signature is valid for a minute, so this has to come after the body was read.
          authorization: nip98Header(this.#sk, address, method),
        },
      });
      sent.setTimeout(IDLE_MS, () => sent.destroy(new Error('Zeitüberschreitung')));
      sent.on('response', resolve).on('error', reject);
      response.once('close', () => sent.destroy());
      sent.end(hasContent ? content : undefined);
    });
  }
}

function pass(from: WebSocket, to: WebSocket, data: Buffer, binary: boolean): void {
  if (to.readyState !== WebSocket.OPEN) return;
  to.send(data, { binary }, () => {
    if (from.isPaused && to.bufferedAmount <= UNSENT_MAX_BYTES) from.resume();
  });
  if (to.bufferedAmount > UNSENT_MAX_BYTES) from.pause();
}
