import { randomBytes } from 'node:crypto';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';

/** The functions of a connection that the tunnels need. */
export interface TunnelLink {
  send(message: { t: string; [field: string]: unknown }, bytes?: Uint8Array): void;
  isBusy(): boolean;
  drained(): Promise<void>;
}

/** A viewer is disconnected if it has more unread data than this. */
const UNREAD_MAX_BYTES = 64 * 1024 * 1024;

/** Makes ports of a node's containers available on this machine's loopback interface. */
export class Tunnels {
  readonly #link: TunnelLink;
  /** The local port for each port of the node. Simultaneous callers get the same listener. */
  readonly #ports = new Map<number, Promise<number>>();
  readonly #listeners = new Set<Server>();
  /** The open connections by tunnel id. */
  readonly #open = new Map<string, Socket>();
  readonly #sockets = new Set<Socket>();
  #isClosed = false;

  constructor(link: TunnelLink) {
    this.#link = link;
  }

  /** Returns the local port that is connected to a port of the node. */
  localPort(port: number): Promise<number> {
    const known = this.#ports.get(port);
    if (known) return known;
    const opening = this.#listen(port);
    this.#ports.set(port, opening);
    opening.catch(() => this.#ports.delete(port));
    return opening;
  }

  data(id: string, bytes: Buffer): void {
    const socket = this.#open.get(id);
    if (!socket) return;
    socket.write(bytes);
    if (socket.writableLength > UNREAD_MAX_BYTES) socket.destroy();
  }

  /** Call when the node has closed or refused the connection. */
  closed(id: string): void {
    const socket = this.#open.get(id);
    this.#open.delete(id);
    // Closes the socket after the data that has already arrived was delivered.
    socket?.destroySoon();
  }

  close(): void {
    this.#isClosed = true;
    this.#open.clear();
    for (const socket of this.#sockets) socket.destroy();
    for (const listener of this.#listeners) listener.close();
  }

  #listen(port: number): Promise<number> {
    return new Promise((resolve, reject) => {
      const listener = createServer((socket) => this.#accept(socket, port));
      this.#listeners.add(listener);
      listener.on('error', reject);
      listener.listen(0, '127.0.0.1', () => {
        if (this.#isClosed) listener.close();
        resolve((listener.address() as AddressInfo).port);
      });
    });
  }

  #accept(socket: Socket, port: number): void {
    const id = randomBytes(8).toString('hex');
    this.#open.set(id, socket);
    this.#sockets.add(socket);
    this.#link.send({ t: 'tcp-open', id, port });
    socket.on('data', async (bytes) => {
      this.#link.send({ t: 'tcp-data', id }, bytes);
      if (!this.#link.isBusy()) return;
      socket.pause();
      await this.#link.drained();
      socket.resume();
    });
    socket.on('error', () => socket.destroy());
    socket.on('close', () => {
      this.#sockets.delete(socket);
      if (this.#open.delete(id)) this.#link.send({ t: 'tcp-close', id });
    });
  }
}
