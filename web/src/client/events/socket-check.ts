const ANSWER_MS = 3000;
/** On a slow line, the answer may wait behind data that the page is loading after a reconnect. */
const LATEST_ANSWER_MS = 24_000;

/**
 * Finds out whether a socket still works. After a sleep or a change of network, a dead one seems open for minutes, and
 * the page would miss all events.
 */
export class SocketCheck {
  readonly #onSilent: () => void;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #answerMs = ANSWER_MS;
  #asked = 0;

  constructor(onSilent: () => void) {
    this.#onSilent = onSilent;
  }

  /** Asks the daemon for an answer. Calls `onSilent` if nothing at all arrives in time. */
  ask(socket: WebSocket): void {
    if (this.#timer !== undefined) return;
    socket.send(JSON.stringify({ type: 'ping' }));
    this.#asked = Date.now();
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      // Without longer waits, a line that is slower than this would be replaced again and again.
      this.#answerMs = Math.min(2 * this.#answerMs, LATEST_ANSWER_MS);
      this.#onSilent();
    }, this.#answerMs);
  }

  /** Call when a socket has opened. After a silence, the question measures how long answers take now. */
  opened(socket: WebSocket): void {
    if (this.#answerMs > ANSWER_MS) this.ask(socket);
  }

  /** Call for everything that arrives. */
  heard({ type }: { type: string }): void {
    this.stop();
    if (type !== 'pong') return;
    // On an overloaded line, the next answer takes as long. A replaced socket also ends the uploads under way.
    const usualMs = 2 * (Date.now() - this.#asked);
    this.#answerMs = Math.min(Math.max(ANSWER_MS, usualMs), LATEST_ANSWER_MS);
  }

  /** Call when the socket has closed. */
  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
