import { LATE_ATTEMPT, NO_ANSWER_STATUS, type WishMark } from '@norv/shared/wishes';
import { askDaemon, dropDeadConnections } from '../dead-connections.ts';
import { NO_ANSWER, RequestError } from '../http.ts';
import { getAppState, subscribeAppState } from '../store.ts';

/** How long to wait for an answer at first. On a slow line, or when the daemon needs longer, later attempts wait longer. */
const FIRST_ANSWER_MS = 5000;
const LAST_ANSWER_MS = 60_000;
/** The pauses before the next attempt, for example while the daemon restarts. */
const FIRST_PAUSE_MS = 1000;
const LAST_PAUSE_MS = 10_000;

/** The place of a request without an answer among the others. */
interface Place {
  kind: Kind;
  order: number;
  isLate: boolean;
  /** Whether an attempt is on its way. */
  isSent: boolean;
  /** Resolves when later requests may be sent, or when the attempt has failed. */
  turn: Promise<void>;
  endTurn: () => void;
}
const unanswered = new Set<Place>();

/** How far the daemon's clock is ahead of this one. Learned when the daemon refuses an attempt as late. */
let clockAheadMs = 0;

/**
 * - `stop` goes first, because it also means what was wanted before it.
 * - `message` to a chat goes before the approvals that wait for a connection, because it may take one back.
 */
type Kind = 'stop' | 'message' | 'approval' | 'other';

export interface Repeated {
  id: string;
  /** When the person wanted it, in epoch milliseconds. */
  wanted: number;
  kind: Kind;
  /**
   * Whether the person may take the request back. Each attempt then leaves only after the daemon has answered a harmless
   * question, because a connection that stands still could deliver an attempt that was taken back meanwhile.
   */
  isRevocable: boolean;
  /** Ends the attempts. */
  signal: AbortSignal;
  /**
   * Called before each attempt with the time until which it can reach the daemon, with 0 while the daemon is only asked
   * whether it answers, and with null when an attempt has failed: until the next one, nothing is on its way.
   */
  onAttempt?: (until: number | null) => void;
}

/**
 * Repeats a request until the daemon has answered, and returns its answer. The attempts have one id, so the daemon carries
 * it out once. Rejects if the daemon refuses it, with an error of `send` itself, or with the reason of `signal`.
 *
 * Requests arrive in the order in which the person wanted them. Only stops go first, and messages go before the
 * approvals that haven't been sent: the agent reads "Halt!" before it uses the approval.
 */
export async function untilAnswered<T>(
  { id, wanted, kind, isRevocable, signal, onAttempt }: Repeated,
  send: (mark: WishMark, signal: AbortSignal) => Promise<T>,
): Promise<T> {
  let answerMs = FIRST_ANSWER_MS;
  let place = takePlace(kind, wanted, signal, false);
  for (;;) {
    for (;;) {
      signal.throwIfAborted();
      place.order = orderOf(kind, wanted);
      const earlier = findEarlier(place);
      if (earlier.length === 0) break;
      if (earlier.some(({ isLate }) => isLate)) onAttempt?.(null);
      await Promise.all(earlier.map(({ turn }) => turn));
    }
    // Later requests don't wait for the whole answer, because the daemon may need minutes for it.
    if (answerMs > FIRST_ANSWER_MS) setTimeout(place.endTurn, FIRST_ANSWER_MS);
    const now = Date.now();
    const overdue = new AbortController();
    const timer = setTimeout(() => overdue.abort(), answerMs);
    const ended = AbortSignal.any([signal, overdue.signal]);
    let isNextAtOnce = false;
    try {
      if (isRevocable) {
        onAttempt?.(0);
        await askDaemon(ended);
        ended.throwIfAborted();
        // The person may have written a message meanwhile.
        isNextAtOnce = findEarlier(place).length > 0;
      }
      if (!isNextAtOnce) {
        place.isSent = true;
        onAttempt?.(now + answerMs);
        const mark = { id, until: now + clockAheadMs + answerMs, age: now - wanted };
        const answer = await send(mark, ended);
        // A sign-in page between browser and daemon answers successfully, too, but not with data.
        if (Object.keys(Object(answer)).length > 0) return answer;
      }
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof RequestError && error.status === LATE_ATTEMPT && error.daemonTime) {
        clockAheadMs = error.daemonTime - Date.now();
        answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
        isNextAtOnce = true;
      } else if (!isMissingAnswer(error) && !overdue.signal.aborted) throw error;
    } finally {
      clearTimeout(timer);
      place.endTurn();
    }
    place = takePlace(kind, wanted, signal, true);
    if (isNextAtOnce) continue;
    if (overdue.signal.aborted) answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
    onAttempt?.(null);
    await untilDaemonAnswers(signal);
  }
}

