import { randomBytes } from 'node:crypto';
import type { Numbered, ServerEvent, ServerEventType } from '@norv/shared/events';

/** Events that get a number but are not replayed: clients load the final state instead, or no longer need the event. */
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

/** The maximum text in the kept events, in UTF-16 code units. A single message can have four million. */
const TEXT_MAX = 16_000_000;

/** Numbers the daemon's events and keeps the most recent ones, so that clients can catch up when they reconnect. */
export class EventBuffer {
  /** Identifies this start of the daemon. Event numbers from another start are not comparable. */
  readonly boot = randomBytes(6).toString('base64url');
  readonly #size: number;
  readonly #ring: { numbered: Numbered; text: number }[] = [];
  #text = 0;
  #seq = 0;
  #droppedUntil = 0;

  constructor(size = 2000) {
    this.#size = size;
  }

  /** The number of the latest event; 0 before the first one. */
  get current(): number {
    return this.#seq;
  }

  record<E extends ServerEvent>(event: E): Numbered<E> {
    this.#seq += 1;
    const numbered = { seq: this.#seq, event };
    if (TRANSIENT.has(event.type)) return numbered;
    const text = textIn(event);
    this.#ring.push({ numbered, text });
    this.#text += text;
    while (this.#ring.length > this.#size || this.#text > TEXT_MAX) {
      const oldest = this.#ring.shift();
      if (!oldest) break;
      this.#text -= oldest.text;
      this.#droppedUntil = oldest.numbered.seq;
    }
    return numbered;
  }

  /** The kept events after the number `since`; null if some are missing and the client must load everything again. */
  since(since: number, boot?: string | null): Numbered[] | null {
    if (!Number.isInteger(since) || since < 0) return null;
    if (boot && boot !== this.boot) return null;
    if (since > this.#seq || since < this.#droppedUntil) return null;
    return this.#ring.map(({ numbered }) => numbered).filter(({ seq }) => seq > since);
  }
}

/** The total length of all strings in a value. */
function textIn(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 0;
  return Object.values(value).reduce((sum: number, inner) => sum + textIn(inner), 0);
}
