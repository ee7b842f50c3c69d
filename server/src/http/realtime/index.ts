import type { IncomingMessage } from 'node:http';
import type { Numbered, ServerEvent, ServerEventType } from '@norv/shared/events';
import { fields, parseJson } from '@norv/shared/json';
import { VERSION } from '@norv/shared/version';
import { WebSocket, WebSocketServer } from 'ws';
import { endSilentSocket } from '#base/end-silent-socket.ts';
import { eventFor } from '#engine/events/filter.ts';
import type { Engine } from '#engine/index.ts';
import type { OpenPages } from '#services/devices/push/index.ts';
import { sourceOf } from '../access/index.ts';
import type { Access } from '../context.ts';
import { queryOf } from '../request.ts';
import { type ClientConnection, Outbox } from './outbox.ts';
import { missedEvents } from './replay.ts';
import type { Upgrade } from './upgrades.ts';

/** How sockets are ended whose page is gone without closing them, for example after a change of network. */
const LIMITS = { pingMs: 10_000, silenceMs: 25_000 };
/** A page on a slow line may need minutes for a long message. */
const SLOWEST_EVENTS_BYTES_PER_MS = 32;
/**
 * The unsent voice of a talkative agent must not keep a dead call for long. On a slow line, the regular messages of a
 * call's page show that it is there.
 */
const SLOWEST_CALL_BYTES_PER_MS = 1024;
const PONG = JSON.stringify({ type: 'pong' });

/** Events that every turn sends to everybody: the agent's status and the costs. */
const OVERVIEW: ReadonlySet<ServerEventType> = new Set<ServerEventType>(['agent.updated', 'costs.updated']);

interface Client extends ClientConnection {
  user: string;
  /** The device, as `sourceOf` names it. */
  source: string;
  /** On the clock of `performance.now()`. */
  connected: number;
  /** The number of the last question of `ask` that the page has answered. */
  answered: number;
}

/** The open sockets of a server. Sends each event to the clients that may see it. */
export class Realtime implements OpenPages {
  /** The sockets that receive events. */
  readonly clients = new Map<WebSocket, Client>();
  /** The sockets of voice calls. */
  readonly calls = new Set<WebSocket>();

  readonly #engine: Engine;
  /** Clients send nothing but `ping`. */
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  readonly #wsDevice = new WeakMap<WebSocket, string>();
  readonly #outbox = new Outbox();
  /** The number of questions that `ask` has sent to pages. */
  #questions = 0;
  readonly #stop: (() => void)[];

  constructor(engine: Engine) {
    this.#engine = engine;
    engine.openPages = this;
    this.#stop = [
      engine.bus.on('numbered', (numbered) => this.#send(numbered)),
      engine.bus.on('event', (event) => {
        if (event.type === 'devices.updated') this.#closeRevoked();
      }),
    ];
  }

  /** Accepts a connection whose sender has been identified. */
  accept({ request, connection, head }: Upgrade, access: Access, user: string): void {
    const query = queryOf(request);
    this.#sockets.handleUpgrade(request, connection, head, (socket) => {
      // Keep this synchronous: an event between greeting, replay and adding the client would be lost or sent twice.
      this.belongsTo(socket, access);
      const connected = performance.now();
      const client: Client = { socket, connection, user, source: sourceOf(access), connected, answered: 0 };
      socket.on('pong', (data) => {
        client.answered = Math.max(client.answered, Number(data.toString()) || 0);
      });
      socket.on('error', () => socket.terminate());
      socket.on('message', (data) => {
        // A page asks whether its socket still works.
        if (fields(parseJson(String(data))).type === 'ping') this.#outbox.send(client, PONG);
      });
      endSilentSocket(socket, () => request.socket.bytesRead, {
        ...LIMITS,
        slowestBytesPerMs: SLOWEST_EVENTS_BYTES_PER_MS,
      });
      socket.on('close', () => this.clients.delete(socket));
      this.#greet(client, query);
      this.clients.set(socket, client);
    });
  }

  ask(source: string, userId: string): () => boolean {
    this.#questions += 1;
    const question = this.#questions;
    const time = performance.now();
    const theirs = () =>
      [...this.clients.values()].filter((client) => client.source === source && client.user === userId);
    const asked = theirs();
    // Ask in the next pass, after everything that this one sends. A page answers in the order in which it reads.
    setImmediate(() => {
      for (const { socket } of asked) if (socket.readyState === WebSocket.OPEN) socket.ping(String(question));
    });
    return () =>
      asked.some(({ answered }) => answered >= question) ||
      theirs().some(({ connected }) => connected >= time);
  }

  /** Adds the socket of a call. It is ended when its page is gone. */
  addCall(socket: WebSocket, request: IncomingMessage): void {
    this.calls.add(socket);
    socket.once('close', () => this.calls.delete(socket));
    endSilentSocket(socket, () => request.socket.bytesRead, {
      ...LIMITS,
      slowestBytesPerMs: SLOWEST_CALL_BYTES_PER_MS,
    });
  }

  /** Links the socket to its device, so that it is closed when the device is revoked. */
  belongsTo(socket: WebSocket, access: Access): void {
    if (access.kind === 'device') this.#wsDevice.set(socket, access.device.id);
  }

  /** Sends the events so far. Call before answering a request, so that its sender gets the answer after its events. */
  flush(): void {
    this.#outbox.flushDue();
  }

  close(): void {
    for (const stop of this.#stop) stop();
    this.#outbox.flush();
    for (const socket of [...this.clients.keys(), ...this.calls]) socket.terminate();
  }

  #greet(client: Client, query: URLSearchParams): void {
    const { events } = this.#engine;
    const seq = events.current;
    this.#outbox.send(client, JSON.stringify({ type: 'hello', version: VERSION, boot: events.boot, seq }));
    if (!query.has('since')) return;
    const missed = missedEvents(this.#engine, query, client.user);
    if (!missed) this.#outbox.send(client, JSON.stringify({ type: 'reload', seq }));
    for (const numbered of missed ?? []) this.#outbox.send(client, frame(numbered.event, numbered.seq));
  }

  /** Sends an event. Runs for every streamed word, so the frame is built once and access is checked once per person. */
  #send({ seq, event }: Numbered): void {
    if (this.clients.size === 0) return;
    let whole: string | undefined;
    const frames = new Map<string, string | null>();
    for (const client of this.clients.values()) {
      const { socket, user } = client;
      if (socket.readyState !== WebSocket.OPEN) continue;
      let text = frames.get(user);
      if (text === undefined) {
        const own = eventFor(this.#engine.store, event, user);
        if (own === event) {
          whole ??= frame(event, seq);
          text = whole;
        } else text = own && frame(own, seq);
        frames.set(user, text);
      }
      if (text === null) continue;
      if (OVERVIEW.has(event.type)) this.#outbox.overview(client, text);
      else this.#outbox.send(client, text);
    }
  }

  #closeRevoked(): void {
    for (const socket of [...this.clients.keys(), ...this.calls]) {
      const device = this.#wsDevice.get(socket);
      if (device && this.#engine.devices.device(device)?.revoked) socket.close(4001, 'Gerät widerrufen');
    }
  }
}

function frame(event: ServerEvent, seq: number): string {
  return JSON.stringify({ ...event, seq });
}
