import { HttpError } from '#base/http-error.ts';

/** Limits how many fetches each member has under way. */
export class MemberSlots {
  readonly #max: number;
  readonly #running = new Map<string, number>();

  constructor(max: number) {
    this.#max = max;
  }

  /** Runs the job, or refuses it when the member has too many. No member is the owner or the system: no limit. */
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

/** Shared by all that members let the daemon fetch. */
export const memberSlots = new MemberSlots(8);
