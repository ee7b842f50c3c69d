import type { Timestamp } from './timestamp.ts';

const COMMITMENT_STATUSES = ['open', 'fulfilled', 'cancelled', 'expired'] as const;
export type CommitmentStatus = (typeof COMMITMENT_STATUSES)[number];

/** An agent's promise to report back. */
export interface Commitment {
  id: string;
  agentId: string;
  /** The chat in which it reports back. */
  chatId: string;
  text: string;
  /** Whether the commitment is due when a task ends or at a certain time. */
  trigger: 'task' | 'time';
  taskId: string | null;
  due: Timestamp | null;
  status: CommitmentStatus;
  /**
   * Whether the agent made the commitment with its tool, or the daemon created it for an answer that sounds like a
   * promise.
   */
  source: 'agent' | 'auto';
  /** The person who has asked for the commitment. Null if that is not known. */
  requestedBy?: string | null;
  /** The message with its card. */
  messageId: string | null;
  /** The reason for the outcome. */
  hint: string | null;
  created: Timestamp;
  completed: Timestamp | null;
}

/** The kinds of routines: "message" posts a fixed text without a model, and "agent" wakes the agent for a job. */
const ROUTINE_KINDS = ['message', 'agent'] as const;
export type RoutineKind = (typeof ROUTINE_KINDS)[number];

/** The default maximum number of webhook calls per day. */
export const WEBHOOK_MAX_PER_DAY: Readonly<Record<RoutineKind, number>> = { agent: 100, message: 500 };

const ROUTINE_STATUSES = ['active', 'paused', 'ended'] as const;
export type RoutineStatus = (typeof ROUTINE_STATUSES)[number];

/** The trigger of a routine: its schedule, or a call of its webhook address. */
const ROUTINE_TRIGGERS = ['time', 'webhook'] as const;
export type RoutineTrigger = (typeof ROUTINE_TRIGGERS)[number];

/** The obstacle of a due run: its agent cannot start yet (`agent`), or the chat is busy (`chat`). */
const ROUTINE_WAITS = ['agent', 'chat'] as const;
export type RoutineWait = (typeof ROUTINE_WAITS)[number];

export interface Routine {
  id: string;
  agentId: string;
  /** The chat it posts into. */
  chatId: string;
  title: string;
  kind: RoutineKind;
  trigger: RoutineTrigger;
  /** The message or the task. */
  text: string;
  /** The schedule as it was entered. Empty for a webhook routine. */
  schedule: string;
  alsoAtNight: boolean;
  /** @deprecated Not read. */
  budgetEur: number;
  /** Only for webhooks: the maximum number of events per day. Null means the default of its kind. */
  maxPerDay: number | null;
  status: RoutineStatus;
  /** The person who has asked for the routine. Null if that is not known. */
  requestedBy?: string | null;
  /** The message with the card from which it was created. */
  messageId: string | null;
  created: Timestamp;
  lastRun: Timestamp | null;
  runCount: number;
  hint: string | null;
  /** Set if `hint` is about a run that waits. */
  waitsFor?: RoutineWait | null;
  /** The schedule in words. This field and the following ones are calculated for answers and events. */
  scheduleText?: string;
  /** The next planned run of an active routine with a schedule. */
  nextRun?: Timestamp | null;
  /** Only for webhooks: the number of events that the agent hasn't processed yet. */
  waiting?: number;
  /** Only with a schedule: whether the interval is suspended from 22:00 to 7:00. */
  quietHours?: boolean;
  /** Only with a schedule: the latest planned run with its result. */
  lastResult?: RoutineRun | null;
}

/**
 * The outcome of a planned run. "silent" means that it ran and had nothing to report, "skipped" that it wasn't started,
 * and "missed" that the daemon wasn't running at that time.
 */
const ROUTINE_RUN_STATUSES = ['pending', 'running', 'ok', 'silent', 'error', 'skipped', 'missed'] as const;
export type RoutineRunStatus = (typeof ROUTINE_RUN_STATUSES)[number];

/** One planned run of a routine with a schedule. */
export interface RoutineRun {
  id: string;
  routineId: string;
  /** The key of the planned time, unique per routine. */
  slot: string;
  plannedAt: Timestamp;
  startedAt: Timestamp | null;
  endedAt: Timestamp | null;
  status: RoutineRunStatus;
  reason: string | null;
  /** The agent's run, if one was started. */
  runId: string | null;
  costEur: number | null;
}

const ROUTINE_EVENT_STATUSES = ['new', 'processed', 'discarded'] as const;
export type RoutineEventStatus = (typeof ROUTINE_EVENT_STATUSES)[number];

/** An incoming call of a routine's webhook. */
export interface RoutineEvent {
  id: string;
  routineId: string;
  receivedAt: Timestamp;
  method: string;
  contentType: string | null;
  /** The headers that are safe to store, with names in lower case. */
  headers: Record<string, string>;
  /** The beginning of the raw body. */
  body: string;
  /** The original size of the body. */
  size: number;
  status: RoutineEventStatus;
  hint: string | null;
}
