import { HttpError } from '#base/http-error.ts';

/** Limits the number of simultaneous fetches of each member. */
export class MemberSlots {
  readonly #max: number;
  readonly #running = new Map<string, number>();

  constructor(max: number) {
    this.#max = max;
  }

  /**
   * Runs the job, or throws if the member has too many running. Without a member, the job belongs to the owner or the
   * system and is not limited.
   */
  async run<T>(member: string | null | undefined, job: () => Promise<T>): Promise<T> {
    if (!member) return job();
    const running = this.running(member);
    if (running >= this.#max) {
      throw new HttpError(429, `Zu viele gleichzeitige Abrufe (höchstens ${this.#max}) — bitte kurz warten.`);
    }
    this.#running.set(member, running + 1);
    try {
      return await job();
    } finally {
      const left = this.running(member) - 1;
      if (left > 0) this.#running.set(member, left);
      else this.#running.delete(member);
    }
  }

  running(member: string): number {
    return this.#running.get(member) ?? 0;
  }
}

/** The limit that all fetches caused by members share. */
export const memberSlots = new MemberSlots(8);
