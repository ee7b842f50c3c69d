/**
 * Estimates how far the client has played the sound that it was sent. The clock stands still while the client pauses.
 */
export class Playback {
  /** The time at which all sound will have been played, on the clock of `performance.now()`. */
  #endsAt = Number.NEGATIVE_INFINITY;
  #pausedAt: number | null = null;

  /** Adds sound that was just sent. */
  add(ms: number): void {
    this.#endsAt = Math.max(this.#endsAt, this.#now()) + ms;
  }

  pause(): void {
    this.#pausedAt ??= performance.now();
  }

  resume(): void {
    if (this.#pausedAt === null) return;
    this.#endsAt += performance.now() - this.#pausedAt;
    this.#pausedAt = null;
  }

  /** Call when the client has dropped all sound. */
  stop(): void {
    this.#pausedAt = null;
    this.#endsAt = Math.min(this.#endsAt, performance.now());
  }

  /** How much sound the client still has to play. */
  remainingMs(): number {
    return Math.max(0, this.#endsAt - this.#now());
  }

  /** How long the client has been silent, in milliseconds; infinite before the first sound. */
  silentMs(): number {
    return Math.max(0, this.#now() - this.#endsAt);
  }

  #now(): number {
    return this.#pausedAt ?? performance.now();
  }
}
