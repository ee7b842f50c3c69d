import { errorText } from '@norv/shared/errors';
import { cut } from '@norv/shared/text';
import { type RawData, WebSocket } from 'ws';
import { endSilentSocket } from '#base/end-silent-socket.ts';
import { FRAME_MAX_BYTES } from '../frames.ts';
import { CLOSE_ENDED } from '../messages.ts';
import { PING_MS, SILENCE_MS } from '../socket.ts';
import type { Log } from './log.ts';
import { HubSession } from './session.ts';

const HANDSHAKE_MS = 15_000;
const RETRY_MAX_MS = 30_000;

export interface LinkOptions {
  url: string;
  /** Called for each attempt, because signed headers expire. */
  headers(url: string): Record<string, string>;
  /** Called with the `Date` header when the hub refuses the connection. */
  onRefused?: ((date: string | undefined) => void) | undefined;
  log: Log;
  /** Called when the hub has ended the pairing. The link then makes no further attempts. */
  onEnded(): void;
  /** Called for each connection, before its first message. Returns the receiver of its messages. */
  onOpen(session: HubSession): (data: RawData) => void;
}

/** Keeps the connection to the hub, and reconnects until `stop` is called. */
export class HubLink {
  readonly #options: LinkOptions;
  /** The current connection, or null between two connections. */
  #session: HubSession | null = null;
  #socket: WebSocket | null = null;
  #retryTimer?: NodeJS.Timeout;
  #failures = 0;
  /** The last logged problem. The same problem is not logged again at each attempt. */
  #lastProblem = '';
  #isStopped = false;

  constructor(options: LinkOptions) {
    this.#options = options;
  }

  get session(): HubSession | null {
    return this.#session;
  }

  connect(): void {
    if (this.#isStopped) return;
    const { url, headers, onRefused, onEnded, onOpen } = this.#options;
    let socket: WebSocket;
    try {
      socket = new WebSocket(url, {
        headers: headers(url),
        handshakeTimeout: HANDSHAKE_MS,
        maxPayload: FRAME_MAX_BYTES,
        perMessageDeflate: false,
        finishRequest(request) {
          request.on('response', (response) => onRefused?.(response.headers.date));
          request.end();
        },
      });
    } catch (error) {
      this.#report(problemText(error));
      this.#retryLater();
      return;
    }
    this.#socket = socket;
    let bytesRead = () => 0;
    socket.on('upgrade', (response) => {
      bytesRead = () => response.socket.bytesRead;
    });
    socket.on('error', (error) => {
      this.#report(this.#session ? `Fehler der Verbindung: ${error.message}` : problemText(error));
    });
    socket.on('open', () => {
      if (this.#isStopped) return;
      const session = new HubSession(socket);
      this.#session = session;
      const stopPings = endSilentSocket(socket, bytesRead, { pingMs: PING_MS, silenceMs: SILENCE_MS });
      session.closed.addEventListener('abort', stopPings);
      const receive = onOpen(session);
      socket.on('message', (data) => {
        if (session.closed.aborted) return;
        // The hub may also refuse a connection after it has opened.
        this.#failures = 0;
        this.#lastProblem = '';
        receive(data);
      });
    });
    socket.on('close', (code, reason) => {
      if (reason.length > 0) this.#report(`Der Hub beendet die Verbindung: ${cut(reason.toString(), 200)}`);
      const session = this.#session;
      this.#session = null;
      session?.end();
      if (code === CLOSE_ENDED && !this.#isStopped) {
        this.stop();
        onEnded();
      }
      this.#retryLater();
    });
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#retryTimer);
    this.#session?.end();
    this.#socket?.terminate();
  }

  #retryLater(): void {
    if (this.#isStopped) return;
    const delayMs = Math.min(RETRY_MAX_MS, 1000 * 2 ** this.#failures++);
    this.#options.log(`Verbindung zum Hub getrennt — neuer Versuch in ${delayMs / 1000} s`);
    this.#retryTimer = setTimeout(() => this.connect(), delayMs);
  }

  #report(problem: string): void {
    if (this.#isStopped || problem === this.#lastProblem) return;
    this.#lastProblem = problem;
    this.#options.log(problem);
  }
}

/** Returns the reason why a connection failed, for the log. */
function problemText(error: unknown): string {
  const [, status] = /^Unexpected server response: (\d+)$/.exec(errorText(error)) ?? [];
  return status
    ? `Der Hub lehnt die Verbindung ab (HTTP ${status})`
    : `Hub nicht erreichbar: ${errorText(error)}`;
}
