import { setMaxListeners } from 'node:events';
import { errorCode, errorText } from '@norv/shared/errors';
import { WebSocket } from 'ws';
import { encodeFrame } from '../frames.ts';
import { drained, isBusy } from '../socket.ts';

/** The fields of an answer. `bytes` is sent as binary data beside them. */
export interface Answer {
  bytes?: Uint8Array;
  [field: string]: unknown;
}

/**
 * One connection to the hub. Every connection has its own object, and messages to a closed one are dropped. Answer a
 * request on the session from which it came, and check `isOpen` after each `await` before acting for the hub.
 */
export class HubSession {
  readonly #socket: WebSocket;
  readonly #closed = new AbortController();
  /** Messages that were sent before the hello, which must be the first message. Null after the hello. */
  #early: [message: { t: string }, bytes?: Uint8Array][] | null = [];

  constructor(socket: WebSocket) {
    this.#socket = socket;
    setMaxListeners(0, this.closed);
  }

  /** Aborted when the connection ends. */
  get closed(): AbortSignal {
    return this.#closed.signal;
  }

  get isOpen(): boolean {
    return !this.closed.aborted && this.#socket.readyState === WebSocket.OPEN;
  }

  get hasSaidHello(): boolean {
    return this.#early === null;
  }

  sayHello(fields: Record<string, unknown>): void {
    const early = this.#early ?? [];
    this.#early = null;
    this.send({ t: 'hello', ...fields });
    for (const [message, bytes] of early) this.send(message, bytes);
  }

  send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void {
    if (!this.isOpen) return;
    if (this.#early) this.#early.push([message, bytes]);
    else this.#socket.send(encodeFrame(message, bytes), { binary: false }, () => {});
  }

  answer(id: string, { bytes, ...fields }: Answer): void {
    this.send({ t: 'response', id, ok: true, ...fields }, bytes);
  }

  refuse(id: string, error: unknown): void {
    const code = errorCode(error);
    this.send({ t: 'response', id, ok: false, error: errorText(error), ...(code !== undefined && { code }) });
  }

  isBusy(): boolean {
    return isBusy(this.#socket);
  }

  drained(): Promise<void> {
    return drained(this.#socket);
  }

  /** Closes the connection immediately, without a closing handshake. */
  end(): void {
    this.#closed.abort();
    this.#socket.terminate();
  }
}
