import { LATE_ATTEMPT, NO_ANSWER_STATUS, type WishMark } from '@norv/shared/wishes';
import { aborted } from '../aborted.ts';
import { dropDeadConnections } from '../dead-connections.ts';
import { askDaemon, NO_ANSWER, RequestError, withData } from '../http.ts';
import { limited } from '../limited.ts';
import { getAppState, subscribeAppState } from '../store.ts';
import { allTurns, type KeptList, nextChange } from './kept.ts';
import { findEarlier, type Turn } from './order.ts';

/**
 * How long to wait for an answer at first. On a slow line, or when the daemon needs longer, later attempts wait longer.
 */
const FIRST_ANSWER_MS = 5000;
const LAST_ANSWER_MS = 60_000;
/** The pauses before the next attempt, for example while the daemon restarts. */
const FIRST_PAUSE_MS = 1000;
const LAST_PAUSE_MS = 10_000;

/** How far the daemon's clock is ahead of this one. Learned when the daemon refuses an attempt as late. */
let clockAheadMs = 0;

/** Thrown when another window has taken the request over, or another request has taken its place. */
export class Replaced extends Error {}

export interface Repeated extends Pick<Turn, 'kind' | 'wanted' | 'chatId'> {
  id: string;
  /** The list that keeps the request under its id until it is answered. */
  kept: Pick<KeptList<never>, 'isOurs' | 'setTurn'>;
  /**
   * Whether the person may take the request back. Each attempt then leaves only after the daemon has answered a
   * harmless question, because a connection that stands still could deliver an attempt that was taken back meanwhile.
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
 * Repeats a request until the daemon has answered, and returns its answer. The attempts have one id, so the daemon
 * carries the request out once. Rejects if the daemon refuses it, with an error of `send` itself, with the reason of
 * `signal`, or with `Replaced`. The unanswered requests of all windows wait for each other (`findEarlier`).
 */
export async function untilAnswered<T>(
  { id, wanted, kind, chatId, kept, isRevocable, signal, onAttempt }: Repeated,
  send: (mark: WishMark, signal: AbortSignal) => Promise<T>,
): Promise<T> {
  let answerMs = FIRST_ANSWER_MS;
  const turn: Turn = { kind, wanted, chatId, isSent: false, isLate: false };
  const earlierOnes = () => findEarlier(turn, allTurns());
  kept.setTurn(id, turn);
  for (;;) {
    for (;;) {
      signal.throwIfAborted();
      if (!kept.isOurs(id)) throw new Replaced();
      const earlier = earlierOnes();
      if (earlier.length === 0) break;
      if (earlier.some(({ isLate }) => isLate)) onAttempt?.(null);
      await nextChange();
    }
    const now = Date.now();
    const overdue = new AbortController();
    const timers = [setTimeout(() => overdue.abort(), answerMs)];
    // Later requests don't wait for the whole answer, because the daemon may need minutes for it.
    if (answerMs > FIRST_ANSWER_MS) timers.push(setTimeout(() => kept.setTurn(id), FIRST_ANSWER_MS));
    const ended = AbortSignal.any([signal, overdue.signal]);
    let isNextAtOnce = false;
    try {
      if (isRevocable) {
        onAttempt?.(0);
        await askDaemon(ended);
        ended.throwIfAborted();
        // The person may have written a message meanwhile, or decided anew in another window.
        isNextAtOnce = !kept.isOurs(id) || earlierOnes().length > 0;
      }
      if (!isNextAtOnce) {
        kept.setTurn(id, Object.assign(turn, { isSent: true }));
        onAttempt?.(now + answerMs);
        const mark = { id, until: now + clockAheadMs + answerMs, age: now - wanted };
        return await withData(await send(mark, ended));
      }
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof RequestError && error.status === LATE_ATTEMPT && error.daemonTime) {
        clockAheadMs = error.daemonTime - Date.now();
        answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
        isNextAtOnce = true;
      } else if (!isMissingAnswer(error) && !overdue.signal.aborted) throw error;
    } finally {
      for (const timer of timers) clearTimeout(timer);
    }
    kept.setTurn(id, Object.assign(turn, { isSent: false, isLate: true }));
    if (isNextAtOnce) continue;
    if (overdue.signal.aborted) answerMs = Math.min(2 * answerMs, LAST_ANSWER_MS);
    onAttempt?.(null);
    await untilDaemonAnswers(signal, () => kept.isOurs(id));
  }
}

