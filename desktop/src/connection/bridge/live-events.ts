import type { EventBatch, HelloAnswer } from '@norv/nostr/messages';
import { fields, isRecord, parseJson } from '@norv/shared/json';
import { WebSocket } from 'ws';

/** The last known state of the server. */
interface ServerState {
  version: string | null;
  /** Changes when the daemon restarts. */
  boot: string | null;
  /** The number of the latest event that was sent to the pages. */
  seq: number;
}

/** An event as it is sent to a page. */
interface Frame {
  seq: number;
  text: string;
}

/**
 * The app greets the server every 30 s. After a longer silence the computer has slept or the relay has lost messages,
 * so the server may have sent events that never arrived.
 */
const SILENCE_MS = 45_000;
/**
 * After this long without an answer, the server counts as away. It is very unlikely that two greetings in a row get
 * lost.
 */
const AWAY_MS = 75_000;
/** The same limit once a request has had no answer either. It leaves a greeting 5 s for its answer. */
const AWAY_AFTER_REQUEST_MS = 35_000;
/** The same limit while the relay can't be reached. A relay that only restarts is available again sooner. */
const AWAY_WITHOUT_LINK_MS = 10_000;
/** How long to wait for events that were sent just before an answer, and may arrive after it. */
const ON_THEIR_WAY_MS = 2_000;
/** The socket of a page that has left this much unread is closed. */
const UNREAD_MAX_BYTES = 64 * 1024 * 1024;
const PONG = JSON.stringify({ type: 'pong' });
/** The close code that asks the client to connect again. */
const RECONNECT = 1012;

/**
 * The sockets on which the interface receives a hidden server's events. The interface reloads all data only when its
 * socket reconnects. So the sockets are closed whenever events may have been lost for good.
 */
export class LiveEvents {
  readonly hello: ServerState = { version: null, boot: null, seq: 0 };
  /** Each socket with the frames that wait until earlier events have been sent; null if none have to wait. */
  readonly sockets = new Map<WebSocket, Frame[] | null>();
  /** Sends a GET request to the server, and resolves to the body of the answer. */
  readonly #ask: (path: string) => Promise<unknown>;
  /**
   * The time of the server's last answer, at first that of the start, because a new device's first greetings can get
   * lost.
   */
  #greetedAt = Date.now();
  #linkWasLost = false;
  #isCatchingUp = false;
  /** The number of the last event that the pages have got or loaded. A hostile relay can deliver older ones again. */
  #latest = 0;
  /** The ids of the daemon's earlier starts, from which nothing new can come. */
  readonly #earlierBoots = new Set<string | null>();
  /** Batches that arrive while missed events are being fetched. */
  #held: EventBatch[] | null = null;
  #isAway = false;
  #awayTimer: NodeJS.Timeout | undefined;

  constructor(ask: (path: string) => Promise<unknown>) {
    this.#ask = ask;
    this.#expectAnswerWithin(AWAY_MS);
  }

  /**
   * Whether the server has stopped answering. Pages then get no socket, so that they show that the connection is
   * interrupted.
   */
  get isAway(): boolean {
    return this.#isAway;
  }

  /** Adds a page's socket. With `since` in the query, it first gets the events after that number. */
  async accept(socket: WebSocket, query: URLSearchParams): Promise<void> {
    socket.on('error', () => socket.terminate());
    socket.on('close', () => this.sockets.delete(socket));
    socket.on('message', (data) => {
      // The page asks whether its socket still works.
      if (fields(parseJson(String(data))).type === 'ping') send(socket, PONG);
    });
    socket.send(JSON.stringify({ type: 'hello', ...this.hello }));
    const since = query.get('since');
    this.sockets.set(socket, since === null ? null : []);
    if (since !== null) await this.#replay(socket, since, query.get('boot') ?? '');
  }

  /** Sends one message to every page. */
  broadcast(message: Record<string, unknown> & { seq: number }): void {
    const frame = { seq: message.seq, text: JSON.stringify(message) };
    for (const [socket, waiting] of this.sockets) {
      if (waiting) waiting.push(frame);
      else send(socket, frame.text);
    }
  }

