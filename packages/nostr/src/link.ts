import { isRecord, parseJson } from '@norv/shared/json';
import { cut } from '@norv/shared/text';
import type { Filter } from 'nostr-tools/filter';
import { type EventTemplate, type NostrEvent, validateEvent, verifyEvent } from 'nostr-tools/pure';
import WebSocket from 'ws';
import { adoptServerTime, serverNow } from './server-time.ts';

const OPEN_MS = 8_000;
const OK_MS = 15_000;
const DATE_MS = 5_000;
const PING_MS = 30_000;
const SILENT_MS = 90_000;
/** The largest event that a device may send has 90,000 characters. */
const MESSAGE_MAX_BYTES = 1_048_576;
const URL_MAX = 2_000;
const REASON_MAX = 300;

const SUBSCRIPTION = 'norv';
const AUTH = 22242;
const LOST = 'Verbindung zum Relay getrennt';

interface Waiter<T> {
  resolve: (value: T) => void;
  reject: (error: Error) => void;
}

/**
 * One WebSocket to a relay (NIP-01 and NIP-42), with one subscription. A link is opened once and never reconnects. It
 * counts as lost when the socket closes, when the relay ends the subscription or when nothing has arrived for 90 s. All
 * pending operations then reject.
 */
export class RelayLink {
  /** Called once when an open link is lost, but not after `close()`. */
  onLost: (reason: string) => void = () => {};

  readonly #url: string;
  #socket: WebSocket | null = null;
  readonly #waiting = new Set<(error: Error) => void>();
  /** The publications that wait for the relay's confirmation, by event id. */
  readonly #published = new Map<string, Waiter<void>>();
  #onChallenge: ((challenge: string) => void) | null = null;
  #onEvent: (event: NostrEvent) => void = () => {};
  #challenge: string | null = null;
  #notice = '';
  #opened = false;
  #ended = false;
  #heard = Date.now();
  #ping: NodeJS.Timeout | undefined;

  constructor(url: string) {
    this.#url = url;
  }

