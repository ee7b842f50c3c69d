import { errorText } from '@norv/shared/errors';

/** The time limit for one run of an external task. */
export const EXTERNAL_RUN_MAX_MS = 900_000;

/** The time limit for one tool call in such a run. Its tool calls never wait for people. */
export const EXTERNAL_TOOL_TIMEOUT_MS = 120_000;

/** The smallest share that a run gets beside other runs. With less, its harness would stop at once. */
const MIN_SHARE_EUR = 1;

/** How long the run whose turn it is has to call `wouldWait` or `reserve` before the turn passes on. */
const WAKE_GRACE_MS = 500;

/** How long the run may then prepare its computer, project files and memories before it must call `reserve`. */
const PREPARE_MS = 120_000;

interface Waiter {
  /** A number that grows with each arrival. */
  place: number;
  /** Starts the run again. Called when it is the run's turn. */
  retry: () => void;
}

/**
 * Divides the remaining monthly budget among external runs, because outsiders can trigger any number of them. Together
 * they never spend more than the remaining budget. A run that finds too little left waits in a queue. The run's key
 * identifies its share and its place in the queue. Both are kept in memory only and lost on restart.
 *
 * Call `wouldWait` before preparing a run and `reserve` right before its harness starts. If either makes the run wait,
 * call `whenFree`. Otherwise call `release` at the end, no matter how the run went.
 */
export class ExternalBudget {
  readonly #remaining: () => number;
  readonly #shares = new Map<string, number>();
  /** The waiting runs, in the order of their places. */
  #queue = new Map<string, Waiter>();
  /**
   * Runs whose turn timed out while they were preparing. The queue continues without them, but `reserve` lets them pass
   * it once they are ready. Otherwise two slow runs would block each other for ever.
   */
  readonly #missedTurn = new Map<string, Waiter>();
  #lastPlace = 0;
  /** The run whose turn it is. No other run is woken until it has reserved its share or given up. */
  #current: { key: string; preparing: boolean; timer: NodeJS.Timeout } | null = null;
  #isNextScheduled = false;

  /** `remaining` returns the euros left this month; infinite if there is no limit. */
  constructor(remaining: () => number) {
    this.#remaining = remaining;
  }

  /** The number of runs that hold a share. */
  get held(): number {
    return this.#shares.size;
  }

  get waiting(): number {
    return this.#queue.size;
  }

  /** Whether the run has asked for a share and waits for it. */
  isWaiting(key: string): boolean {
    return this.#queue.has(key) || this.#missedTurn.has(key);
  }

