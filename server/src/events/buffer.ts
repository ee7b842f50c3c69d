import { randomBytes } from 'node:crypto';
import type { Numbered, ServerEvent, ServerEventType } from '@norv/shared/events';

/** Events that get a number but are never replayed: whoever missed them fetches the outcome, or it has passed. */
const TRANSIENT: ReadonlySet<ServerEventType> = new Set<ServerEventType>([
  'message.delta',
  'message.activity',
  'chat.typing',
  'artifact.data',
  'artifact.activity',
  'artifact.summary',
  'artifact.trigger',
  'artifact.push',
]);

/** Numbers the daemon's events and keeps the last ones for clients that were away. */
export class EventBuffer {
  /** Changes at every start: numbers of another process mean nothing here. */
  readonly boot = randomBytes(6).toString('base64url');
  readonly #size: number;
  readonly #ring: Numbered[] = [];
  #seq = 0;
  #droppedUntil = 0;

  constructor(size = 2000) {
    this.#size = size;
  }

  /** The last number given; 0 before the first event. */
  get current(): number {
    return this.#seq;
  }

  record<E extends ServerEvent>(event: E): Numbered<E> {
    this.#seq += 1;
    const numbered = { seq: this.#seq, event };
    if (TRANSIENT.has(event.type)) return numbered;
    this.#ring.push(numbered);
    if (this.#ring.length > this.#size) this.#droppedUntil = this.#ring.shift()?.seq ?? 0;
    return numbered;
  }

  /** The kept events after a number; null when they can't be replayed and the client must load everything. */
  since(since: number, boot?: string | null): Numbered[] | null {
    if (!Number.isInteger(since) || since < 0) return null;
    if (boot && boot !== this.boot) return null;
    if (since > this.#seq || since < this.#droppedUntil) return null;
    return this.#ring.filter((numbered) => numbered.seq > since);
  }
}