  /**
   * Resolves when the socket is open. After a failure, and after 8 s at the latest, rejects with the reason and closes
   * the link.
   */
  async open(): Promise<void> {
    try {
      await this.#wait<void>(OPEN_MS, 'Relay antwortet nicht', ({ resolve }) => {
        this.#socket = this.#connect();
        this.#socket.on('open', () => resolve());
      });
    } catch (error) {
      this.close();
      throw error;
    }
    this.#opened = true;
    this.#heard = Date.now();
    this.#ping = setInterval(() => {
      if (Date.now() - this.#heard >= SILENT_MS) this.#end(LOST);
      else this.#socket?.ping();
    }, PING_MS);
  }

  /** Waits for the relay's authentication challenge. Rejects if none arrives in time. */
  challenge(waitMs: number): Promise<string> {
    return this.#wait(waitMs, 'Relay schickt keine AUTH-Challenge', ({ resolve }) => {
      if (this.#challenge !== null) resolve(this.#challenge);
      else this.#onChallenge = resolve;
    });
  }

  /**
   * Answers a challenge. `relayUrl` is the address that the relay expects in the answer. A relay refuses answers whose time
   * is ten minutes off. Then the answer is signed once more, with the relay's time.
   */
  async authenticate(
    challenge: string,
    relayUrl: string,
    sign: (template: EventTemplate) => NostrEvent,
  ): Promise<void> {
    const tags = [
      ['relay', relayUrl],
      ['challenge', challenge],
    ];
    const answer = () => {
      const created_at = Math.floor(serverNow(this.#url) / 1000);
      return this.#submit('AUTH', sign({ kind: AUTH, created_at, tags, content: '' }));
    };
    try {
      await answer();
    } catch (error) {
      if (this.#ended || !adoptServerTime(this.#url, await this.#askForDate())) throw error;
      await answer();
    }
  }

  /** Starts the link's only subscription. The id and signature of every event that arrives are checked here. */
  subscribe(filter: Filter, onEvent: (event: NostrEvent) => void): void {
    this.#onEvent = onEvent;
    this.#send(['REQ', SUBSCRIPTION, filter]);
  }

  /** Resolves when the relay has accepted the event. Rejects with the relay's reason if it refuses. */
  publish(event: NostrEvent): Promise<void> {
    return this.#submit('EVENT', event);
  }

  close(): void {
    this.onLost = () => {};
    this.#end(LOST);
  }

  /** Relays also answer normal requests, at least with a refusal that has a date. */
  async #askForDate(): Promise<string | null> {
    const url = this.#url.replace(/^ws/, 'http');
    const limits = { signal: AbortSignal.timeout(DATE_MS), redirect: 'manual' } as const;
    const answer = await fetch(url, { method: 'HEAD', ...limits }).catch(() => null);
    return answer?.headers.get('date') ?? null;
  }

  #submit(type: 'AUTH' | 'EVENT', event: NostrEvent): Promise<void> {
    this.#notice = '';
    // Some relays answer with a notice instead of an OK, so the latest notice is the best explanation for a missing
    // confirmation.
    const late = () => `Relay bestätigt nicht${this.#notice && `: ${this.#notice}`}`;
    const answered = this.#wait<void>(OK_MS, late, (waiter) => {
      this.#published.set(event.id, waiter);
      this.#send([type, event]);
    });
    return answered.finally(() => this.#published.delete(event.id));
  }

  /**
   * Returns a promise that `begin` settles, directly or through a callback that it registers. Rejects after the time
   * limit or when the link ends.
   */
  #wait<T>(ms: number, late: string | (() => string), begin: (waiter: Waiter<T>) => void): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      const done = () => {
        clearTimeout(timer);
        this.#waiting.delete(fail);
      };
      const fail = (error: Error) => {
        done();
        reject(error);
      };
      const timer = setTimeout(() => fail(new Error(typeof late === 'string' ? late : late())), ms);
      this.#waiting.add(fail);
      if (this.#ended) return fail(new Error(LOST));
      begin({
        resolve: (value) => {
          done();
          resolve(value);
        },
        reject: fail,
      });
    });
  }

  #connect(): WebSocket {
    if (this.#url.length > URL_MAX) throw new Error('Relay-Adresse zu lang');
    const socket = new WebSocket(this.#url, {
      maxPayload: MESSAGE_MAX_BYTES,
      perMessageDeflate: false,
      // Checking a signature takes milliseconds, so other work must get a chance to run between two messages.
      allowSynchronousEvents: false,
    });
    socket.on('message', (data, binary) => {
      this.#heard = Date.now();
      if (!binary) this.#receive(parseJson(String(data)));
    });
    socket.on('pong', () => {
      this.#heard = Date.now();
    });
    // The error's own text is only helpful while the socket is opening.
    socket.on('error', (error) => this.#end(this.#opened ? LOST : error.message));
    socket.on('close', () => this.#end(LOST));
    return socket;
  }

  #send(message: unknown[]): void {
    if (this.#socket?.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(message));
  }

  #receive(message: unknown): void {
    if (!Array.isArray(message)) return;
    const [type, first, second, third] = message;
    switch (type) {
      case 'AUTH':
        if (typeof first !== 'string') return;
        this.#challenge = first;
        this.#onChallenge?.(first);
        return;
      case 'EVENT':
        if (first === SUBSCRIPTION && isEvent(second) && verifyEvent(second)) this.#deliver(second);
        return;
      case 'OK':
        if (second === true) this.#published.get(first)?.resolve();
        else this.#published.get(first)?.reject(new Error(reason(third) || 'Relay lehnt ab'));
        return;
      case 'CLOSED':
        if (first === SUBSCRIPTION) this.#end(`Abo beendet: ${reason(second)}`);
        return;
      case 'NOTICE':
        this.#notice = reason(first);
        return;
    }
  }

  /** Passes an event to the handler. An error in the handler must not end the process. */
  #deliver(event: NostrEvent): void {
    try {
      this.#onEvent(event);
    } catch (error) {
      console.error('[nostr] Nachricht nicht verarbeitet', error);
    }
  }

  #end(reason: string): void {
    if (this.#ended) return;
    this.#ended = true;
    clearInterval(this.#ping);
    this.#onEvent = () => {};
    this.#socket?.terminate();
    for (const fail of [...this.#waiting]) fail(new Error(reason));
    if (this.#opened) this.onLost(reason);
  }
}

function reason(value: unknown): string {
  return typeof value === 'string' ? cut(value, REASON_MAX) : '';
}

function isEvent(value: unknown): value is NostrEvent {
  return (
    isRecord(value) && typeof value.id === 'string' && typeof value.sig === 'string' && validateEvent(value)
  );
}
