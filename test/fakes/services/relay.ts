/**
 * A Nostr relay on 127.0.0.1: a real relay library behind a WebSocket server. With a settings file it admits only the
 * keys on its allow list, which it reads afresh for each event, and requires authentication for the address in
 * `info.relay_url`. Without one it admits everybody. Tests let it refuse, hold back, drop and repeat events.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import {
  type Event,
  EventRepository,
  EventUtils,
  type Filter,
  type IncomingMessage,
  LogLevel,
} from '@nostr-relay/common';
import { NostrRelay } from '@nostr-relay/core';
import { type WebSocket, WebSocketServer } from 'ws';
import { parse } from 'yaml';

interface RelaySettings {
  info: { relay_url: string; pubkey?: string };
  limits: { event: { pubkey: { whitelist: string[] } } };
}

/** The decision about a published event. "drop" acknowledges it but delivers it to nobody; "ignore" sends no answer at all. */
export type Verdict = 'pass' | 'drop' | 'ignore' | { refuse: string };

export interface FakeRelay {
  url: string;
  /** The daemon's public key, which the relay tells everybody. */
  daemonKey(): string;
  /** Every event that was accepted, in order. */
  events: Event[];
  /** The sockets that are open now. */
  sockets(): number;
  /** How many sockets were ever opened. */
  opened(): number;
  /** Called for each event that the allow list admits. May take its time. */
  onPublish: (event: Event) => Verdict | Promise<Verdict>;
  /** Delivers an event to all subscribers again, whatever they asked for. */
  repeat(event: Event): void;
  /** Whether authentication succeeds. */
  admits: boolean;
  /** Whether the allow list is ignored. */
  allowsAll: boolean;
  /** Closes all sockets and the port. */
  stop(): Promise<void>;
  /** Opens the same port again after `stop()`. */
  restart(): Promise<void>;
}

/** Keeps the latest event per author, kind and `d` tag, as relays do. Ephemeral events never get here. */
class LatestEvents extends EventRepository {
  readonly #events = new Map<string, Event>();

  isSearchSupported(): boolean {
    return false;
  }

  upsert(event: Event): { isDuplicate: boolean } {
    const d = event.tags.find(([name]) => name === 'd')?.[1] ?? '';
    const key = `${event.kind} ${event.pubkey} ${d}`;
    const known = this.#events.get(key);
    const isDuplicate = known !== undefined && known.created_at >= event.created_at;
    if (!isDuplicate) this.#events.set(key, event);
    return { isDuplicate };
  }

  find(filter: Filter): Event[] {
    return [...this.#events.values()].filter((event) => EventUtils.isMatchingFilter(event, filter));
  }

  async destroy(): Promise<void> {}
}

interface RelayOptions {
  /** The path of the relay's settings file, which may appear later. */
  settings?: string;
  /** Whether a relay without settings asks for authentication. Public relays don't. */
  challenges?: boolean;
}

export async function startRelay({ settings, challenges }: RelayOptions = {}): Promise<FakeRelay> {
  const repository = new LatestEvents();
  const subscriptions = new Map<WebSocket, string>();
  let server: WebSocketServer;
  let library: { relay: NostrRelay; hostname: string | undefined } | undefined;
  let opened = 0;

  const readSettings = (): RelaySettings | null =>
    settings && existsSync(settings) ? parse(readFileSync(settings, 'utf8')) : null;

  /** The library knows its address from the start, so a changed one needs a new instance. */
  function relayFor(hostname: string | undefined): NostrRelay {
    if (library && library.hostname === hostname) return library.relay;
    const relay = new NostrRelay(repository, {
      hostname,
      logLevel: LogLevel.ERROR,
      // Turn off the caches. Otherwise a refusal would still apply after the settings have changed.
      eventHandlingResultCacheTtl: 0,
      filterResultCacheTtl: 0,
    });
    relay.register({
      beforeHandleEvent: (event: Event) => {
        const allowed =
          !settings || fake.allowsAll || readSettings()?.limits.event.pubkey.whitelist.includes(event.pubkey);
        return allowed ? { canHandle: true } : { canHandle: false, message: 'blocked: pubkey not allowed' };
      },
    });
    library = { relay, hostname };
    return relay;
  }

  async function handle(socket: WebSocket, relay: NostrRelay, message: IncomingMessage): Promise<void> {
    const answer = (...parts: unknown[]) => socket.send(JSON.stringify(parts));
    if (message[0] === 'AUTH' && !fake.admits)
      return answer('OK', message[1].id, false, 'restricted: not now');
    if (message[0] === 'REQ') {
      if (!relay.isAuthorized(socket)) return answer('CLOSED', message[1], 'auth-required: sign in first');
      subscriptions.set(socket, message[1]);
    }
    if (message[0] === 'EVENT') {
      const [, event] = message;
      if (!relay.isAuthorized(socket)) return answer('OK', event.id, false, 'auth-required: sign in first');
      const verdict = await fake.onPublish(event);
      if (verdict === 'ignore') return;
      if (verdict === 'drop') return answer('OK', event.id, true, '');
      if (verdict !== 'pass') return answer('OK', event.id, false, verdict.refuse);
      const result = await relay.handleMessage(socket, message);
      if (result && 'success' in result && result.success) fake.events.push(event);
      return;
    }
    await relay.handleMessage(socket, message);
  }

  async function listen(port: number): Promise<void> {
    server = new WebSocketServer({ host: '127.0.0.1', port });
    server.on('connection', (socket) => {
      opened++;
      const current = readSettings();
      // A relay whose settings are still missing lets nobody in.
      if (settings && !current) return socket.close();
      const relay = relayFor(
        current ? new URL(current.info.relay_url).hostname : challenges ? '127.0.0.1' : undefined,
      );
      // A proxy that is restarted may leave a broken frame.
      socket.on('error', () => socket.terminate());
      socket.on('message', (data) => void handle(socket, relay, JSON.parse(String(data))));
      socket.on('close', () => {
        subscriptions.delete(socket);
        relay.handleDisconnect(socket);
      });
      relay.handleConnection(socket);
    });
    await new Promise<void>((resolve, reject) => {
      server.once('listening', resolve);
      server.once('error', reject);
    });
  }

  await listen(0);
  const { port } = server!.address() as AddressInfo;
  const fake: FakeRelay = {
    url: `ws://127.0.0.1:${port}`,
    daemonKey: () => readSettings()?.info.pubkey ?? '',
    events: [],
    sockets: () => server.clients.size,
    opened: () => opened,
    onPublish: () => 'pass',
    repeat(event) {
      for (const [socket, id] of subscriptions) socket.send(JSON.stringify(['EVENT', id, event]));
    },
    admits: true,
    allowsAll: false,
    async stop() {
      for (const socket of server.clients) socket.terminate();
      await new Promise<void>((resolve) => server.close(() => resolve()));
    },
    restart: () => listen(port),
  };
  return fake;
}