function orderOf(kind: Kind, wanted: number): number {
  if (kind === 'stop') return 0;
  if (kind !== 'message') return wanted;
  const approvals = [...unanswered].filter((one) => one.kind === 'approval' && !one.isSent);
  return Math.min(wanted, ...approvals.map(({ order }) => order - 0.5));
}

function findEarlier({ order }: Place): Place[] {
  return [...unanswered].filter((one) => one.order < order);
}

/** Lets later requests wait for this one, until `signal` or `endTurn` ends that. */
function takePlace(kind: Kind, wanted: number, signal: AbortSignal, isLate: boolean): Place {
  let endTurn = () => {};
  const turn = new Promise<void>((resolve) => {
    endTurn = () => {
      unanswered.delete(place);
      resolve();
    };
  });
  const place = { kind, order: orderOf(kind, wanted), isLate, isSent: false, turn, endTurn };
  unanswered.add(place);
  if (signal.aborted) endTurn();
  signal.addEventListener('abort', endTurn);
  return place;
}

/** How long an upload may take on a new connection before another change of connection ends it. */
const FIRST_UPLOAD_MS = 10_000;

/**
 * Repeats an upload until the daemon has answered. That may take minutes on a slow line, so an attempt only ends when the
 * event socket had to connect again, which means that the old connections are dead. `onWaiting` learns whether the upload
 * waits for a connection. Rejects as `untilAnswered` does.
 */
export async function untilUploaded<T>(
  signal: AbortSignal,
  onWaiting: (isWaiting: boolean) => void,
  send: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  for (let shortestMs = FIRST_UPLOAD_MS; ; shortestMs *= 2) {
    signal.throwIfAborted();
    const { reconnects } = getAppState();
    const began = Date.now();
    const broken = new AbortController();
    const watch = setInterval(() => {
      if (getAppState().reconnects !== reconnects && Date.now() - began > shortestMs) broken.abort();
    }, 1000);
    try {
      return await send(AbortSignal.any([signal, broken.signal]));
    } catch (error) {
      signal.throwIfAborted();
      if (!isMissingAnswer(error) && !broken.signal.aborted) throw error;
    } finally {
      clearInterval(watch);
    }
    onWaiting(true);
    await untilDaemonAnswers(signal);
    onWaiting(false);
  }
}

function isMissingAnswer(error: unknown): boolean {
  if (error instanceof RequestError) return NO_ANSWER_STATUS.includes(error.status);
  return error instanceof Error && error.message === NO_ANSWER;
}

/** Resolves when the daemon can be reached again. Meanwhile, no attempt is on its way. */
async function untilDaemonAnswers(signal: AbortSignal): Promise<void> {
  for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(2 * pauseMs, LAST_PAUSE_MS)) {
    await pauseUntilConnected(pauseMs, signal);
    if (await dropDeadConnections()) return;
  }
}

/** Waits, but no longer than until the event socket has connected again. */
function pauseUntilConnected(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const { reconnects } = getAppState();
    const end = () => {
      clearTimeout(timer);
      unsubscribe();
      signal.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    const unsubscribe = subscribeAppState(() => {
      if (getAppState().reconnects !== reconnects) end();
    });
    signal.addEventListener('abort', end);
  });
}
