/**
 * Wishes: what a person wants at once, such as a decision on a card or a stop. The page repeats such a request until it
 * has an answer, also after hours without a connection.
 *
 * - Each attempt carries the same id, and does something only once. The id is stored in the commit of what the wish
 *   changes (`db/store/wishes.ts`), so a later attempt learns also after a restart that an earlier one has arrived.
 * - An attempt that was held up on its way is refused, so that the page can rely on it: once the time of an attempt is
 *   over, the person may change their mind.
 * - A wish that a newer one about the same work has overtaken changes nothing, and its person reads that
 *   (`services/last-wish.ts`).
 */

import { fields } from '@norv/shared/json';
import { LATE_ATTEMPT, NO_ANSWER_STATUS, type WishMark } from '@norv/shared/wishes';
import type { ActingWish } from '#base/acting-person.ts';
import { HttpError } from '#base/http-error.ts';
import type { Engine } from '#engine/index.ts';
import { acceptedAgent, acceptedTeam } from '#engine/reception/onboarding.ts';
import { missionView } from '#services/missions/index.ts';
import { readMission } from '#services/missions/rows.ts';
import { withLiveCost } from '#services/tasks/status.ts';
import { field } from './body.ts';

const ID_MAX = 64;
/** These routes refuse a decision on a card that was decided before, and say so. */
const DECISIONS = ['/api/messages/:id/approve', '/api/messages/:id/reject', '/api/messages/:id/answer'];

/** Refuses an attempt that has arrived too late. The page learns the daemon's time from the answer, and tries again. */
export class LateAttempt extends HttpError {
  constructor() {
    super(LATE_ATTEMPT, 'Die Verbindung war unterbrochen.');
  }
}

interface WishRequest {
  /** The path of the route, such as `/api/messages/:id/approve`. */
  path: string;
  /** The id of the record in the path, such as that of the message. */
  id: string | undefined;
  user: string;
  body: unknown;
}

export class Wishes {
  readonly #engine: Engine;
  /** The wishes that are being carried out, which can take minutes. */
  readonly #running = new Map<string, Promise<unknown>>();

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /**
   * Calls `handle`, unless an earlier attempt of the same wish has arrived. A refused or failed attempt has changed
   * nothing, so the next one is handled anew. Throws `LateAttempt`.
   */
  answer(request: WishRequest, handle: () => unknown): unknown {
    const wish = wishOf(request.body);
    if (!wish) return handle();
    const key = `${request.user} ${wish.id}`;
    const earlier = this.#running.get(key) ?? this.#earlierAnswer(request, wish);
    if (earlier) return earlier;
    if (!this.#isDecided(request)) assertInTime(request.body);
    // The handler starts before this function returns, because nothing may happen between its checks and its writes. One
    // that waits before its writes calls `assertInTime` again.
    const answer = (async () => {
      try {
        return await handle();
      } catch (error) {
        throw asRefusal(error);
      }
    })();
    this.#running.set(key, answer);
    const ended = () => this.#running.delete(key);
    answer.then(ended, ended);
    return answer;
  }

  /**
   * Whether the card was decided elsewhere meanwhile. The route then refuses a late attempt itself. Otherwise its page
   * would ask the person to decide once more.
   */
  #isDecided({ path, id }: WishRequest): boolean {
    const card = DECISIONS.includes(path) ? this.#engine.store.message(id ?? '')?.card : null;
    return (card?.type === 'approval' || card?.type === 'question') && card.status !== 'open';
  }

  /**
   * The answer to a wish that has arrived before: its record as it is now. Null if the wish has to be carried out.
   * Routes that are missing here do no harm when they are called again: they find the message or round that they have
   * stored, or stop only what began before the wish.
   */
  #earlierAnswer({ path, id, user }: WishRequest, wish: WishMark): unknown {
    const engine = this.#engine;
    const { store } = engine;
    if (id === undefined || !store.hasArrived(id, wish.id)) return null;
    switch (path) {
      case '/api/messages/:id/accept':
        return acceptedAgent(engine, id, user);
      case '/api/messages/:id/accept-team':
        return acceptedTeam(engine, id);
      case '/api/artifacts/:id/actions/:name':
        return { ok: true };
      case '/api/tasks/:id/resume':
      case '/api/tasks/:id/pause':
      case '/api/tasks/:id/cancel':
        return withLiveCost(engine, store.task(id));
      case '/api/groups/:id/resume':
      case '/api/groups/:id/pause':
      case '/api/groups/:id/continue-without-me':
      case '/api/groups/:id/dismiss':
        return store.chat(id);
      case '/api/commitments/:id/cancel':
        return store.commitment(id);
      case '/api/missions/:id/stop': {
        const mission = readMission(store, id);
        return mission && missionView(mission);
      }
      default:
        return path.startsWith('/api/messages/') ? store.message(id) : null;
    }
  }
}

/** Gives a failure of the daemon's own a status that the page doesn't take for a missing answer. */
function asRefusal(error: unknown): unknown {
  const isOwn = error instanceof HttpError && NO_ANSWER_STATUS.includes(error.status);
  return isOwn ? new HttpError(424, error.message) : error;
}

/** Throws `LateAttempt` if the time of the attempt is over, because the person may have changed their mind since. */
export function assertInTime(body: unknown): void {
  const wish = wishOf(body);
  if (wish && Date.now() > wish.until) throw new LateAttempt();
}

/** How many milliseconds ago the person wanted this. Zero for requests that are no wishes. */
export function wishAge(body: unknown): number {
  return Math.max(0, wishOf(body)?.age ?? 0);
}

/** The part of a request that is stored with its changes. A request that is no wish counts as wanted now. */
export function actingWishOf(body: unknown): ActingWish {
  return { id: wishOf(body)?.id ?? '', wanted: Date.now() - wishAge(body) };
}

function wishOf(body: unknown): WishMark | null {
  const { id, until, age } = fields(field(body, 'wish'));
  if (typeof id !== 'string' || id === '' || id.length > ID_MAX) return null;
  return typeof until === 'number' && typeof age === 'number' ? { id, until, age } : null;
}
