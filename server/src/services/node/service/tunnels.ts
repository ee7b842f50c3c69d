import { connect, type Socket } from 'node:net';
import { cut } from '@norv/shared/text';
import { Denied, NORV_PORTS_QUERY, norvPortsFrom } from '../guard/index.ts';
import type { NodeDocker } from './docker.ts';
import type { Log } from './log.ts';
import type { HubSession } from './session.ts';

/** How long a list of ports is used before docker is asked again. */
const PORTS_MS = 1_000;
const MAX_PENDING_TUNNELS = 32;
const EARLY_MAX_BYTES = 1024 * 1024;

interface PortQuery {
  at: number;
  ports: Promise<ReadonlySet<number>>;
}

/**
 * The ports on which the system's containers publish their live view and browser. Asks docker at most once per second.
 */
export class PublishedPorts {
  readonly #docker: NodeDocker;
  #query: PortQuery | null = null;

  constructor(docker: NodeDocker) {
    this.#docker = docker;
  }

  /** Whether a port is published. If it is missing, checks again once, because a container may have just started. */
  async has(port: unknown): Promise<boolean> {
    if (typeof port !== 'number') return false;
    const askedAt = performance.now();
    const query = this.#recent() ?? this.#ask();
    if ((await query.ports).has(port)) return true;
    if (query.at >= askedAt) return false;
    const wait = query.at + PORTS_MS - performance.now();
    if (wait > 0) await new Promise((resolve) => setTimeout(resolve, wait));
    const newest = this.#query;
    const fresh = newest && newest.at >= askedAt ? newest : this.#ask();
    return (await fresh.ports).has(port);
  }

  #recent(): PortQuery | null {
    return this.#query && performance.now() - this.#query.at < PORTS_MS ? this.#query : null;
  }

  #ask(): PortQuery {
    const ports = this.#docker
      .ask(NORV_PORTS_QUERY)
      .then((answer) => norvPortsFrom(answer.state === 'ok' ? answer.out : ''));
    this.#query = { at: performance.now(), ports };
    return this.#query;
  }
}

/** The hub's tunnels to containers of this machine. They belong to one connection to the hub and end with it. */
export class Tunnels {
  readonly #ports: PublishedPorts;
  readonly #session: HubSession;
  readonly #log: Log;
  readonly #open = new Map<string, Socket>();
  /** The tunnels whose port is still being checked, with the data that has arrived for them. */
  readonly #pending = new Map<string, { chunks: Buffer[]; bytes: number }>();

  constructor(ports: PublishedPorts, session: HubSession, log: Log) {
    this.#ports = ports;
    this.#session = session;
    this.#log = log;
    session.closed.addEventListener('abort', () => {
      this.#pending.clear();
      for (const socket of this.#open.values()) socket.destroy();
    });
  }

  async open(id: string, port: unknown): Promise<void> {
    if (this.#pending.has(id) || this.#open.has(id)) return;
    if (this.#pending.size >= MAX_PENDING_TUNNELS) return this.#refuse(id);
    const early = { chunks: [], bytes: 0 };
    this.#pending.set(id, early);
    const isPublished = await this.#ports.has(port);
    // The hub has closed the tunnel meanwhile, or the connection has ended.
    if (this.#pending.get(id) !== early) return;
    this.#pending.delete(id);
    if (isPublished) return this.#connect(id, Number(port), early.chunks);
    const shown = cut(String(port), 20);
    this.#log(new Denied(`Port ${shown} gehört keinem Norvd-Container (tcp-open)`).message);
    this.#refuse(id);
  }

  data(id: string, bytes: Buffer): void {
    const early = this.#pending.get(id);
    if (!early) {
      this.#open.get(id)?.write(bytes);
      return;
    }
    early.chunks.push(bytes);
    early.bytes += bytes.length;
    if (early.bytes <= EARLY_MAX_BYTES) return;
    this.#pending.delete(id);
    this.#refuse(id);
  }

  /** Call when the hub has closed the tunnel. */
  close(id: string): void {
    this.#pending.delete(id);
    const socket = this.#open.get(id);
    this.#open.delete(id);
    // Closes the socket after the data that has already arrived was delivered.
    socket?.destroySoon();
  }

  #connect(id: string, port: number, early: readonly Buffer[]): void {
    const socket = connect(port, '127.0.0.1');
    this.#open.set(id, socket);
    for (const bytes of early) socket.write(bytes);
    socket.on('data', async (bytes) => {
      this.#session.send({ t: 'tcp-data', id }, bytes);
      if (!this.#session.isBusy()) return;
      socket.pause();
      await this.#session.drained();
      socket.resume();
    });
    socket.on('error', () => socket.destroy());
    socket.on('close', () => {
      if (this.#open.get(id) !== socket) return;
      this.#open.delete(id);
      this.#session.send({ t: 'tcp-close', id });
    });
  }

  #refuse(id: string): void {
    this.#session.send({ t: 'tcp-close', id });
  }
}
