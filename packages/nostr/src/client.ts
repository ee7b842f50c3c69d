import { errorText } from '@norv/shared/errors';
import { fields, isRecord } from '@norv/shared/json';
import { RelayConnection, type RelayState } from './connection.ts';
import { randomId } from './keys.ts';
import {
  type EventBatch,
  type HelloAnswer,
  isResponse,
  type Method,
  type NostrRequest,
  type NostrResponse,
  type RawBody,
} from './messages.ts';

/** A request that failed. Its status is 0 if there was no connection or no answer. */
export class NostrError extends Error {
  readonly status: number;
  readonly body: unknown;

  constructor(status: number, message: string, body?: unknown) {
    super(message);
    this.name = 'NostrError';
    this.status = status;
    this.body = body;
  }
}

export interface NorvNostrClientOptions {
  /** The relay's WebSocket address. */
  relay: string;
  /** The device's secret key. */
  sk: string;
  /** The daemon's public key. */
  norvd: string;
  timeoutMs?: number;
  onState?: (state: RelayState, reason?: string) => void;
  onHello?: (hello: HelloAnswer) => void;
  onEvents?: (batch: EventBatch) => void;
}

interface Pending {
  resolve: (response: NostrResponse) => void;
  reject: (error: NostrError) => void;
  timer: NodeJS.Timeout;
}

const ANSWER_MS = 20_000;
const HELLO_MS = 30_000;
/** The first pause before an unanswered greeting is repeated. Each further pause is twice as long. */
const REPEAT_HELLO_MS = 2_000;

/** Connects a paired device with its daemon over a relay, for requests and live events. */
export class NorvNostrClient {
  readonly #options: NorvNostrClientOptions;
  readonly #connection: RelayConnection;
  readonly #pending = new Map<string, Pending>();
  #helloTimer: NodeJS.Timeout | undefined;
  #repeatTimer: NodeJS.Timeout | undefined;

  constructor(options: NorvNostrClientOptions) {
    this.#options = options;
    this.#connection = new RelayConnection({
      url: options.relay,
      sk: options.sk,
      kinds: ['response', 'event', 'hello'],
      authors: [options.norvd],
      onState: (state, reason) => {
        if (state === 'connected') this.#greet();
        options.onState?.(state, reason);
      },
      onMessage: (kind, _sender, payload) => {
        if (kind === 'response') this.#answer(payload);
        else if (kind === 'event' && isBatch(payload)) options.onEvents?.(payload);
        else if (kind === 'hello' && isHello(payload)) {
          clearTimeout(this.#repeatTimer);
          options.onHello?.(payload);
        }
      },
    });
  }

  get state(): RelayState {
    return this.#connection.status;
  }

  /** Connects. Rejects if the first attempt fails, but keeps trying in the background until `stop()`. */
  async start(): Promise<void> {
    // The timer also runs after a failed first attempt. Without hellos, the daemon would send no live events once the
    // connection works.
    this.#helloTimer ??= setInterval(() => {
      if (this.state === 'connected') this.#greet();
    }, HELLO_MS);
    await this.#connection.start();
  }

  stop(): void {
    clearInterval(this.#helloTimer);
    this.#helloTimer = undefined;
    clearTimeout(this.#repeatTimer);
    for (const id of [...this.#pending.keys()]) {
      this.#take(id)?.reject(new NostrError(0, 'Verbindung beendet'));
    }
    this.#connection.stop();
  }

  /** Tells the daemon that the device is online, which then sends live events for 90 s. */
  hello(): Promise<void> {
    return this.#connection.send('hello', this.#options.norvd, {});
  }

  /**
   * Sends a request and returns the daemon's answer, whatever its status is. The time limit counts from the last part that
   * the relay has accepted, because a file may need minutes on a slow line.
   */
  request(
    method: Method,
    path: string,
    body?: unknown,
    raw?: RawBody,
    timeoutMs = this.#options.timeoutMs ?? ANSWER_MS,
  ): Promise<NostrResponse> {
    const id = randomId();
    const request: NostrRequest = { id, method, path, body, ...(raw && { raw }) };
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#take(id)?.reject(new NostrError(0, 'Mac antwortet nicht (Relay)'));
      }, timeoutMs);
      this.#pending.set(id, { resolve, reject, timer });
      const extend = () => {
        if (this.#pending.has(id)) timer.refresh();
      };
      this.#connection.send('request', this.#options.norvd, request, id, extend).catch((error: unknown) => {
        this.#take(id)?.reject(new NostrError(0, errorText(error) || 'Relay nicht erreichbar'));
      });
    });
  }

  /**
   * Sends a request and returns the body of the answer. Rejects with a `NostrError` if the daemon refuses the request.
   */
  async call(method: Method, path: string, body?: unknown, timeoutMs?: number): Promise<unknown> {
    const answer = await this.request(method, path, body, undefined, timeoutMs);
    if (answer.status !== 0 && answer.status < 400) return answer.body;
    throw refusal(answer, `HTTP ${answer.status}`);
  }

  /**
   * Greets the daemon, and repeats that until it answers. An update restarts the relay and the daemon, and the relay is
   * back first, so the first greeting gets lost.
   */
  #greet(pauseMs = REPEAT_HELLO_MS): void {
    this.hello().catch(() => {});
    clearTimeout(this.#repeatTimer);
    if (pauseMs >= HELLO_MS) return;
    this.#repeatTimer = setTimeout(() => {
      if (this.state === 'connected') this.#greet(pauseMs * 2);
    }, pauseMs);
  }

  #answer(payload: unknown): void {
    if (isResponse(payload)) this.#take(payload.id)?.resolve(payload);
  }

  #take(id: string): Pending | undefined {
    const pending = this.#pending.get(id);
    clearTimeout(pending?.timer);
    this.#pending.delete(id);
    return pending;
  }
}

/** Returns the error for a refusing answer, with the daemon's own text if there is one. */
export function refusal({ status, body }: NostrResponse, fallback: string): NostrError {
  const { error } = fields(body);
  return new NostrError(status, typeof error === 'string' && error ? error : fallback, body);
}

function isBatch(payload: unknown): payload is EventBatch {
  return isRecord(payload) && typeof payload.boot === 'string' && Array.isArray(payload.events);
}

function isHello(payload: unknown): payload is HelloAnswer {
  return isRecord(payload) && typeof payload.boot === 'string' && typeof payload.seq === 'number';
}
