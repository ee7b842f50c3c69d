/**
 * Wishes: what a person wants at once, such as a decision on a card or a stop. The page repeats such a request until it
 * has an answer, also after hours without a connection.
 *
 * Each attempt carries the same id, and does something only once. An attempt that was held up on its way is refused, so
 * that the page can rely on it: once the time of an attempt is over, the person may change their mind.
 */

import { fields } from '@norv/shared/json';
import { LATE_ATTEMPT, NO_ANSWER_STATUS, type WishMark } from '@norv/shared/wishes';
import { HttpError } from '#base/http-error.ts';
import { field } from './body.ts';

/** How many answers are kept for repeated attempts, and how many times of last wishes. */
const KEPT = 500;
const ID_MAX = 64;

/** Refuses an attempt that has arrived too late. The page learns the daemon's time from the answer, and tries again. */
export class LateAttempt extends HttpError {
  constructor() {
    super(LATE_ATTEMPT, 'Die Verbindung war unterbrochen.');
  }
}

export class Wishes {
  readonly #answers = new Map<string, Promise<unknown>>();

  /**
   * Calls `handle`, or returns its earlier answer if the request repeats a wish. A refused or failed attempt has changed
   * nothing, so the next one is handled anew. Throws `LateAttempt`.
   */
  answer(sender: string, body: unknown, handle: () => unknown): unknown {
    const wish = wishOf(body);
    if (!wish) return handle();
    const key = `${sender} ${wish.id}`;
    const earlier = this.#answers.get(key);
    if (earlier) return earlier;
    if (Date.now() > wish.until) throw new LateAttempt();
    // The handler starts before this function returns, because nothing may happen between its checks and its writes.
    const answer = (async () => {
      try {
        return await handle();
      } catch (error) {
        throw asRefusal(error);
      }
    })();
    this.#answers.set(key, answer);
    answer.catch(() => this.#answers.delete(key));
    const [oldest] = this.#answers.keys();
    if (this.#answers.size > KEPT && oldest !== undefined) this.#answers.delete(oldest);
    return answer;
  }
}

/** Wishes count in the order in which people had them. Those that were less than this apart count as they arrive. */
const APART_MS = 10_000;

/**
 * The time of the last wish about each task or round, on any device. A phone may deliver an older wish after hours,
 * which must not undo what was chosen on a laptop since.
 */
export class LastWishes {
  readonly #wanted = new Map<string, number>();

  /** Throws 409 if somebody has chosen anew since the wish in `body`. Call right before carrying the wish out. */
  mustBeLast(id: string, body: unknown): void {
    const wanted = Date.now() - wishAge(body);
    const last = this.#wanted.get(id) ?? 0;
    if (wanted + APART_MS < last) {
      throw new HttpError(
        409,
        'Das kam zu spät an: Inzwischen wurde schon neu entschieden, wie es weitergeht.',
      );
    }
    this.#wanted.set(id, Math.max(wanted, last));
    const [oldest] = this.#wanted.keys();
    if (this.#wanted.size > KEPT && oldest !== undefined) this.#wanted.delete(oldest);
  }
}

/** Gives a failure of the daemon's own a status that the page doesn't take for a missing answer. */
function asRefusal(error: unknown): unknown {
  const isOwn = error instanceof HttpError && NO_ANSWER_STATUS.includes(error.status);
  return isOwn ? new HttpError(424, error.message) : error;
}

/** How many milliseconds ago the person wanted this. Zero for requests that are no wishes. */
export function wishAge(body: unknown): number {
  return Math.max(0, wishOf(body)?.age ?? 0);
}

function wishOf(body: unknown): WishMark | null {
  const { id, until, age } = fields(field(body, 'wish'));
  if (typeof id !== 'string' || id.length > ID_MAX) return null;
  return typeof until === 'number' && typeof age === 'number' ? { id, until, age } : null;
}
