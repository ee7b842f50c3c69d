/**
 * Shows a server that can't be reached directly. The app serves the interface from its own files over HTTP on this
 * computer, and offers there what a daemon would: the JSON interface, the events and the files.
 *
 * Requests from the app's window are recognised by a cookie, and are forwarded in this order:
 * - files and agents' screens to the server's signed file endpoint (`file-endpoint.ts`), if it has one;
 * - all other requests to the daemon over the relay (`relay-call.ts`);
 * - everything else to the interface's files.
 *
 * Events arrive over the relay without a request (`live-events.ts`). Voice calls don't work over the relay, so their
 * sockets are closed with a code that tells the page why.
 *
 * Keep in mind:
 * - To the page, the `Bridge` looks like the daemon: a new route works there without further code.
 * - Files and agents' screens are too large for the relay and go to the signed paths of
 *   `server/src/http/files/signed-files.ts`; a new one has to be listed there and in `file-endpoint.ts`.
 * - The page loads everything anew only when its socket reconnects, so the Bridge closes the sockets whenever events
 *   may be lost. While the server doesn't answer, the Bridge accepts no sockets, and the page says that the connection
 *   is interrupted.
 * - Tests start a hidden server with `test/desktop/hidden-server.ts`, and the real Caddy in front of it with
 *   `startServerBehindCaddy`.
 */

import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import { NorvNostrClient, NostrError } from '@norv/nostr/client';
import type { RelayState } from '@norv/nostr/connection';
import type { NostrResponse } from '@norv/nostr/messages';
import { HttpError } from '@norv/server/base/http-error';
import { safeEqual } from '@norv/server/base/safe-equal';
import { readRaw } from '@norv/server/http/body';
import { serveStatic } from '@norv/server/http/files/static-web';
import { cookieValue, foreignOrigin } from '@norv/server/http/request';
import { CALL_TO_HIDDEN_SERVER } from '@norv/shared/call/protocol';
import { errorCode, errorText } from '@norv/shared/errors';
import { refuseSandboxFrame } from '@norv/shared/sandbox';
import { escapeHtml } from '@norv/shared/text';
import { type WebSocket, WebSocketServer } from 'ws';
import { SIGN_IN_RETURN } from '../../window/rules.ts';
import { FileEndpoint } from './file-endpoint.ts';
import { LiveEvents } from './live-events.ts';
import { passOverRelay, sendJson } from './relay-call.ts';

export interface BridgeOptions {
  /** The folder of the built interface. */
  webDir: string;
  /** The relay's WebSocket address. */
  relay: string;
  /** The server's public key on the relay. */
  norvdPub: string;
  /** This device's secret key. */
  sk: string;
  /** The preferred port. If it is taken, any free one is used. */
  port: number;
  /** The server's HTTPS address. Without one there are no agents' screens, and only small files. */
  address: string | null;
  onState?: (state: RelayState) => void;
}

/** The name of the cookie that admits the app's window. */
export const COOKIE = 'norv_bridge';

const HOST = '127.0.0.1';
const ANSWER_MS = 30_000;
/** How long requests are repeated after a pairing, because the relay admits a new device only after some seconds. */
const NEW_DEVICE_MS = 10_000;
const RETRY_MS = 500;
/** The largest request. The server accepts less of any file or text. */
const CONTENT_MAX_BYTES = 64 * 1024 * 1024;
/** The parameter that marks an address to which the return page has sent the browser. */
const RETURNED = 'norv-return';

export class Bridge {
  /** The value of the cookie. */
  readonly secret = randomBytes(24).toString('base64url');
  readonly #options: BridgeOptions;
  readonly #relay: NorvNostrClient;
  readonly #live: LiveEvents;
  readonly #files: FileEndpoint | null;
  readonly #server = createServer((request, response) => void this.#answer(request, response));
  readonly #sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });
  readonly #screens = new Set<WebSocket>();
  #port = 0;
  #wasConnected = false;
  #isStopped = false;