  /** Call when the connection to the relay is lost. */
  loseLink(): void {
    if (!this.#linkWasLost) this.#expectAnswerWithin(AWAY_WITHOUT_LINK_MS);
    this.#linkWasLost = true;
  }

  /** Call when a request has had no answer in time. */
  missAnswer(): void {
    if (!this.#isAway && !this.#linkWasLost) {
      this.#expectAnswerWithin(Math.max(0, this.#greetedAt + AWAY_AFTER_REQUEST_MS - Date.now()));
    }
  }

  /** Call when the server has answered a greeting. From then on it sends events to this device again. */
  greeted({ version, boot, seq }: HelloAnswer): void {
    if (this.#earlierBoots.has(boot)) return;
    const silence = Date.now() - this.#greetedAt;
    const mayHaveGap = this.#linkWasLost || silence > SILENCE_MS;
    const isFirst = this.hello.boot === null;
    this.#greetedAt = Date.now();
    this.#linkWasLost = false;
    this.#isAway = false;
    this.#expectAnswerWithin(AWAY_MS);
    this.hello.version = version;
    if (!isFirst && boot !== this.hello.boot) this.#restarted(boot, seq);
    else if (isFirst || mayHaveGap) {
      this.hello.boot = boot;
      this.hello.seq = Math.max(this.hello.seq, seq);
      // Pages that connect from now on load everything up to this event.
      if (mayHaveGap || this.sockets.size === 0) this.#latest = Math.max(this.#latest, seq);
      if (mayHaveGap) this.#reconnectPages();
    } else if (seq > this.hello.seq) void this.#catchUp(seq);
  }

  receive(batch: EventBatch): void {
    const { boot, events } = batch;
    if (this.#earlierBoots.has(boot)) return;
    if (this.hello.boot !== null && boot !== this.hello.boot) {
      this.#restarted(boot, seqOf(events.at(-1)));
      return;
    }
    this.hello.boot = boot;
    if (this.#held) this.#held.push(batch);
    else this.#deliver(events);
  }

  stop(): void {
    clearTimeout(this.#awayTimer);
    for (const socket of this.sockets.keys()) socket.terminate();
    this.#held = null;
  }

  #expectAnswerWithin(ms: number): void {
    clearTimeout(this.#awayTimer);
    this.#awayTimer = setTimeout(() => {
      this.#isAway = true;
      this.#reconnectPages();
    }, ms).unref();
  }

  #deliver(events: readonly unknown[]): void {
    for (const numbered of events) {
      const seq = seqOf(numbered);
      const { event } = fields(numbered);
      if (!isRecord(event) || seq <= this.#latest) continue;
      this.#latest = seq;
      this.hello.seq = Math.max(this.hello.seq, seq);
      this.broadcast({ ...event, seq });
      // The server has skipped events because this device was too slow.
      if (event.type === 'reload') this.#reconnectPages();
    }
  }

  #restarted(boot: string, seq: number): void {
    this.#earlierBoots.add(this.hello.boot);
    this.hello.boot = boot;
    this.hello.seq = seq;
    this.#latest = seq;
    this.#held = null;
    this.broadcast({ type: 'reload', seq });
    this.#reconnectPages();
  }

  #reconnectPages(): void {
    for (const socket of this.sockets.keys()) socket.close(RECONNECT);
    this.sockets.clear();
  }

  /** Fetches events whose batch was lost. `seq` is the number of the server's latest event. */
  async #catchUp(seq: number): Promise<void> {
    if (this.#isCatchingUp) return;
    this.#isCatchingUp = true;
    try {
      const { boot } = this.hello;
      await new Promise((resolve) => setTimeout(resolve, ON_THEIR_WAY_MS));
      if (boot !== this.hello.boot || this.hello.seq >= seq) return;
      const held: EventBatch[] = [];
      this.#held = held;
      const answer = await this.#missed(String(this.hello.seq), boot ?? '');
      // The server has restarted meanwhile, and its numbers began again.
      if (this.#held !== held) return;
      this.#held = null;
      if (answer.events) {
        this.#deliver(answer.events);
        this.hello.seq = Math.max(this.hello.seq, answer.seq);
      } else this.#reconnectPages();
      for (const { events } of held) this.#deliver(events.filter((one) => seqOf(one) > answer.seq));
    } finally {
      this.#isCatchingUp = false;
    }
  }

  async #replay(socket: WebSocket, since: string, boot: string): Promise<void> {
    const { seq, events } = await this.#missed(since, boot);
    const waiting = this.sockets.get(socket);
    if (!waiting) return;
    for (const numbered of events ?? []) {
      const { event } = fields(numbered);
      if (isRecord(event)) send(socket, JSON.stringify({ ...event, seq: seqOf(numbered) }));
    }
    if (!events) send(socket, JSON.stringify({ type: 'reload', seq }));
    for (const frame of waiting) if (frame.seq > seq) send(socket, frame.text);
    this.sockets.set(socket, null);
  }

  /**
   * Requests the events after a number. `seq` is the number up to which the answer is complete. `events` is null if
   * the server no longer has them, and also, with `seq` 0, if it can't be reached.
   */
  async #missed(since: string, boot: string): Promise<{ seq: number; events: unknown[] | null }> {
    const query = new URLSearchParams({ since, boot });
    const answer = fields(await this.#ask(`/api/events?${query}`).catch(() => null));
    if (typeof answer.boot === 'string') this.hello.boot ??= answer.boot;
    const events = answer.reload === false && Array.isArray(answer.events) ? answer.events : null;
    return { seq: seqOf(answer), events };
  }
}

function send(socket: WebSocket, text: string): void {
  if (socket.readyState !== WebSocket.OPEN) return;
  if (socket.bufferedAmount > UNREAD_MAX_BYTES) socket.terminate();
  else socket.send(text);
}

function seqOf(numbered: unknown): number {
  const { seq } = fields(numbered);
  return typeof seq === 'number' ? seq : 0;
}
