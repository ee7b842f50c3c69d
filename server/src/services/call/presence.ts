import type { WebSocket } from 'ws';

/** How long an answer of the client proves that it is there. */
const JUST_MS = 2000;

/**
 * Whether the client of a call is still there. After a change of network, the socket of a client that is gone stays
 * open for a while, and all that is said in this time is lost.
 */
export class Presence {
  readonly #socket: WebSocket;
  #answeredAt = Number.NEGATIVE_INFINITY;
  #asked = 0;
  /** By the number of the ping, in their order. */
  readonly #waiting = new Map<number, (isThere: boolean) => void>();
  /** Whether the client was there when the call ended; null while the call lasts. */
  #wasThere: boolean | null = null;

  constructor(socket: WebSocket) {
    this.#socket = socket;
    socket.on('pong', (data) => {
      this.#answeredAt = performance.now();
      this.#settle(Number(data.toString()), true);
    });
  }

  hasJustAnswered(): boolean {
    return performance.now() - this.#answeredAt < JUST_MS;
  }

  /** Calls back once the client has received everything that was sent so far, or when the call has ended before. */
  ask(callback: (isThere: boolean) => void): void {
    if (this.#wasThere !== null) {
      callback(this.#wasThere);
      return;
    }
    this.#asked++;
    this.#waiting.set(this.#asked, callback);
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.ping(String(this.#asked));
  }

  end(wasThere: boolean): void {
    this.#wasThere = wasThere;
    this.#settle(this.#asked, wasThere);
  }

  /** Answers the callbacks up to this ping. A client may answer only the latest one. */
  #settle(asked: number, isThere: boolean): void {
    for (const [number, callback] of this.#waiting) {
      if (number > asked) return;
      this.#waiting.delete(number);
      callback(isThere);
    }
  }
}
