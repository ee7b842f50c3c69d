/** A connection to a browser's remote control that carries many commands and events. */

import { once } from 'node:events';
import { type Fields, fields, parseJson } from '@norv/shared/json';
import type { WebSocket } from 'ws';
import { type CdpEndpoint, cdpGet, cdpSocketUrl, openCdpSocket } from '#base/cdp-client.ts';

const VERSION_MS = 4000;
const CONNECT_MS = 5000;
const COMMAND_MS = 10_000;

/**
 * A connection. Every failure is the fixed error "cdp", because the browser's own error messages can contain what was
 * typed.
 */
export class Cdp {
  readonly #socket: WebSocket;
  /** Settles a waiting command with its result, or with null for a failure. */
  readonly #pending = new Map<number, (result: Fields | null) => void>();
  readonly #listeners: ((event: Fields) => void)[] = [];
  #lastId = 0;

  static async connect(endpoint: CdpEndpoint): Promise<Cdp> {
    let cdp: Cdp | undefined;
    try {
      const version = fields(await cdpGet(endpoint, '/json/version', VERSION_MS));
      const socketUrl = cdpSocketUrl(endpoint, version.webSocketDebuggerUrl);
      if (!socketUrl) throw cdpError();
      cdp = new Cdp(openCdpSocket(socketUrl, endpoint.headers));
      await once(cdp.#socket, 'open', { signal: AbortSignal.timeout(CONNECT_MS) });
      return cdp;
    } catch {
      cdp?.close();
      throw cdpError();
    }
  }

  private constructor(socket: WebSocket) {
    this.#socket = socket;
    const failAll = () => {
      for (const settle of this.#pending.values()) settle(null);
    };
    socket.on('message', (data) => this.#receive(fields(parseJson(String(data)))));
    socket.on('error', failAll);
    socket.on('close', failAll);
  }

  send(method: string, params: object = {}, sessionId?: string, timeoutMs = COMMAND_MS): Promise<Fields> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      const settle = (result: Fields | null) => {
        clearTimeout(timer);
        this.#pending.delete(id);
        if (result) resolve(result);
        else reject(cdpError());
      };
      const timer = setTimeout(settle, timeoutMs, null);
      this.#pending.set(id, settle);
      // If the socket is closed, the callback gets an error at once.
      this.#socket.send(JSON.stringify({ id, method, params, sessionId }), (error) => {
        if (error) settle(null);
      });
    });
  }

  /** Adds a listener for the events of all sessions. It stays until the connection closes. */
  on(listener: (event: Fields) => void): void {
    this.#listeners.push(listener);
  }

  close(): void {
    this.#socket.terminate();
  }

  #receive(message: Fields): void {
    if (typeof message.id === 'number') {
      this.#pending.get(message.id)?.('error' in message ? null : fields(message.result));
    } else {
      for (const listener of this.#listeners) listener(message);
    }
  }
}

export function cdpError(): Error {
  return new Error('cdp');
}
