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

/** How much text the kept events may hold, in UTF-16 code units. A single message can bring four million. */
const TEXT_MAX = 16_000_000;

/** Numbers the daemon's events and keeps the last ones for clients that were away. */
export class EventBuffer {
  /** Changes at every start: numbers of another process mean nothing here. */
  readonly boot = randomBytes(6).toString('base64url');
  readonly #size: number;
  readonly #ring: { numbered: Numbered; text: number }[] = [];
  #text = 0;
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

  /** The kept events after a number; null when they can't be replayed and the client must load everything. */
  since(since: number, boot?: string | null): Numbered[] | null {
    if (!Number.isInteger(since) || since < 0) return null;
    if (boot && boot !== this.boot) return null;
    if (since > this.#seq || since < this.#droppedUntil) return null;
    return this.#ring.map(({ numbered }) => numbered).filter(({ seq }) => seq > since);
  }
}

/** The length of all texts in a value. */
function textIn(value: unknown): number {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 0;
  return Object.values(value).reduce((sum: number, inner) => sum + textIn(inner), 0);
}
