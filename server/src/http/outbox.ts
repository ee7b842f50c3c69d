import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';

const MB = 1024 * 1024;

/** What one client may leave unread, and what all may together. Who is cut off comes back and catches up. */
const UNREAD = { one: 8 * MB, all: 64 * MB };

/** What a waiting frame takes of the memory besides its text: more than a streamed word itself. */
const FRAME_BYTES = 300;

/** How long a frame of `overview` may wait for company. Too short for anybody to notice. */
const OVERVIEW_MS = 50;

/** A socket with the connection under it. */
export interface Line {
  socket: WebSocket;
  connection: Duplex;
}

/**
 * Writes frames to sockets. A write to the system costs more than all else that is done for an event, so frames that
 * come together leave in one. It also sees to it that clients which don't read can't fill the memory.
 */
export class Outbox {
  /** Those that hold frames back until the next flush. */
  readonly #corked = new Set<Line>();
  /** Those that hold back only frames of `overview`. They are corked too. */
  readonly #waiting = new Set<Line>();
  /** How many frames each got since it last had nothing waiting. Closed ones drop out at the next flush. */
  readonly #behind = new Map<Line, number>();
  #timer: NodeJS.Timeout | undefined;
  #dueNow = false;
  #dueSoon = false;

  /** Leaves as soon as the code that runs now has ended: before the answer to the request that caused it. */
  send(line: Line, frame: string): void {
    this.#put(line, frame);
    if (this.#dueNow) return;
    this.#dueNow = true;
    queueMicrotask(() => {
      this.#dueNow = false;
      this.#flushDue();
    });
  }

  /** Leaves with all that the event loop finds in this round: the busier the daemon, the fewer writes. */
  stream(line: Line, frame: string): void {
    this.#put(line, frame);
    if (this.#dueSoon) return;
    this.#dueSoon = true;
    setImmediate(() => {
      this.#dueSoon = false;
      this.#flushDue();
    });
  }

  /**
   * Leaves with the next other frame of the line, or after a moment. For what everybody gets at each turn of anybody:
   * written at once, it would hold up the answer itself.
   */
  overview(line: Line, frame: string): void {
    if (!this.#corked.has(line) && !this.#waiting.has(line)) {
      this.#cork(line);
      this.#waiting.add(line);
    }
    this.#write(line, frame);
    this.#timer ??= setTimeout(() => this.flush(), OVERVIEW_MS).unref();
  }

  /** Writes everything that waits. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const line of this.#waiting) this.#corked.add(line);
    this.#waiting.clear();
    this.#flushDue();
  }

  #flushDue(): void {
    for (const { connection } of this.#corked) connection.uncork();
    this.#corked.clear();
    this.#limitAll();
  }

  #put(line: Line, frame: string): void {
    if (!this.#corked.has(line)) {
      if (!this.#waiting.delete(line)) this.#cork(line);
      this.#corked.add(line);
    }
    this.#write(line, frame);
  }

  #cork(line: Line): void {
    // Only what it has had the time to read counts against it.
    if (this.#unread(line) > UNREAD.one) line.socket.terminate();
    line.connection.cork();
  }

  #write(line: Line, frame: string): void {
    this.#behind.set(line, (this.#behind.get(line) ?? 0) + 1);
    line.socket.send(frame);
  }

  #unread(line: Line): number {
    const { readyState, bufferedAmount } = line.socket;
    if (readyState === WebSocket.OPEN && bufferedAmount > 0) {
      return bufferedAmount + (this.#behind.get(line) ?? 0) * FRAME_BYTES;
    }
    this.#behind.delete(line);
    return 0;
  }

  /** Each may be within its own limit. Those with the most go first. */
  #limitAll(): void {
    const waiting = Array.from(this.#behind.keys(), (line) => ({
      socket: line.socket,
      bytes: this.#unread(line),
    }));
    let all = waiting.reduce((sum, { bytes }) => sum + bytes, 0);
    for (const { socket, bytes } of waiting.sort((a, b) => b.bytes - a.bytes)) {
      if (all <= UNREAD.all) return;
      socket.terminate();
      all -= bytes;
    }
  }
}
