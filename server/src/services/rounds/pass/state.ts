/**
 * The passes of rounds in memory. A pass is everything that follows one start of a round, such as a person's message,
 * until the round rests, waits for a person, pauses or is stopped. Its record is in the store (`cycles`).
 *
 * A new pass, a stop, a pause and a continuation each remove or replace the round's `Live` record. Queued steps and
 * posts that end late then hold an outdated one and must change nothing, so test `isCurrent` after every `await`.
 */

import { attempt } from '#db/attempt.ts';
import type { ExternalRun } from '#engine/types.ts';
import type { TaskFlags } from '#services/tasks/types.ts';
import type { GroupPostResult, RoundsEngine } from '../types.ts';
import type { Moderation } from './moderator.ts';

/** A planned post. */
export interface Turn {
  agentId: string;
  /** The reason for the turn: a German sentence at the end of the agent's prompt. */
  reason: string;
  /** The thread that the answer goes to; null is the main history. */
  threadId: string | null;
  /** The messages that led to this turn, first the one that it answers. The prompt quotes them in full. */
  messageIds: readonly string[];
  /**
   * The one who asked the agent to speak, unless it was the moderator. Such a turn is moved into the next pass if a new
   * message arrives before it begins.
   */
  askedBy?: 'person' | 'agent' | undefined;
  /** Whether the turn comes from a replaced pass. */
  moved?: boolean;
  /** The replaced pass in which an agent asked for this turn. When it begins, the limits count on from there. */
  after?: Talk | undefined;
  /** The agent may speak twice in a row. The post counts towards the limits even if the agent passes or fails. */
  again?: boolean;
  /** The turn of the lead in a work round, who may speak twice in a row. */
  drive?: boolean;
  /** The wake-up that this turn answers. */
  wakeId?: string;
  /**
   * Set if outsiders may have caused the turn, with the number of tasks that have already come from it. The pass counts as
   * external from the beginning of this turn on, so what people have asked for before keeps their rights.
   */
  external?: ExternalRun | undefined;
  /** On whose word the agent speaks. What it creates belongs to this person, and keeps the limits. */
  flags: TaskFlags;
}

/** A replaced pass whose posts still count towards the limits. */
type Talk = Pick<Live, 'cycleId'> & Partial<Pick<Live, 'spoken' | 'pingPongWaived'>>;

/** The planned turns of a pass. */
export interface Plan {
  queue: Turn[];
  /** Turns from the replaced pass. They follow the first speakers that are chosen in this pass. */
  moved: Turn[];
  /** A person's message for which the next speakers must be chosen before any queued turn. */
  undecided: string | null;
  /**
   * On whose word an agent acts if no person has asked it to speak. Joins the flags of the message that started the
   * pass with those of all posts since.
   */
  flags: TaskFlags;
}

interface Failure {
  error: string;
  /** The agent has lost the machine on which it worked, so it can go on elsewhere. */
  isCutOff: boolean;
}

/** A running pass. */
export interface Live extends Plan {
  cycleId: string;
  /** The agent whose post is running. */
  speaker: string | null;
  /** The agents that have spoken in this pass, one entry per post, the oldest first. */
  spoken: string[];
  /** The message to which the next speakers answer. */
  lastMessageId: string | null;
  /** The moderator's answer for the first decision, if it was asked before the pass began. */
  moderation: Moderation | null;
  /** Whether the pass began with an answer for which the round had waited. */
  isAnswer: boolean;
  /** The agents that passed or failed on that message, and how those failed. */
  skipped: Set<string>;
  failed: Map<string, Failure>;
  /**
   * Whether to read `spoken` and `lastMessageId` from the store at the next step, because an earlier post may still
   * be running.
   */
  refresh: boolean;
  pingPongWaived: boolean;
  /** The pass no longer waits for people. */
  askWaived: boolean;
  /** How many times in a row the lead of a work round has passed or failed on its own turn. */
  drivePasses: number;
  /** The last post failed because the model could not be reached. */
  isModelAway: boolean;
  /** Whether the work round was closed during the running post. */
  closing: boolean;
  /** Set if outsiders may have caused the pass. Counts the tasks that its runs create. */
  external: ExternalRun | null;
  /** The replaced pass whose post is still running. The colleagues whom that post asks get their turns here. */
  late: Live | null;
  /** People have stopped the work round, so only wake-ups have turns, and the round is stopped again after them. */
  staysStopped: boolean;
}

