import { setMaxListeners } from 'node:events';
import { errorCode, errorText } from '@norv/shared/errors';
import { WebSocket } from 'ws';
import { encodeFrame } from '../frames.ts';

/** Above this much unsent data, processes and tunnels are paused, so that live views stay live. */
const BUSY_BYTES = 1024 * 1024;
const BUSY_CHECK_MS = 10;

/** The fields of an answer. Bytes travel apart from them. */
export interface Answer {
  bytes?: Uint8Array;
  [field: string]: unknown;
}

/**
 * One connection to the hub. A new connection gets a new object, and whatever is sent to an old one goes nowhere, so
 * keep the session that a request came from. Check `isOpen` after each `await` before acting for the hub.
 */
export class HubSession {
  readonly #socket: WebSocket;
  readonly #closed = new AbortController();
  /** The messages from before the hello, which has to be first. Null once it is out. */
  #early: [message: { t: string }, bytes?: Uint8Array][] | null = [];

  constructor(socket: WebSocket) {
    this.#socket = socket;
    setMaxListeners(0, this.closed);
  }

  /** Fires when the connection ends. */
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
    return this.isOpen && this.#socket.bufferedAmount >= BUSY_BYTES;
  }

  /** Resolves once the connection takes more data, or has ended. */
  async drained(): Promise<void> {
    while (this.isBusy()) await new Promise((resolve) => setTimeout(resolve, BUSY_CHECK_MS));
  }

  /** Ends the connection at once, without a closing handshake. */
  end(): void {
    this.#closed.abort();
    this.#socket.terminate();
  }
}