  constructor(options: BridgeOptions) {
    const { relay, norvdPub, sk, address } = options;
    this.#options = options;
    this.#files = address ? new FileEndpoint(address, sk) : null;
    this.#relay = new NorvNostrClient({
      relay,
      sk,
      norvd: norvdPub,
      timeoutMs: ANSWER_MS,
      onState: (state) => {
        if (state === 'connected') this.#wasConnected = true;
        else if (this.#wasConnected) this.#live.loseLink();
        options.onState?.(state);
      },
      onHello: (hello) => this.#live.greeted(hello),
      onEvents: (batch) => this.#live.receive(batch),
    });
    this.#live = new LiveEvents((path) => this.#call(path));
    this.#server.on('upgrade', (request, connection, head) => this.#upgrade(request, connection, head));
  }

  /** The port on which the Bridge listens, 0 before `start`. */
  get port(): number {
    return this.#port;
  }

  get origin(): string {
    return `http://${HOST}:${this.#port}`;
  }

  /**
   * Connects to the relay and then listens. Rejects if either fails. A lost connection to the relay is renewed in the
   * background until `stop`.
   */
  async start(): Promise<void> {
    await this.#relay.start();
    if (!this.#isStopped) await this.#listen(this.#options.port);
    // `stop` was called meanwhile, when there was nothing to close yet.
    if (this.#isStopped) {
      this.stop();
      throw new Error('Verbindung beendet');
    }
  }

  /** Ends all connections. A stopped Bridge can't be started again. */
  stop(): void {
    this.#isStopped = true;
    this.#live.stop();
    for (const screen of this.#screens) screen.terminate();
    this.#relay.stop();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  /** Asks the server for its version. Rejects if it does not answer. */
  async version(): Promise<unknown> {
    for (const limit = Date.now() + NEW_DEVICE_MS; ; await wait(RETRY_MS)) {
      try {
        return await this.#call('/api/version');
      } catch (error) {
        const isRefusal = error instanceof NostrError && error.status > 0;
        if (isRefusal || this.#isStopped || Date.now() > limit) throw error;
      }
    }
  }

  /** Whether a request comes from the app's window. */
  allowed(request: IncomingMessage): boolean {
    return safeEqual(cookieValue(request, COOKIE) ?? '', this.secret);
  }

  /** Sends a request over the relay. A request without an answer lets the pages know sooner that the server is away. */
  async request(...request: Parameters<NorvNostrClient['request']>): Promise<NostrResponse> {
    try {
      return await this.#relay.request(...request);
    } catch (error) {
      // `stop` ends all requests too, and then no timer may start.
      if (!this.#isStopped) this.#live.missAnswer();
      throw error;
    }
  }

  /** Sends a GET request over the relay. Refused after `stop`, because it would connect to the relay again. */
  async #call(path: string): Promise<unknown> {
    if (this.#isStopped) throw new Error('Verbindung beendet');
    return this.#relay.call('GET', path);
  }

  async #listen(port: number): Promise<void> {
    try {
      this.#server.listen(port, HOST);
      await once(this.#server, 'listening');
    } catch (error) {
      if (errorCode(error) !== 'EADDRINUSE' || port === 0) throw error;
      return this.#listen(0);
    }
    const address = this.#server.address();
    if (address && typeof address === 'object') this.#port = address.port;
  }

  /** Answers a request. Never rejects, because an unhandled error would end the app. */
  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.#route(request, response);
    } catch (error) {
      // If a part of the answer was already sent, close the connection, so that the page notices that it is
      // incomplete.
      if (response.headersSent) response.destroy();
      else if (error instanceof URIError) sendJson(response, 400, { error: 'Ungültige Adresse' });
      else if (error instanceof HttpError) sendJson(response, error.status, { error: error.message });
      else sendJson(response, 502, { error: errorText(error) });
    }
  }

  async #route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { path, search } = readTarget(request);
    if (!this.allowed(request)) {
      if (isSignInReturn(request, path, search)) sendThroughPage(response, path + search);
      else refuse(response);
      return;
    }
    const refusal = refuseSandboxFrame(request.headers, path);
    if (refusal) {
      response.writeHead(refusal.status, refusal.headers).end(refusal.body);
      return;
    }
    if (request.method !== 'GET' && foreignOrigin(request)) {
      sendJson(response, 403, { error: 'Fremder Ursprung' });
      return;
    }
    if (this.#files?.serves(path)) {
      const content = await readRaw(request, CONTENT_MAX_BYTES);
      const outcome = await this.#files.pass(request, response, path + search, content);
      if (outcome === 'sent') return;
      const hasOtherWay = outcome === 'away';
      await passOverRelay(this, request, response, path + search, content, { hasOtherWay });
    } else if (path.startsWith('/api/') || path === SIGN_IN_RETURN) {
      const content = await readRaw(request, CONTENT_MAX_BYTES);
      const target = path === SIGN_IN_RETURN ? `/api${path}` : path;
      await passOverRelay(this, request, response, target + search, content);
    } else if (path.startsWith('/computer/')) {
      const error =
        'Die Live-Ansicht des Agenten-Computers geht bei verborgenem Server noch nicht über den Relay (kommt mit dem Datei-Endpunkt, I2b).';
      sendJson(response, 501, { error });
    } else await serveStatic(response, this.#options.webDir, path);
  }

  #upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    // Without a listener, the error of a closed connection would end the app.
    connection.on('error', () => connection.destroy());
    try {
      const { path, search } = readTarget(request);
      const isScreen = this.#files !== null && /^\/computer\/[^/]+\/websockify/.test(path);
      const isCall = /^\/api\/agents\/[^/]+\/call$/.test(path);
      const isKnown = isScreen || isCall || (path.startsWith('/ws') && !this.#live.isAway);
      if (!isKnown || !this.allowed(request) || foreignOrigin(request)) {
        connection.destroy();
        return;
      }
      this.#sockets.handleUpgrade(request, connection, head, (socket) => {
        if (isCall) socket.close(CALL_TO_HIDDEN_SERVER, 'verborgener Server');
        else if (isScreen) this.#showScreen(socket, path + search);
        else void this.#live.accept(socket, new URLSearchParams(search));
      });
    } catch {
      connection.destroy();
    }
  }

  #showScreen(socket: WebSocket, target: string): void {
    this.#screens.add(socket);
    socket.on('close', () => this.#screens.delete(socket));
    this.#files?.joinScreen(socket, target);
  }
}

