/** A hybrid logical clock: orders changes of several machines, also when their system clocks differ. */

/** `z` counts the timestamps within one millisecond. */
export interface Hlc {
  ms: number;
  z: number;
  device: string;
}

/** A larger difference between two machines' clocks deserves a warning. */
export const MAX_DRIFT_MS = 2_000;

/** The highest counter that fits into the four digits of the text. */
const COUNTER_MAX = 9_999;

/** The text form of a timestamp. Texts sort in the same order as the timestamps. */
export function hlcText({ ms, z, device }: Hlc): string {
  return `${String(ms).padStart(13, '0')}:${String(z).padStart(4, '0')}:${device}`;
}

/**
 * Throws if the text is no timestamp. The clock must never receive a broken one, because it would spoil all its later
 * timestamps.
 */
export function parseHlc(text: string): Hlc {
  const [, ms, z, device] = /^(\d{13}):(\d{4}):(.*)$/s.exec(text) ?? [];
  if (device === undefined) throw new Error(`Kein Zeitstempel: ${text.slice(0, 60)}`);
  return { ms: Number(ms), z: Number(z), device };
}

export function compareHlc(a: string, b: string): -1 | 0 | 1 {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

/** The clock of one device. Each timestamp is higher than all that the clock has issued or received before. */
export class Clock {
  readonly device: string;
  /** The furthest that another device's timestamp has been ahead of this machine's time. */
  driftMs = 0;
  readonly #now: () => number;
  #last: Hlc;

  constructor(device: string, now: () => number = Date.now) {
    this.device = device;
    this.#now = now;
    this.#last = { ms: 0, z: 0, device };
  }

  /** Returns the timestamp for a change that is made on this device now. */
  tick(): string {
    const now = this.#now();
    const { ms, z } = this.#last;
    return now > ms ? this.#give(now, 0) : this.#give(ms, z + 1);
  }

  /** Takes another device's timestamp into account, and returns a new one above it. */
  receive(remote: string): string {
    const now = this.#now();
    const last = this.#last;
    const other = parseHlc(remote);
    this.driftMs = Math.max(this.driftMs, other.ms - now);
    const ms = Math.max(last.ms, other.ms, now);
    const counters = [last, other].filter((known) => known.ms === ms).map(({ z }) => z + 1);
    return this.#give(ms, Math.max(0, ...counters));
  }

  #give(ms: number, z: number): string {
    const { device } = this;
    this.#last = z > COUNTER_MAX ? { ms: ms + 1, z: 0, device } : { ms, z, device };
    return hlcText(this.#last);
  }
}
