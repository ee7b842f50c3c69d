/**
 * The passes of rounds in memory. A pass is everything that follows one start of a round, such as a person's message,
 * until the round rests, waits for a person, pauses or is stopped. Its record is in the store (`cycles`).
 *
 * A new pass, a stop, a pause and a continuation each remove or replace the round's `Live` record. Queued steps and
 * posts that end late then hold an outdated one and must change nothing, so test `isCurrent` after every `await`.
 */

import { attempt } from '#db/attempt.ts';
import type { ExternalRun } from '#engine/types.ts';
import type { GroupPostResult, RoundsEngine } from '../types.ts';

/** A planned post. */
export interface Turn {
  agentId: string;
  /** A German sentence that ends the agent's prompt: why it is the agent's turn. */
  reason: string;
  /** The thread that the answer goes to; null is the main history. */
  threadId: string | null;
  /** The messages that planned the turn, the deciding one first. The prompt has them in full length. */
  messageIds: readonly string[];
  /** A person mentioned the agent. Such a turn outlives the pass when somebody writes before it has begun. */
  askedByPerson?: boolean;
  /** Taken over from a replaced pass: its tasks belong to whoever wrote the deciding message. */
  moved?: boolean;
  /** The agent may follow its own post, and the post counts whatever comes of it. */
  again?: boolean;
  /** The lead drives a work round, and may follow its own post. */
  drive?: boolean;
  /** The wake-up that this turn answers. */
  wakeId?: string;
}

/** The work that is left in a pass. */
export interface Plan {
  queue: Turn[];
  /** Turns of the replaced pass. They follow the first speakers that this pass chooses. */
  moved: Turn[];
  /** The person's message on which the speaker rules have to decide before any queued turn. */
  undecided: string | null;
}

/** A running pass. */
export interface Live extends Plan {
  cycleId: string;
  /** The agent whose post is running. */
  speaker: string | null;
  /** The agents that said something in this pass, one entry for each post, the oldest first. */
  spoken: string[];
  /** The message on which the speaker rules decide. */
  lastMessageId: string | null;
  /** Agents that passed or failed on that message, and the error of those that failed. */
  skipped: Set<string>;
  failed: Map<string, string>;
  /** Read `spoken` and `lastMessageId` from the store at the next step: an earlier post may still be running. */
  refresh: boolean;
  pingPongWaived: boolean;
  /** The pass no longer waits for people. */
  askWaived: boolean;
  /** How often in a row the lead passed or failed while driving a work round. */
  drivePasses: number;
  /** The work round was closed during the running post. */
  closing: boolean;
  /** Outsiders may have caused the pass: counts the tasks of its runs. */
  external: ExternalRun | null;
}

/** A pass that begins, or goes on after a rest. */
export function newLive(cycleId: string, values: Partial<Omit<Live, 'cycleId'>>): Live {
  return {
    cycleId,
    queue: [],
    moved: [],
    undecided: null,
    speaker: null,
    spoken: [],
    lastMessageId: null,
    skipped: new Set(),
    failed: new Map(),
    refresh: false,
    pingPongWaived: false,
    askWaived: false,
    drivePasses: 0,
    closing: false,
    external: null,
    ...values,
  };
}

/** The plan of a pass that pauses or waits for a person. */
export interface KeptPlan extends Plan {
  cycleId: string;
}

export interface PendingWake {
  id: string;
  agentId: string;
  onStart?(runId: string): void;
  onDone(result?: GroupPostResult): void;
}

/** All of this is lost at a restart. Keys are chat ids, unless they say otherwise. */
export class Passes {
  readonly live = new Map<string, Live>();
  readonly kept = new Map<string, KeptPlan>();
  /** Ids of passes that no longer wait for people, also after a pause. */
  readonly waived = new Set<string>();
  /** The counters of passes from outside, by pass id. */
  readonly external = new Map<string, ExternalRun>();
  /** Rounds whose agents' sessions were cleared during the running post, which must not bring its own back. */
  readonly sessionsCleared = new Set<string>();
  /** Rounds whose summary is queued or being written. */
  readonly summarizing = new Set<string>();
  readonly #wakes = new Map<string, PendingWake[]>();
  #lastWake = 0;

  newWakeId(): string {
    this.#lastWake += 1;
    return `w${this.#lastWake}`;
  }

  addWake(chatId: string, wake: PendingWake): void {
    this.#wakes.set(chatId, [...(this.#wakes.get(chatId) ?? []), wake]);
  }

  /** Removes a wake-up whose post begins. Whoever takes it calls `onDone`. */
  takeWake(chatId: string, wakeId: string | undefined): PendingWake | null {
    return this.#removeWakes(chatId, ({ id }) => id === wakeId)[0] ?? null;
  }

  /** Tells the pending wake-ups that match that their turns were dropped. */
  dropWakes(chatId: string, matches: (wake: PendingWake) => boolean = () => true): void {
    for (const { onDone } of this.#removeWakes(chatId, matches)) reportWake(() => onDone());
  }

  /** Ends everything in memory for a deleted round, whose wake-ups nobody waits for. */
  forget(chatId: string): void {
    this.live.delete(chatId);
    this.kept.delete(chatId);
    this.#wakes.delete(chatId);
  }

  #removeWakes(chatId: string, matches: (wake: PendingWake) => boolean): PendingWake[] {
    const wakes = this.#wakes.get(chatId) ?? [];
    const removed = wakes.filter(matches);
    if (removed.length === wakes.length) this.#wakes.delete(chatId);
    else if (removed.length > 0)
      this.#wakes.set(
        chatId,
        wakes.filter((wake) => !removed.includes(wake)),
      );
    return removed;
  }
}

/** Calls a callback of a wake-up. Its failure concerns only whoever woke the agent. */
export function reportWake(report: () => void): void {
  attempt('Runde: Weckruf-Abschluss', report);
}

/** Whether the round still runs with this record. */
export function isCurrent(
  { groups, store }: Pick<RoundsEngine, 'groups' | 'store'>,
  chatId: string,
  live: Live,
): boolean {
  return groups.passes.live.get(chatId) === live && !store.chatDeleted(chatId);
}

/** Queues the next step of a pass behind everything that already waits in the round's chat. */
export function schedule(engine: Pick<RoundsEngine, 'enqueue' | 'groups'>, chatId: string, live: Live): void {
  engine.enqueue(chatId, () => engine.groups.step(chatId, live));
}
