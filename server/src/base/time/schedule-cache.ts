import { parseSchedule, type Schedule } from './schedule-language.ts';

const MAX_ENTRIES = 1000;

/** Parses schedules and keeps the results by their text, because every tick asks for the schedules of all records. */
export class ScheduleCache {
  readonly #limits: { minMs?: number };
  readonly #parsed = new Map<string, Schedule | null>();

  constructor(limits: { minMs?: number } = {}) {
    this.#limits = limits;
  }

  /** Returns null if the text is invalid. */
  parse(text: string): Schedule | null {
    const known = this.#parsed.get(text);
    if (known !== undefined) return known;
    if (this.#parsed.size >= MAX_ENTRIES) this.#parsed.clear();
    const schedule = parseSchedule(text, this.#limits);
    this.#parsed.set(text, schedule);
    return schedule;
  }
}
