import { errorText } from '@norv/shared/errors';

/** The longest that a task from outside works without a break. */
export const EXTERNAL_RUN_MAX_MS = 900_000;

/** The longest that one of its tool calls takes: it never waits for people. */
export const EXTERNAL_TOOL_TIMEOUT_MS = 120_000;

/** The least that a run starts with beside others: with a crumb its harness would stop at once. */
const MIN_SHARE_EUR = 1;

/** How long a woken run has to say that it still wants to start. */
const WAKE_GRACE_MS = 500;

/** How long it may then get ready, with its computer, the project's files and what it remembers. */
const PREPARE_MS = 120_000;

interface Waiter {
  /** Counts up in the order of arrival. */
  place: number;
  /** Starts the run again. */
  retry: () => void;
}

/**
 * Shares what is left of the month among runs from outside, which strangers cause as often as they like: together
 * they never spend more than that. Who finds too little waits in a line. A run's key is both its share and its place;
 * after a restart nobody has either.
 *
 * `wouldWait` comes first, before anything is prepared, and `reserve` right before the harness starts. Who has to wait
 * after either calls `whenFree`. Who needn't ends with `release`, whatever became of the run.
 */
export class ExternalBudget {
  readonly #remaining: () => number;
  readonly #shares = new Map<string, number>();
  /** The waiting runs, sorted by place. */
  #line = new Map<string, Waiter>();
  /**
   * Runs whose turn ended while they were still preparing. The line moves on without them, but they may pass it
   * when they are ready. Otherwise two slow runs would each find the other ahead, for ever.
   */
  readonly #late = new Map<string, Waiter>();
  #lastPlace = 0;
  /** Whose turn it is. Nobody else is woken until it has its share or gives up. */
  #turn: { key: string; preparing: boolean; timer: NodeJS.Timeout } | null = null;
  #movesOn = false;

  /** `remaining`: euros left of the month, infinite while there is no limit. */
  constructor(remaining: () => number) {
    this.#remaining = remaining;
  }

  /** How many runs have a share. */
  get held(): number {
    return this.#shares.size;
  }

  get waiting(): number {
    return this.#line.size;
  }

  /**
   * The euros that this run may cost; null: it has to wait. Without a limit they are infinite, and at the limit zero
   * or less, as for every run.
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
    // A turn that is repeated on another harness keeps what it has, and doesn't queue for it.
    const share = own === undefined ? Math.min(free, Math.max(free / 2, MIN_SHARE_EUR)) : Math.min(own, free);
    if (tooLittle(others, share) || (own === undefined && this.#isBehind(key))) {
      this.#shares.delete(key);
      this.#returnToLine(key);
      this.#endTurn(key);
      this.#moveOn();
      return null;
    }
    this.#shares.set(key, share);
    this.#leave(key);
    return share;
  }

  /** Whether `reserve` would make the run wait now. A woken run that needn't has time to get ready from here on. */
  wouldWait(key: string): boolean {
    const left = this.#remaining();
    const others = this.#heldBeside(key);
    const waits =
      isShared(left) && !this.#shares.has(key) && (this.#isBehind(key) || tooLittle(others, left - others));
    if (this.#turn?.key !== key) return waits;

    if (waits) {
      // Somebody spent the money meanwhile. The run keeps its place.
      this.#endTurn(key);
    } else if (!isShared(left)) {
      // There is no share to come back for.
      this.#leave(key);
    } else if (!this.#turn.preparing) {
      this.#giveTurn(key, PREPARE_MS, true);
    }
    return waits;
  }

  /** The run's costs are booked, or it never came to its start. */
  release(key: string): void {
    const held = this.#shares.delete(key);
    this.#late.delete(key);
    if (!held && this.#turn?.key === key && this.#turn.preparing) this.#leave(key);
    else this.#moveOn();
  }

  /** Calls `retry` when it is this run's turn. A run that waits already keeps its place. */
  whenFree(key: string, retry: () => void): void {
    this.#returnToLine(key);
    this.#line.set(key, { place: this.#line.get(key)?.place ?? ++this.#lastPlace, retry });
    this.#moveOn();
  }

  /** The run no longer wants to start. */
  forget(key: string): void {
    this.#leave(key);
  }

  /** The limit was changed. */
  changed(): void {
    this.#moveOn();
  }

  #heldBeside(key: string | null): number {
    let sum = 0;
    for (const [other, eur] of this.#shares) if (other !== key) sum += eur;
    return sum;
  }

  /** A run that is not in the line is behind all that are, unless it has had its turn. */
  #isBehind(key: string): boolean {
    if (this.#turn?.key === key || this.#late.has(key)) return false;
    const [first = key] = this.#line.keys();
    return first !== key;
  }

  /** Gives a late run that has to wait again its old place back. */
  #returnToLine(key: string): void {
    const waiter = this.#late.get(key);
    if (!waiter) return;
    this.#late.delete(key);
    this.#line.set(key, waiter);
    this.#line = new Map([...this.#line].sort(([, a], [, b]) => a.place - b.place));
  }

  #leave(key: string): void {
    this.#late.delete(key);
    this.#line.delete(key);
    this.#endTurn(key);
    this.#moveOn();
  }

  #giveTurn(key: string, ms: number, preparing: boolean): void {
    clearTimeout(this.#turn?.timer);
    const expire = () => {
      const waiter = this.#line.get(key);
      this.#leave(key);
      if (preparing && waiter) this.#late.set(key, waiter);
    };
    this.#turn = { key, preparing, timer: setTimeout(expire, ms).unref() };
  }

  #endTurn(key: string): void {
    if (this.#turn?.key !== key) return;
    clearTimeout(this.#turn.timer);
    this.#turn = null;
  }

  /** Once for all that is given back in one go. */
  #moveOn(): void {
    if (this.#movesOn) return;
    this.#movesOn = true;
    queueMicrotask(() => {
      this.#movesOn = false;
      this.#wakeNext();
    });
  }

  #wakeNext(): void {
    const [next] = this.#line;
    if (this.#turn || !next) return;
    const left = this.#remaining();
    if (left <= 0) {
      // Each of them finds the limit reached, and says so.
      const waiters = [...this.#line.values()];
      this.#line.clear();
      for (const { retry } of waiters) callBack(retry);
      return;
    }
    const held = this.#heldBeside(null);
    if (tooLittle(held, left - held)) return;
    const [key, { retry }] = next;
    this.#giveTurn(key, WAKE_GRACE_MS, false);
    callBack(retry);
  }
}

/** Without a limit there is nothing to share, and at the limit nothing is left to. */
function isShared(left: number): boolean {
  return left > 0 && Number.isFinite(left);
}

/** A run that is alone takes whatever is left. */
function tooLittle(others: number, eur: number): boolean {
  return others > 0 && eur < MIN_SHARE_EUR;
}

function callBack(retry: () => void): void {
  try {
    retry();
  } catch (error) {
    const cause = errorText(error);
    console.warn('[norvd] Lauf von außen: erneuter Start nach Freigabe gescheitert —', cause);
  }
}
