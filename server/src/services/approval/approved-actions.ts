import type { ActionOutcome } from '@norv/shared/records/approval';
import type { RunEvent } from '#runtime/adapter.ts';

export interface ApprovedAction {
  /** The agent only announces the action, and carries it out with its next call. */
  isAnnounced: boolean;
  /** Aborts when the run is stopped, which can be a moment before its harness ends. */
  stop: AbortSignal | undefined;
  /** Called when the agent gets the answer. */
  onAnswer(outcome: ActionOutcome): void;
  /** Called if the run ends while the daemon still carries the action out. `onEnd` follows with the outcome. */
  onRunEnd(): void;
  /**
   * Called once. The outcome is null if the run went on to its end, so that the agent could tell it. `isTold` is false if
   * the agent has not got the answer.
   */
  onEnd(outcome: ActionOutcome | null, isTold: boolean): void;
  /** Called instead of `onEnd` if the action was certainly not carried out, and can be repeated now or after a sign-in. */
  onGivenBack(when: 'now' | 'after-sign-in'): void;
}

interface Followed {
  action: ApprovedAction;
  /**
   * The harness's call that carries the action out. While `isPlanned`, the call that has announced it. Null if the daemon
   * carries it out.
   */
  callId: string | null;
  isPlanned: boolean;
  hasFailed: boolean;
  outcome: ActionOutcome | null;
  /**
   * Whether the harness has gone on since the answer, and so has received it. A closed laptop counts as connected for a
   * while, but receives nothing.
   */
  isAnswerRead: boolean;
}

/** The events after which the agent has the answers of its earlier calls. */
const GOES_ON: ReadonlySet<RunEvent['type']> = new Set(['toolEnd', 'tool', 'text', 'thinking']);

/** Follows the approved actions of a run until its end. */
export class ApprovedActions {
  #followed: Followed[] = [];

  /** Call when an action begins. `callId` is null if the daemon carries it out, and has to call `answered`. */
  begun(action: ApprovedAction, callId: string | null): void {
    const isPlanned = callId !== null && action.isAnnounced;
    this.#followed.push({ action, callId, isPlanned, hasFailed: false, outcome: null, isAnswerRead: false });
  }

  /** The outcome is null if only the answer says it. */
  answered(action: ApprovedAction, outcome: ActionOutcome | null, isTold: boolean): void {
    const entry = this.#followed.find((followed) => followed.action === action);
    const isRunning = entry && isTold && !action.stop?.aborted;
    if (isRunning && outcome) {
      action.onAnswer(outcome);
      entry.outcome = outcome;
      return;
    }
    this.#followed = this.#followed.filter((followed) => followed !== entry);
    if (isRunning) action.onEnd(null, true);
    else action.onEnd(outcome ?? 'unknown', false);
  }

  /** Call instead of `answered` if the action was certainly not carried out. */
  givenBack(action: ApprovedAction, when: 'now' | 'after-sign-in'): void {
    this.#followed = this.#followed.filter((followed) => followed.action !== action);
    action.onGivenBack(when);
  }

  /** Call with each event of the harness. */
  event(event: RunEvent): void {
    if (this.#followed.length > 0) this.#followed = this.#followed.filter((entry) => goesOn(entry, event));
  }
}

/** Notes what the event says about the action. Returns false when nothing more can be learned of it. */
function goesOn(entry: Followed, event: RunEvent): boolean {
  const { action, callId, isPlanned, hasFailed, outcome } = entry;
  if (outcome !== null && GOES_ON.has(event.type)) entry.isAnswerRead = true;
  switch (event.type) {
    case 'toolEnd':
      if (event.id !== callId || isPlanned) return true;
      if (!event.isError) return noteAnswer(entry, 'done');
      // A stop also ends the call with an error, although the action may have been carried out.
      entry.hasFailed = true;
      return true;
    case 'tool':
      if (isPlanned && event.id && event.id !== callId) {
        entry.callId = event.id;
        entry.isPlanned = false;
      }
      return !hasFailed || noteAnswer(entry, 'failed');
    case 'text':
    case 'thinking':
      return !hasFailed || noteAnswer(entry, 'failed');
    case 'done':
    case 'error':
      if (callId === null && outcome === null) action.onRunEnd();
      else if (event.type === 'done' && !action.stop?.aborted) action.onEnd(null, true);
      else action.onEnd(outcome ?? 'unknown', entry.isAnswerRead);
      return false;
    default:
      return true;
  }
}

function noteAnswer(entry: Followed, outcome: ActionOutcome): boolean {
  const { action } = entry;
  if (action.isAnnounced) {
    // A click that has worked does not show that the order was placed, for example. The agent sees it on the page.
    action.onEnd(null, true);
    return false;
  }
  action.onAnswer(outcome);
  entry.outcome = outcome;
  entry.isAnswerRead = true;
  entry.hasFailed = false;
  return true;
}