  /**
   * Reserves a share and returns the euros that the run may spend; null if it has to wait. The result is infinite
   * without a limit, and zero or less once the limit is reached.
   */
  reserve(key: string): number | null {
    const left = this.#remaining();
    if (!isShared(left)) {
      this.#leave(key);
      return left;
    }
    const others = this.#heldBeside(key);
    const free = left - others;
    const own = this.#shares.get(key);
    // A turn that is retried on another harness keeps its share and does not have to wait again.
    const share = own === undefined ? Math.min(free, Math.max(free / 2, MIN_SHARE_EUR)) : Math.min(own, free);
    if (tooLittle(others, share) || (own === undefined && this.#isBehind(key))) {
      this.#shares.delete(key);
      this.#returnToQueue(key);
      this.#endTurn(key);
      this.#scheduleNext();
      return null;
    }
    this.#shares.set(key, share);
    this.#leave(key);
    return share;
  }

  /** Whether `reserve` would make the run wait now. If not and it is the run's turn, the run gets time to prepare. */
  wouldWait(key: string): boolean {
    const left = this.#remaining();
    const others = this.#heldBeside(key);
    const waits =
      isShared(left) && !this.#shares.has(key) && (this.#isBehind(key) || tooLittle(others, left - others));
    if (this.#current?.key !== key) return waits;

    if (waits) {
      // The budget was spent in the meantime. The run keeps its place in the queue.
      this.#endTurn(key);
    } else if (!isShared(left)) {
      // Without shares, the run no longer needs a place in the queue.
      this.#leave(key);
    } else if (!this.#current.preparing) {
      this.#giveTurn(key, PREPARE_MS, true);
    }
    return waits;
  }

  /** Releases the run's share. Call after booking its costs, and also if the run never started. */
  release(key: string): void {
    const held = this.#shares.delete(key);
    this.#missedTurn.delete(key);
    if (!held && this.#current?.key === key && this.#current.preparing) this.#leave(key);
    else this.#scheduleNext();
  }

  /** Queues the run and calls `retry` when it is its turn. A run that is already waiting keeps its place. */
  whenFree(key: string, retry: () => void): void {
    this.#returnToQueue(key);
    this.#queue.set(key, { place: this.#queue.get(key)?.place ?? ++this.#lastPlace, retry });
    this.#scheduleNext();
  }

  /** Removes a run that no longer wants to start from the queue. */
  forget(key: string): void {
    this.#leave(key);
  }

  /** Call after a change of the cost limit. */
  changed(): void {
    this.#scheduleNext();
  }

  #heldBeside(key: string | null): number {
    let sum = 0;
    for (const [other, eur] of this.#shares) if (other !== key) sum += eur;
    return sum;
  }

  /** Whether other runs are first. A run that is not in the queue comes last, unless it has already had its turn. */
  #isBehind(key: string): boolean {
    if (this.#current?.key === key || this.#missedTurn.has(key)) return false;
    const [first = key] = this.#queue.keys();
    return first !== key;
  }

  /** Returns a run whose turn timed out to its old place in the queue. */
  #returnToQueue(key: string): void {
    const waiter = this.#missedTurn.get(key);
    if (!waiter) return;
    this.#missedTurn.delete(key);
    this.#queue.set(key, waiter);
    this.#queue = new Map([...this.#queue].sort(([, a], [, b]) => a.place - b.place));
  }

  #leave(key: string): void {
    this.#missedTurn.delete(key);
    this.#queue.delete(key);
    this.#endTurn(key);
    this.#scheduleNext();
  }

  #giveTurn(key: string, ms: number, preparing: boolean): void {
    clearTimeout(this.#current?.timer);
    const expire = () => {
      const waiter = this.#queue.get(key);
      this.#leave(key);
      if (preparing && waiter) this.#missedTurn.set(key, waiter);
    };
    this.#current = { key, preparing, timer: setTimeout(expire, ms).unref() };
  }

  #endTurn(key: string): void {
    if (this.#current?.key !== key) return;
    clearTimeout(this.#current.timer);
    this.#current = null;
  }

  /** Wakes the next run in a microtask, and only once for several calls in a row. */
  #scheduleNext(): void {
    if (this.#isNextScheduled) return;
    this.#isNextScheduled = true;
    queueMicrotask(() => {
      this.#isNextScheduled = false;
      this.#wakeNext();
    });
  }

  #wakeNext(): void {
    const [next] = this.#queue;
    if (this.#current || !next) return;
    const left = this.#remaining();
    if (left <= 0) {
      // The limit is reached. Start all waiting runs, so that each of them reports that.
      const waiters = [...this.#queue.values()];
      this.#queue.clear();
      for (const { retry } of waiters) callRetry(retry);
      return;
    }
    const held = this.#heldBeside(null);
    if (tooLittle(held, left - held)) return;
    const [key, { retry }] = next;
    this.#giveTurn(key, WAKE_GRACE_MS, false);
    callRetry(retry);
  }
}

/** Whether there is a budget to share: there is a limit, and it has not been reached. */
function isShared(left: number): boolean {
  return left > 0 && Number.isFinite(left);
}

/** Whether a share is too small to start with. A run without others beside it may start with any amount. */
function tooLittle(others: number, eur: number): boolean {
  return others > 0 && eur < MIN_SHARE_EUR;
}

function callRetry(retry: () => void): void {
  try {
    retry();
  } catch (error) {
    const cause = errorText(error);
    console.warn('[norvd] Lauf von außen: erneuter Start nach Freigabe gescheitert —', cause);
  }
}
