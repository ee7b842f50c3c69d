import type { Numbered, ServerEvent, ServerEventType } from '@norv/shared/events';
import { VERSION } from '@norv/shared/version';
import { WebSocket, WebSocketServer } from 'ws';
import { eventFor } from '#engine/events/filter.ts';
import type { Engine } from '#engine/index.ts';
import type { Access } from './context.ts';
import { type Line, Outbox } from './outbox.ts';
import { missedEvents } from './replay.ts';
import { queryOf } from './request.ts';
import type { Upgrade } from './upgrades.ts';

const PING_MS = 30_000;

/** Each turn tells everybody that its agent works, that it is done, and what that has cost. */
const OVERVIEW: ReadonlySet<ServerEventType> = new Set<ServerEventType>(['agent.updated', 'costs.updated']);

interface Client extends Line {
  user: string;
}

/** The open sockets of one server, and every event to each of them. */
export class Realtime {
  /** Those that follow the events. */
  readonly clients = new Map<WebSocket, Client>();
  /** Those of voice calls. */
  readonly calls = new Set<WebSocket>();

  readonly #engine: Engine;
  /** Clients only listen: what they send is read and dropped. */
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: 64 * 1024 });
  readonly #devices = new WeakMap<WebSocket, string>();
  readonly #outbox = new Outbox();
  readonly #stop: (() => void)[];

  constructor(engine: Engine) {
    this.#engine = engine;
    const ping = setInterval(() => {
      for (const socket of this.clients.keys()) socket.ping();
    }, PING_MS);
    this.#stop = [
      engine.bus.on('numbered', (numbered) => this.#send(numbered)),
      engine.bus.on('event', (event) => {
        if (event.type === 'devices.updated') this.#closeRevoked();
      }),
      () => clearInterval(ping),
    ];
  }

  /** Takes a connection whose sender is known. */
  accept({ request, connection, head }: Upgrade, access: Access, user: string): void {
    const query = queryOf(request);
    this.#sockets.handleUpgrade(request, connection, head, (socket) => {
      // In one go: an event between greeting, replay and joining would be lost or arrive twice.
      this.belongsTo(socket, access);
      const client = { socket, connection, user };
      socket.on('error', () => socket.terminate());
      socket.on('close', () => this.clients.delete(socket));
      this.#greet(client, query);
      this.clients.set(socket, client);
    });
  }

  /** Lets the socket end when its device is revoked. */
  belongsTo(socket: WebSocket, access: Access): void {
    if (access.kind === 'device') this.#devices.set(socket, access.device.id);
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

  /** Runs for every streamed word: one frame for all who get the event as it is, one look per person. */
  #send({ seq, event }: Numbered): void {
    if (this.clients.size === 0) return;
    const whole = frame(event, seq);
    const frames = new Map<string, string | null>();
    for (const client of this.clients.values()) {
      const { socket, user } = client;
      if (socket.readyState !== WebSocket.OPEN) continue;
      let text = frames.get(user);
      if (text === undefined) {
        const own = eventFor(this.#engine.store, event, user);
        text = own === event ? whole : own && frame(own, seq);
        frames.set(user, text);
      }
      if (text === null) continue;
      if (event.type === 'message.delta') this.#outbox.stream(client, text);
      else if (OVERVIEW.has(event.type)) this.#outbox.overview(client, text);
      else this.#outbox.send(client, text);
    }
  }

  #closeRevoked(): void {
    for (const socket of [...this.clients.keys(), ...this.calls]) {
      const device = this.#devices.get(socket);
      if (device && this.#engine.devices.device(device)?.revoked) socket.close(4001, 'Gerät widerrufen');
    }
  }
}

function frame(event: ServerEvent, seq: number): string {
  return JSON.stringify({ ...event, seq });
}