/**
 * Parses the request's address. The page of an agent's screen is made for the file endpoint, so it requests its files
 * below `/file`.
 */
function readTarget({ url = '/' }: IncomingMessage): { path: string; search: string } {
  if (!URL.canParse(url, 'http://bridge')) throw new URIError('Unreadable address');
  const { pathname, search } = new URL(url, 'http://bridge');
  return { path: pathname.replace(/^\/file(?=\/computer\/)/, ''), search };
}

function refuse(response: ServerResponse): void {
  response.writeHead(403, { 'content-type': 'text/plain; charset=utf-8' }).end('Nur für das Norvd-Fenster.');
}

/**
 * Whether a provider's site has sent the browser back after a sign-in. Browsers don't send the cookie with such a
 * request.
 */
function isSignInReturn({ method, headers }: IncomingMessage, path: string, search: string): boolean {
  const isFromOutside =
    headers['sec-fetch-dest'] === 'document' && headers['sec-fetch-site'] === 'cross-site';
  return (
    method === 'GET' && path === SIGN_IN_RETURN && isFromOutside && !new URLSearchParams(search).has(RETURNED)
  );
}

/**
 * Sends a page that opens the address again. This request comes from the own origin, so the browser sends the cookie.
 */
function sendThroughPage(response: ServerResponse, target: string): void {
  const next = escapeHtml(`${target}${target.includes('?') ? '&' : '?'}${RETURNED}=1`);
  response.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'content-security-policy': "default-src 'none'; frame-ancestors 'none'",
  });
  response.end(
    `<!doctype html><meta charset="utf-8"><title>Norvd</title><meta http-equiv="refresh" content="0;url=${next}">`,
  );
}
