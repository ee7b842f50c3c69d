import type { Timestamp } from './timestamp.ts';

export const COMMITMENT_STATUSES = ['open', 'fulfilled', 'cancelled', 'expired'] as const;
export type CommitmentStatus = (typeof COMMITMENT_STATUSES)[number];

/** An agent's promise to report back. */
export interface Commitment {
  id: string;
  agentId: string;
  /** The chat in which it reports back. */
  chatId: string;
  text: string;
  /** Due when a task ends, or at a time. */
  trigger: 'task' | 'time';
  taskId: string | null;
  due: Timestamp | null;
  status: CommitmentStatus;
  /** Made with the agent's own tool, or by the daemon for an answer that sounds like a promise. */
  source: 'agent' | 'auto';
  /** The message with its card. */
  messageId: string | null;
  /** Why it ended as it did. */
  hint: string | null;
  created: Timestamp;
  completed: Timestamp | null;
}

/** A fixed text that costs nothing, or a task for which the agent is woken. */
export const ROUTINE_KINDS = ['message', 'agent'] as const;
export type RoutineKind = (typeof ROUTINE_KINDS)[number];

/** How many calls a webhook accepts per day unless the routine has its own cap. */
export const WEBHOOK_MAX_PER_DAY: Readonly<Record<RoutineKind, number>> = { agent: 100, message: 500 };

export const ROUTINE_STATUSES = ['active', 'paused', 'ended'] as const;
export type RoutineStatus = (typeof ROUTINE_STATUSES)[number];

/** By schedule, or on every call of the routine's webhook address. */
export const ROUTINE_TRIGGERS = ['time', 'webhook'] as const;
export type RoutineTrigger = (typeof ROUTINE_TRIGGERS)[number];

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
  /** As typed; empty for a webhook routine. */
  schedule: string;
  alsoAtNight: boolean;
  /** @deprecated Not read. */
  budgetEur: number;
  /** Only for webhooks: most events per day; null is the default of its kind. */
  maxPerDay: number | null;
  status: RoutineStatus;
  /** The card it came from. */
  messageId: string | null;
  created: Timestamp;
  lastRun: Timestamp | null;
  runCount: number;
  hint: string | null;
  /** The fields below are computed for answers and events. */
  scheduleText?: string;
  /** The next slot of an active time routine. */
  nextRun?: Timestamp | null;
  /** Only for webhooks: events that still wait for the agent. */
  waiting?: number;
  /** Only by schedule: the interval rests from 22 to 7 o'clock. */
  quietHours?: boolean;
  /** Only by schedule: the newest slot and how it went. */
  lastResult?: RoutineRun | null;
}

/**
 * How a due slot went: "silent" ran and had nothing to say, "skipped" wasn't started, and "missed" fell into a
 * time in which the daemon wasn't running.
 */
export const ROUTINE_RUN_STATUSES = [
  'pending',
  'running',
  'ok',
  'silent',
  'error',
  'skipped',
  'missed',
] as const;
export type RoutineRunStatus = (typeof ROUTINE_RUN_STATUSES)[number];

/** One due slot of a time routine. */
export interface RoutineRun {
  id: string;
  routineId: string;
  /** Key of the slot, unique per routine. */
  slot: string;
  plannedAt: Timestamp;
  startedAt: Timestamp | null;
  endedAt: Timestamp | null;
  status: RoutineRunStatus;
  reason: string | null;
  /** The agent's run, when one started. */
  runId: string | null;
  costEur: number | null;
}

export const ROUTINE_EVENT_STATUSES = ['new', 'processed', 'discarded'] as const;
export type RoutineEventStatus = (typeof ROUTINE_EVENT_STATUSES)[number];

/** An incoming call of a routine's webhook. */
export interface RoutineEvent {
  id: string;
  routineId: string;
  receivedAt: Timestamp;
  method: string;
  contentType: string | null;
  /** Only harmless ones, names in lower case. */
  headers: Record<string, string>;
  /** The beginning of the raw body. */
  body: string;
  /** Size as received. */
  size: number;
  status: RoutineEventStatus;
  hint: string | null;
}

/** A person's answer to a proposed routine, with what they changed. */
export interface RoutineDecision {
  decision: 'create' | 'reject';
  title?: string;
  schedule?: string;
  text?: string;
  alsoAtNight?: boolean;
}