/** Creates the record of a pass that starts or continues. */
export function newLive(cycleId: string, values: Partial<Omit<Live, 'cycleId'>>): Live {
  return {
    cycleId,
    queue: [],
    moved: [],
    undecided: null,
    speaker: null,
    spoken: [],
    lastMessageId: null,
    moderation: null,
    isAnswer: false,
    flags: {},
    skipped: new Set(),
    failed: new Map(),
    refresh: false,
    pingPongWaived: false,
    askWaived: false,
    drivePasses: 0,
    isModelAway: false,
    closing: false,
    external: null,
    late: null,
    staysStopped: false,
    ...values,
  };
}

/** The plan of a pass that pauses or waits for a person. */
export interface KeptPlan extends Plan {
  cycleId: string;
}

/** A work round's wait for the model. `flags` are those of its pass. */
export interface ModelWait extends Pick<Plan, 'flags'> {
  cycleId: string;
  /** How many attempts in a row have failed. */
  failures: number;
  /** The time of the last failure, in milliseconds since 1970. */
  since: number;
}

export interface PendingWake {
  id: string;
  agentId: string;
  artifactId?: string;
  orders?: number | undefined;
  currentText?(): string | null;
  onAnswerOpened?(messageId: string | null): void;
  onStart?(runId: string): void;
  onRead?(): void;
  onDone(result?: GroupPostResult): void;
}

/**
 * The state of all passes. After a restart, only the turns for which a person has asked are planned again (`rest.ts`).
 * Keys are chat ids unless stated otherwise.
 */
export class Passes {
  readonly live = new Map<string, Live>();
  readonly kept = new Map<string, KeptPlan>();
  /** The ids of passes that no longer wait for people. The entry survives a pause. */
  readonly waived = new Set<string>();
  /** The counters of passes from outside, by pass id. */
  readonly external = new Map<string, ExternalRun>();
  /**
   * Rounds whose agents' sessions were reset during the running post. That post must not store its own session again.
   */
  readonly sessionsCleared = new Set<string>();
  /** The agents whose last post broke off while they worked on it, each as the ids of the round and the agent. */
  readonly brokenOff = new Set<string>();
  /** The work rounds that rest until the model can be reached again. */
  readonly withoutModel = new Map<string, ModelWait>();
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

  /** Removes and returns a wake-up whose post begins. The caller must call its `onDone`. */
  takeWake(chatId: string, wakeId: string | undefined): PendingWake | null {
    return this.#removeWakes(chatId, ({ id }) => id === wakeId)[0] ?? null;
  }

  /** Removes the matching wake-ups and calls their `onDone` without a result. */
  dropWakes(chatId: string, matches: (wake: PendingWake) => boolean = () => true): void {
    for (const { onDone } of this.#removeWakes(chatId, matches)) reportWake(() => onDone());
  }

  /** Clears the state of a deleted round, without calling `onDone` of its wake-ups. */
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

/** Runs a callback of a wake-up. An error is only logged, because the round can continue. */
export function reportWake(report: () => void): void {
  attempt('Runde: Weckruf-Abschluss', report);
}

/** Whether this record is still the round's running pass. */
export function isCurrent(
  { groups, store }: Pick<RoundsEngine, 'groups' | 'store'>,
  chatId: string,
  live: Live,
): boolean {
  return groups.passes.live.get(chatId) === live && !store.chatDeleted(chatId);
}

/** Whether a pass is running, except for one that only answers wake-ups in a stopped work round. */
export function goesOn({ groups }: Pick<RoundsEngine, 'groups'>, chatId: string): boolean {
  return groups.passes.live.get(chatId)?.staysStopped === false;
}

/** Queues the next step of a pass behind everything that already waits in the round's chat. */
export function schedule(engine: Pick<RoundsEngine, 'enqueue' | 'groups'>, chatId: string, live: Live): void {
  engine.enqueue(chatId, () => engine.groups.step(chatId, live));
}