/** How long an upload may take on a new connection before another change of connection ends it. */
const FIRST_UPLOAD_MS = 10_000;
const inTurn = limited(2);

/**
 * Repeats an upload until the daemon has answered. That may take minutes on a slow line, so an attempt only ends when
 * the event socket had to connect again, which means that the old connections are dead. `onWaiting` learns whether the
 * upload waits for a connection. Rejects as `untilAnswered` does.
 */
export async function untilUploaded<T>(
  signal: AbortSignal,
  onWaiting: (isWaiting: boolean) => void,
  send: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  let isWaiting = false;
  const show = (next: boolean) => {
    if (next !== isWaiting) onWaiting(next);
    isWaiting = next;
  };
  for (let shortestMs = FIRST_UPLOAD_MS; ; shortestMs *= 2) {
    signal.throwIfAborted();
    let begun: { ms: number; reconnects: number } | undefined;
    const broken = new AbortController();
    const watch = setInterval(() => {
      const { connected, reconnects } = getAppState();
      // A line that has gone silent does not end the attempt, which may go on afterwards.
      show(!connected);
      if (begun && reconnects !== begun.reconnects && Date.now() - begun.ms > shortestMs) broken.abort();
    }, 1000);
    const upload = async () => {
      signal.throwIfAborted();
      begun = { ms: Date.now(), reconnects: getAppState().reconnects };
      return send(AbortSignal.any([signal, broken.signal]));
    };
    try {
      return await Promise.race([aborted(signal), inTurn(upload)]);
    } catch (error) {
      signal.throwIfAborted();
      if (!isMissingAnswer(error) && !broken.signal.aborted) throw error;
    } finally {
      clearInterval(watch);
    }
    show(true);
    await untilDaemonAnswers(signal);
    show(false);
  }
}

/** Whether a request failed because no answer of the daemon has come. */
export function isMissingAnswer(error: unknown): boolean {
  if (error instanceof RequestError) return NO_ANSWER_STATUS.includes(error.status);
  return error instanceof Error && error.message === NO_ANSWER;
}

/** Resolves when the daemon can be reached again, `signal` has ended the request, or `isWanted` returns false. */
async function untilDaemonAnswers(signal: AbortSignal, isWanted = () => true): Promise<void> {
  for (let pauseMs = FIRST_PAUSE_MS; !signal.aborted; pauseMs = Math.min(2 * pauseMs, LAST_PAUSE_MS)) {
    await pauseUntilConnected(pauseMs, signal);
    if (!isWanted()) return;
    // On an overloaded line, each answer may take longer than the first wait.
    const answerMs = 4 * pauseMs;
    if (await Promise.race([dropDeadConnections(answerMs), pauseUntilConnected(answerMs, signal)])) return;
  }
}

/** Waits, but no longer than until the event socket has connected again. Resolves to whether it has. */
function pauseUntilConnected(ms: number, signal: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    const { reconnects } = getAppState();
    const isConnected = () => getAppState().reconnects !== reconnects;
    const end = () => {
      clearTimeout(timer);
      unsubscribe();
      signal.removeEventListener('abort', end);
      resolve(isConnected());
    };
    const timer = setTimeout(end, ms);
    const unsubscribe = subscribeAppState(() => {
      if (isConnected()) end();
    });
    signal.addEventListener('abort', end);
  });
}
