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

/** The requests without an answer. `turn` resolves when later requests may be sent, or when the attempt has failed. */
const unanswered = new Set<{ order: number; isLate: boolean; turn: Promise<void> }>();

/** How far the daemon's clock is ahead of this one. Learned when the daemon refuses an attempt as late. */
let clockAheadMs = 0;

export interface Repeated {
  id: string;
  /** When the person wanted it, in epoch milliseconds. */
  wanted: number;
  /** Whether the request is a stop. It goes first, because it also means what was wanted before it. */
  isStop: boolean;
  /**
   * Whether the person may change their mind. Each attempt then leaves only after the daemon has answered a question.
   * Otherwise, a connection that stands still could deliver the attempt after the person has taken it back.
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
 * Requests arrive in the order in which the person wanted them: a message would close the card whose approval came before
 * it. Only a stop goes first.
 */
export async function untilAnswered<T>(
  { id, wanted, isStop, isRevocable, signal, onAttempt }: Repeated,
  send: (mark: WishMark, signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const order = isStop ? 0 : wanted;
  let answerMs = FIRST_ANSWER_MS;
  let endTurn = waitInOrder(order, signal, false);
  for (;;) {
    for (;;) {
      signal.throwIfAborted();
      const earlier = [...unanswered].filter((one) => one.order < order);
      if (earlier.length === 0) break;
      if (earlier.some(({ isLate }) => isLate)) onAttempt?.(null);
      await Promise.all(earlier.map(({ turn }) => turn));
    }
    // Later requests don't wait for the whole answer, because the daemon may need minutes for it.
    if (answerMs > FIRST_ANSWER_MS) setTimeout(endTurn, FIRST_ANSWER_MS);
    const now = Date.now();
    const overdue = new AbortController();
    const timer = setTimeout(() => overdue.abort(), answerMs);
    const ended = AbortSignal.any([signal, overdue.signal]);
    let wasRefused = false;
    try {
      if (isRevocable) {
        onAttempt?.(0);
        await askDaemon(ended);
        ended.throwIfAborted();
      }
      onAttempt?.(now + answerMs);
      const mark = { id, until: now + clockAheadMs + answerMs, age: now - wanted };
      const answer = await send(mark, ended);
      // A sign-in page between browser and daemon answers successfully, too, but not with data.
      if (Object.keys(Object(answer)).length > 0) return answer;
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof RequestError && error.status === LATE_ATTEMPT && error.daemonTime) {
        clockAheadMs = error.daemonTime - Date.now();
        answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
        wasRefused = true;
      } else if (!isMissingAnswer(error) && !overdue.signal.aborted) throw error;
    } finally {
      clearTimeout(timer);
      endTurn();
    }
    endTurn = waitInOrder(order, signal, true);
    if (wasRefused) continue;
    if (overdue.signal.aborted) answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
    onAttempt?.(null);
    await untilDaemonAnswers(signal);
  }
}

/** Lets later requests wait for this one, until `signal` or the returned function ends that. */
function waitInOrder(order: number, signal: AbortSignal, isLate: boolean): () => void {
  let end = () => {};
  const turn = new Promise<void>((resolve) => {
    end = () => {
      unanswered.delete(entry);
      resolve();
    };
  });
  const entry = { order, isLate, turn };
  unanswered.add(entry);
  if (signal.aborted) end();
  signal.addEventListener('abort', end);
  return end;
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
