import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';

const MB = 1024 * 1024;

/** How many unread bytes one client and all clients together may have. A client above the limit is disconnected. */
const UNREAD = { one: 8 * MB, all: 64 * MB };

/** The memory that a waiting frame needs in addition to its text. For a streamed word this is the larger part. */
const FRAME_BYTES = 300;

/** How long a frame of `overview` may wait for other frames. Too short for a person to notice. */
const OVERVIEW_MS = 50;

/** A WebSocket and the network connection below it. */
export interface ClientConnection {
  socket: WebSocket;
  connection: Duplex;
}

/**
 * Sends frames to sockets. Writing to a connection takes longer than everything else that is done for an event, so
 * frames are collected and written together. Disconnects clients that do not read, before they fill the memory.
 */
export class Outbox {
  /** The connections whose frames are held back until the next flush. */
  readonly #corked = new Set<ClientConnection>();
  /** The connections that hold back only frames of `overview`. */
  readonly #waiting = new Set<ClientConnection>();
  /** How many frames each connection got since its buffer was last empty. A flush removes closed connections. */
  readonly #framesSinceDrain = new Map<ClientConnection, number>();
  #timer: NodeJS.Timeout | undefined;
  #isFlushPlanned = false;
  /** The length of all frames since the last flush. */
  #waitingText = 0;

  /**
   * Sends a frame at the end of the current pass of the event loop, together with all others of that pass. Call
   * `flushDue` before answering the request that caused the frame.
   */
  send(client: ClientConnection, frame: string): void {
    if (!this.#corked.has(client)) {
      if (!this.#waiting.delete(client)) this.#cork(client);
      this.#corked.add(client);
    }
    this.#write(client, frame);
    // Code that never pauses would otherwise fill the memory with frames.
    if (this.#waitingText > UNREAD.all) this.flushDue();
    if (this.#isFlushPlanned) return;
    this.#isFlushPlanned = true;
    setImmediate(() => {
      this.#isFlushPlanned = false;
      this.flushDue();
    });
  }

  /**
   * Sends a frame together with the connection's next other frame, or after a short delay. Use it for events that
   * every client gets at every turn of any agent. Sending them at once would delay the agent's answer.
   */
  overview(client: ClientConnection, frame: string): void {
    if (!this.#corked.has(client) && !this.#waiting.has(client)) {
      this.#cork(client);
      this.#waiting.add(client);
    }
    this.#write(client, frame);
    this.#timer ??= setTimeout(() => this.flush(), OVERVIEW_MS).unref();
  }

  /** Writes all waiting frames. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const client of this.#waiting) this.#corked.add(client);
    this.#waiting.clear();
    this.flushDue();
  }

  /** Writes the waiting frames, except for those of `overview` that wait for company. */
  flushDue(): void {
    if (this.#corked.size === 0) return;
    for (const { connection } of this.#corked) connection.uncork();
    this.#corked.clear();
    this.#waitingText = 0;
    this.#limitAll();
  }

  #cork(client: ClientConnection): void {
    // Check before adding new frames, so that only frames which the client has had time to read are counted.
    if (this.#unread(client) > UNREAD.one) client.socket.terminate();
    client.connection.cork();
  }

  #write(client: ClientConnection, frame: string): void {
    this.#framesSinceDrain.set(client, (this.#framesSinceDrain.get(client) ?? 0) + 1);
    this.#waitingText += frame.length;
    client.socket.send(frame);
  }

  #unread(client: ClientConnection): number {
    const { readyState, bufferedAmount } = client.socket;
    if (readyState === WebSocket.OPEN && bufferedAmount > 0) {
      return bufferedAmount + (this.#framesSinceDrain.get(client) ?? 0) * FRAME_BYTES;
    }
    this.#framesSinceDrain.delete(client);
    return 0;
  }

  /** Disconnects the clients with the most unread bytes until all together are within the limit. */
  #limitAll(): void {
    const waiting = Array.from(this.#framesSinceDrain.keys(), (client) => ({
      socket: client.socket,
      bytes: this.#unread(client),
    }));
    let all = waiting.reduce((sum, { bytes }) => sum + bytes, 0);
    for (const { socket, bytes } of waiting.sort((a, b) => b.bytes - a.bytes)) {
      if (all <= UNREAD.all) return;
      socket.terminate();
      all -= bytes;
    }
  }
}
