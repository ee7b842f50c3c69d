import type { IncomingMessage, ServerResponse } from 'node:http';
import { request as sendRequest } from 'node:https';
import { pipeline } from 'node:stream/promises';
import { nip98Header } from '@norv/nostr/http-auth';
import { RAW_HEADERS } from '@norv/nostr/messages';
import { adoptServerTime } from '@norv/nostr/server-time';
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

const SENT_HEADERS = ['content-type', 'range', 'x-norv-clipboard', ...RAW_HEADERS];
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

/** How a server answers a request whose signature it refuses. */
const REFUSALS: readonly (number | undefined)[] = [401, 404];

/** How long a transfer may make no progress. */
const IDLE_MS = 10 * 60_000;
/** Reading from one side of the live view pauses while this much is unsent on the other side. */
const UNSENT_MAX_BYTES = 1024 * 1024;

/**
 * The HTTPS address of a hidden server, which serves data that is too large for the relay: files and agents' screens.
 */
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
   * Forwards a page's request to the server, and sends the answer. The relay should be tried if the server can't be
   * reached now (`away`) or has no such endpoint (`none`). An invisible server has none: its address is that of its relay.
   */
  async pass(
    request: IncomingMessage,
    response: ServerResponse,
    target: string,
    content: Buffer,
  ): Promise<'sent' | 'away' | 'none'> {
    const send = () => this.#send(request, response, target, content);
    const answer = await send()
      .then((first) => {
        const isRefused = REFUSALS.includes(first.statusCode);
        if (!isRefused || !adoptServerTime(this.#base, first.headers.date)) return first;
        first.destroy();
        return send();
      })
      .catch(() => null);
    if (response.destroyed) return 'sent';
    if (!answer) return 'away';
    if (answer.statusCode === 404 && !target.startsWith('/computer/')) {
      answer.destroy();
      return 'none';
    }
    const passed = RETURNED_HEADERS.flatMap((name) => {
      const value = answer.headers[name];
      return value === undefined ? [] : [[name, value]];
    });
    response.writeHead(answer.statusCode ?? 502, Object.fromEntries(passed));
    // If the transfer breaks off, also close the page's connection, so that the page notices that the answer is
    // incomplete.
    await pipeline(answer, response).catch(() => response.destroy());
    return 'sent';
  }

  /** Connects a page's socket with an agent's screen. When one side closes, the other one is closed too. */
  joinScreen(page: WebSocket, target: string, { isRepeated = false } = {}): void {
    const address = this.#base + target;
    let signAgain = false;
    const screen = new WebSocket(address.replace(/^http/, 'ws'), 'binary', {
      headers: { authorization: nip98Header(this.#sk, address, 'GET') },
      perMessageDeflate: false,
      finishRequest(request) {
        request.on('response', ({ headers }) => {
          signAgain = !isRepeated && adoptServerTime(address, headers.date);
        });
        request.end();
      },
    });
    // Do not read from the page until the screen is connected.
    page.pause();
    screen.on('open', () => page.resume());
    for (const [from, to] of [
      [page, screen],
      [screen, page],
    ] as const) {
      from.on('message', (data, binary) => pass(from, to, data as Buffer, binary));
      from.on('error', () => from.terminate());
    }
    page.on('close', () => screen.terminate());
    screen.on('close', () => {
      if (signAgain && page.readyState === WebSocket.OPEN)
        this.joinScreen(page, target, { isRepeated: true });
      else page.terminate();
    });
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
          // Sign only now, after reading the body, because a signature is valid for a minute.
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
